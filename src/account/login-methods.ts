import { type JsonMembers, membersOf } from "../formats/json.ts";

export type LoginMethod = "username" | "email" | "phone";

const known: readonly unknown[] = ["username", "email", "phone"] satisfies LoginMethod[];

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
    const methods = listOf(members.methods).filter((method): method is LoginMethod => known.includes(method));
    const groups = listOf(members.region_groups).filter((group) => typeof group === "string");
    return new LoginMethods(methods, groups);
  }
}

function listOf(value: unknown): readonly unknown[] {
  return Array.isArray(value) ? value : [];
}
