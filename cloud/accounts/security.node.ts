/*
 * Builds the handlers with which a signed-in account changes its own name, password and addresses,
 * lists or signs out its devices, and deletes itself. The account comes from the request's
 * session, not from the body. Password and address changes share one order: wait for the proof,
 * end the other sessions, write, and only then call the function the check returned, so that a
 * request refused on the way doesn't use up its code.
 */
import { CloudError } from "../cloud-error.ts";
import type { CloudRequest } from "../cloud-request.node.ts";
import type { Routes } from "../subject.node.ts";
import type { AccountServices } from "./account-services.node.ts";
import { profileOf } from "./accounts.node.ts";
import { readCodeAddress } from "./addresses.ts";
import { hashPassword } from "./passwords.node.ts";

/** 32 visible characters can be many code points. */
const MAX_DISPLAY_NAME = 300;

/** What people change in their own account, and where they are signed in. */
export function securityRoutes(services: AccountServices): Routes {
  const { cloud, accounts, codes } = services;
  const { sessions } = cloud;

  // Returns the account only if it has this address and would still have another identity without
  // it. With kind "email", an account with neither phone nor username gets "last_identity".
  const accountWithSpare = (id: string, kind: "email" | "phone") => {
    const account = accounts.byId(id);
    if (account[kind] === null) throw new CloudError("not_found");
    if (account[kind === "email" ? "phone" : "email"] === null && account.username === null) {
      throw new CloudError("last_identity");
    }
    return account;
  };

  // Makes the handler for one kind of address. Between the second look at the account and the
  // write nothing is awaited, so no other handler can run in between.
  const unlink = (kind: "email" | "phone") => async (request: CloudRequest) => {
    const fields = await request.json();
    const account = accountWithSpare(request.session.account, kind);
    if (!fields.has("reauth")) throw new CloudError("reauth_required");
    const spend = await services.checkProof(account, fields.object("reauth"), "reauth");
    // The other address may have been unlinked at the same moment.
    accountWithSpare(account.id, kind);
    sessions.endOthers(request.session);
    accounts.setAddress(account.id, kind, null);
    spend();
    return profileOf(accounts.byId(account.id));
  };

  return {
    "GET /api/v1/account/me": ({ session }) => profileOf(accounts.byId(session.account)),

    "PATCH /api/v1/account/me": async (request) => {
      const name = (await request.json()).text("display_name", MAX_DISPLAY_NAME).trim();
      const { account } = request.session;
      // A name of blanks only is trimmed to "" and stored as null, so an empty name clears it.
      accounts.setDisplayName(account, name || null);
      return profileOf(accounts.byId(account));
    },

    "PUT /api/v1/account/password": async (request) => {
      const fields = await request.json();
      const account = accounts.byId(request.session.account);
      const password = await hashPassword(fields.text("new_password"));
      // Stays a no-op when the current password is the proof, as there is no code to use up then.
      let spend = () => {};
      if (fields.has("current_password")) {
        await services.checkPassword(account, fields.text("current_password"));
      } else {
        // A code is enough for the first password only.
        if (account.password !== null) throw new CloudError("invalid_credentials");
        if (!fields.has("reauth")) throw new CloudError("reauth_required");
        spend = await services.checkProof(account, fields.object("reauth"), "reauth");
      }
      // First, since it refuses whoever was signed out meanwhile.
      sessions.endOthers(request.session);
      accounts.setPassword(account.id, password);
      spend();
    },

    "POST /api/v1/account/identities": async (request) => {
      const fields = await request.json();
      const address = readCodeAddress(fields);
      const account = accounts.byId(request.session.account);
      if (!fields.has("reauth")) throw new CloudError("reauth_required");
      const spendProof = await services.checkProof(account, fields.object("reauth"), "reauth");
      // The proof above is about the account, this code about the new address. It fits only if
      // this same account asked for it, since the account's id is compared as well.
      const spendCode = codes.check("bind", address, account.id, fields.text("code").trim());
      const owner = accounts.find(address);
      // Binding an address that the account already has goes through. A refusal here comes before
      // both spend calls.
      if (owner && owner.id !== account.id) throw new CloudError("identity_taken");
      sessions.endOthers(request.session);
      accounts.setAddress(account.id, address.kind as "email" | "phone", address.value);
      spendProof();
      spendCode();
      return profileOf(accounts.byId(account.id));
    },

    "DELETE /api/v1/account/identities/email": unlink("email"),
    "DELETE /api/v1/account/identities/phone": unlink("phone"),

    "DELETE /api/v1/account/me": async (request) => {
      // The whole body is the proof here, not a "reauth" field inside it, and its purpose is
      // "delete".
      const proof = await request.json();
      const account = accounts.byId(request.session.account);
      const spend = await services.checkProof(account, proof, "delete");
      // No session is ended by hand: the sessions table is declared to cascade from accounts, and
      // tokens from sessions.
      accounts.delete(account.id);
      spend();
    },

    "GET /api/v1/account/devices": ({ session }) => ({
      items: sessions.devices(session.account).map(({ id, name, platform, seenAt }) => ({
        id,
        name,
        platform,
        last_seen_at: new Date(seenAt).toISOString(),
        current: id === session.device,
      })),
    }),

    "DELETE /api/v1/account/devices/:id": ({ session, params }) => sessions.endDevice(session.account, params.id!),

    "POST /api/v1/account/devices/logout-others": ({ session }) => sessions.endOthers(session),
  };
}
