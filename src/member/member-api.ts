import { type AgeAttestationReply, parseAgeAttestationReply } from "../account/age-attestation.ts";
import type { AgeProfileApi } from "../account/age-gate.ts";
import type { BackendClient } from "../backend/backend-client.ts";
import { expectObject } from "../backend/reply.ts";

const PROFILE = "/api/v1/member/profile";

/** The signed-in member's calls. */
export class MemberApi implements AgeProfileApi {
  readonly #client: BackendClient;

  constructor(client: BackendClient) {
    this.#client = client;
  }

  async profile(): Promise<AgeAttestationReply> {
    return parseAgeAttestationReply(expectObject(await this.#client.get(PROFILE)));
  }

  async updateBirthday(birthday: string | null): Promise<AgeAttestationReply> {
    return parseAgeAttestationReply(expectObject(await this.#client.put(PROFILE, { birthday })));
  }

  async attestAge(termsVersion: string): Promise<AgeAttestationReply> {
    const body = { terms_version: termsVersion };
    return parseAgeAttestationReply(expectObject(await this.#client.post(`${PROFILE}/age-attest`, { body })));
  }

  async withdrawAgeAttestation(): Promise<void> {
    await this.#client.delete(`${PROFILE}/age-attest`);
  }
}
