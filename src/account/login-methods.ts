import { type JsonMembers, listOf, membersOf } from "../formats/json.ts";

export type LoginMethod = "username" | "email" | "phone";

const known: readonly LoginMethod[] = ["username", "email", "phone"];

/** The ways to sign in that the server offers here. */
export class LoginMethods {
  readonly methods: ReadonlySet<LoginMethod>;
  readonly regionGroups: readonly string[];

  constructor(methods: Iterable<LoginMethod>, regionGroups: readonly string[] = []) {
    this.methods = new Set(methods);
    this.regionGroups = regionGroups;
  }

  toJson(): JsonMembers {
    return { methods: [...this.methods], region_groups: this.regionGroups };
  }

  /** Methods of later versions are skipped. Null for what isn't an object. */
  static fromJson(json: unknown): LoginMethods | null {
    const members = membersOf(json);
    if (members === null) return null;
    const methods = listOf(members.methods, (method) => known.find((one) => one === method) ?? null);
    const groups = listOf(members.region_groups, (group) => (typeof group === "string" ? group : null));
    return new LoginMethods(methods, groups);
  }
}
