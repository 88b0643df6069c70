import { accounts } from "./accounts/account-routes.node.ts";
import { feed } from "./feed.node.ts";
import type { Subject } from "./subject.node.ts";

/** Everything that the cloud answers for. `subject.node.ts` tells how to add a subject. */
export const subjects: readonly Subject[] = [accounts, feed];
