/*
 * Handles the ways into an account: registering, signing in by password or by code, resetting a
 * password and renewing tokens. The ways that sign somebody in meet in one helper, which opens the
 * session for the given device and builds the answer. A code is made by the codes route for a
 * purpose and an address, and another route later checks it with the same two. Slow password
 * hashing comes before lookups and code checks, so that nothing is awaited between a check and the
 * write that depends on it.
 */
import { randomBytes, randomInt } from "node:crypto";
import { CloudError } from "../cloud-error.ts";
import type { JsonFields } from "../json-fields.ts";
import type { Routes } from "../subject.node.ts";
import type { AccountServices } from "./account-services.node.ts";
import { type Account, profileOf } from "./accounts.node.ts";
import { type Identity, readCodeAddress, readIdentity } from "./addresses.ts";
import { hashPassword } from "./passwords.node.ts";
import type { Device } from "./sessions.node.ts";
import { CODE_LIFE_MS, type CodePurpose, RESEND_MS } from "./verification-codes.node.ts";

/** Registering, signing in and out, and the codes for it. */
export function signInRoutes({ cloud, accounts, passwords, codes }: AccountServices): Routes {
  const { sessions } = cloud;
  // Opening a session replaces the one this account had on the same device, so signing in twice
  // there leaves one entry.
  const signIn = (account: Account, device: Device, isNew: boolean) => ({
    ...sessions.open(account.id, device),
    new_user: isNew,
    user: profileOf(account),
  });

  return {
    "GET /api/v1/account/login-methods": () => ({ methods: ["username", "email", "phone"], region_groups: [] }),

    "POST /api/v1/account/register": async (request) => {
      const fields = await request.json();
      const username = fields.text("username");
      const device = readDevice(fields);
      // A letter and then 3 to 23 letters, digits or underscores: 4 to 24 characters in all.
      if (!/^[A-Za-z][A-Za-z0-9_]{3,23}$/.test(username)) throw new CloudError("invalid_username");
      const password = await hashPassword(fields.text("password"));
      const identity: Identity = { kind: "username", value: username };
      // Has to stay after the hashing: with an await between this lookup and the creation, two
      // requests could both find the name free.
      if (accounts.find(identity)) throw new CloudError("username_taken");
      return signIn(accounts.create(identity, password, device.id), device, true);
    },

    "POST /api/v1/account/register/quick": async (request) => {
      const device = readDevice(await request.json());
      // 18 bytes become 24 characters. The account is created with the hash, and the plain
      // password goes out in this answer.
      const password = randomBytes(18).toString("base64url");
      const stored = await hashPassword(password);
      const account = accounts.create({ kind: "username", value: newUsername() }, stored, device.id);
      return { ...signIn(account, device, true), generated_password: password };
    },

    "POST /api/v1/account/login/password": async (request) => {
      const fields = await request.json();
      const identity = readIdentity(fields);
      const device = readDevice(fields);
      // The key for the password check. The account's id makes its username, email and phone share
      // one key; an unknown name gets a text such as "username tester".
      const who = accounts.find(identity)?.id ?? `${identity.kind} ${identity.value}`;
      await passwords.check(who, () => accounts.find(identity)?.password ?? null, fields.text("password"));
      return signIn(accounts.find(identity)!, device, false);
    },

    "POST /api/v1/account/codes": async (request) => {
      const fields = await request.json();
      const address = readCodeAddress(fields);
      const purpose = fields.text("purpose");
      if (!isCodePurpose(purpose)) throw new CloudError("bad_request");
      // Codes for "bind", "reauth" and "delete" need a signed-in account; "login" and "reset" are
      // for people who have no session yet.
      const isForMember = purpose !== "login" && purpose !== "reset";
      const account = isForMember ? accounts.byId(request.session.account) : null;
      // A code for "reauth" or "delete" goes only to an address the account already has. For
      // "bind" the address is new, so it can't match yet.
      if (account && purpose !== "bind" && account[address.kind] !== address.value) throw new CloudError("not_found");
      // Made even when a reset is for nobody, so the answer and the wait before the next code are
      // the same. The account stored here must be given again at the check: null for "login" and
      // "reset".
      const code = codes.create(purpose, address, account?.id ?? null);
      // Who asks must not learn whether there is such an account. The terminal is read by the person themselves.
      const isForNobody = purpose === "reset" && !accounts.find(address);
      cloud.tell(
        isForNobody
          ? `Nobody has an account with ${address.value}, so there is no code for a new password`
          : `The code for ${address.value} is ${code}`,
      );
      return { expires_in_seconds: CODE_LIFE_MS / 1000, resend_after_seconds: RESEND_MS / 1000 };
    },

    "POST /api/v1/account/login/code": async (request) => {
      const fields = await request.json();
      const address = readCodeAddress(fields);
      const device = readDevice(fields);
      const spend = codes.check("login", address, null, fields.text("code").trim());
      const known = accounts.find(address);
      // An unknown address with a right code becomes a new account without a password.
      const account = known ?? accounts.create(address, null, device.id);
      spend();
      return signIn(account, device, !known);
    },

    "POST /api/v1/account/password/reset": async (request) => {
      const fields = await request.json();
      const address = readCodeAddress(fields);
      const password = await hashPassword(fields.text("new_password"));
      const spend = codes.check("reset", address, null, fields.text("code").trim());
      const account = accounts.find(address);
      // Gives the same error as a wrong code, so even a right one doesn't tell that the address
      // has no account.
      if (!account) throw new CloudError("invalid_code");
      accounts.setPassword(account.id, password);
      // Somebody else may have known the old one.
      sessions.endAll(account.id);
      // The same key that signing in by password uses for a known account.
      passwords.forget(account.id);
      spend();
    },

    "POST /api/v1/account/token/refresh": async (request) => {
      const fields = await request.json();
      if (fields.has("password")) {
        // The app keeps it and sends it unasked: that is no way back for a device that somebody has signed out. Nobody
        // learns more here than at the sign-in, and what a device tries too often locks nobody but itself.
        const device = readDevice(fields);
        const identity = readIdentity(fields);
        // Finds the account only while this device is on its list. Devices stay there after their
        // tokens have expired, but not after a sign-out.
        const accountOnDevice = () => {
          const account = accounts.find(identity);
          return account && sessions.devices(account.id).some(({ id }) => id === device.id) ? account : null;
        };
        const who = `${device.id} ${identity.value}`;
        await passwords.check(who, () => accountOnDevice()?.password ?? null, fields.text("password"));
        return signIn(accountOnDevice()!, device, false);
      }
      // The account's id is only needed to look up the profile, so it is kept out of the tokens
      // that are sent.
      const { account, ...tokens } = sessions.refresh(fields.text("refresh_token"));
      return { ...tokens, user: profileOf(accounts.byId(account)) };
    },

    "POST /api/v1/account/logout": ({ session }) => sessions.end(session),
  };
}

/**
 * The pattern repeats the members of the type by hand: a new purpose must be added in both places,
 * or it is refused as a bad request.
 */
function isCodePurpose(text: string): text is CodePurpose {
  return /^(login|reset|bind|reauth|delete)$/.test(text);
}

function readDevice(fields: JsonFields): Device {
  const device = fields.object("device");
  const id = device.text("id");
  // 32 hexadecimal digits in either case. They are stored in lower case, so "AB…" and "ab…" count
  // as one device.
  if (!/^[0-9a-f]{32}$/i.test(id)) throw new CloudError("bad_request");
  return { id: id.toLowerCase(), name: device.text("name", 64), platform: device.text("platform", 64) };
}

function newUsername(): string {
  // 31 characters, without i, l, o, 0 and 1, which are easily mixed up. Ten of them after "user_"
  // make 15 characters, which also fits the pattern for chosen usernames.
  const letters = "abcdefghjkmnpqrstuvwxyz23456789";
  return `user_${Array.from({ length: 10 }, () => letters[randomInt(letters.length)]).join("")}`;
}
