/*
 * Creates one AccountServices for the cloud and hands it to the three route groups, so their
 * merged routes share its state.
 */
import type { Subject } from "../subject.node.ts";
import { AccountServices } from "./account-services.node.ts";
import { memberRoutes } from "./member-profile.node.ts";
import { securityRoutes } from "./security.node.ts";
import { signInRoutes } from "./sign-in.node.ts";

export const accounts: Subject = (cloud) => {
  const services = new AccountServices(cloud);
  return { ...signInRoutes(services), ...securityRoutes(services), ...memberRoutes(services) };
};
