import type { BrandPack } from "../brand/brand-pack.ts";
import type { RequestSigning } from "./request-signature.ts";

export type ApiEnvironment = "dev" | "test" | "prod";

export interface ApiEndpoint {
  readonly environment: ApiEnvironment;
  readonly baseUri: string;
  /** Without it requests aren't signed. */
  readonly signing?: RequestSigning;
}

/** The backend that this build talks to. Without a usable one the app must not start: the error says why. */
export function resolveApiEndpoint(brand: BrandPack, environment: string): ApiEndpoint {
  if (environment !== "dev" && environment !== "test" && environment !== "prod") {
    throw new Error(`unknown NIMBREL_API_ENV "${environment}" (dev|test|prod)`);
  }
  if (brand.draft && environment === "prod") {
    throw new Error("brand pack is a draft (still has placeholders); no prod release");
  }
  const server = brand.servers.get(environment);
  if (!server) throw new Error(`brand pack has no servers.${environment}.api`);
  return { environment, baseUri: server.api };
}
