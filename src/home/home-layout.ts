import { recordOf } from "../base/record.ts";
import { readFeedText } from "../feed/feed-values.ts";
import { listOf, membersOf } from "../formats/json.ts";

const layoutNames = ["standard", "immersive"] as const;
const moduleKinds = ["search", "sites", "feed", "hot"] as const;

export type HomeLayoutName = (typeof layoutNames)[number];
export type HomeModuleKind = (typeof moduleKinds)[number];
/** Where the content of a module comes from: from the brand's own servers, or there is none. */
export type HomeContentSource = "brand" | "none";

/** What the home page is made of: as its configuration says, or as the brand has it without one. */
export class HomeLayout extends recordOf<{
  readonly name: HomeLayoutName;
  /** Null for the built-in layout, which has no list of its own. */
  readonly modules: readonly HomeModuleKind[] | null;
  readonly feedSource: HomeContentSource;
  readonly hotSource: HomeContentSource;
  /** The ids of the feed's channels in their order; none leaves it to the feed. */
  readonly feedChannels: readonly string[];
  readonly defaultEngineId: string | null;
}>() {
  static builtIn(name: HomeLayoutName, hasFeed: boolean): HomeLayout {
    return new HomeLayout({
      name,
      modules: null,
      feedSource: hasFeed ? "brand" : "none",
      hotSource: "none",
      feedChannels: [],
      defaultEngineId: null,
    });
  }

  /** Null when it names no layout that the app has. Modules that it doesn't know are left out. */
  static fromJson(json: unknown): HomeLayout | null {
    const { layout, modules, default_engine: defaultEngine } = membersOf(json) ?? {};
    const name = nameIn(layoutNames, layout);
    if (name === null || !Array.isArray(modules)) return null;
    const known = listOf(modules, (element) => {
      const fields = membersOf(element);
      const kind = nameIn(moduleKinds, fields?.kind);
      return kind && fields && { kind, fields };
    });
    const fieldsOf = (kind: HomeModuleKind) => known.find((module) => module.kind === kind)?.fields;
    const sourceOf = (kind: HomeModuleKind) => (fieldsOf(kind)?.source === "brand" ? "brand" : "none");
    return new HomeLayout({
      name,
      modules: [...new Set(known.map(({ kind }) => kind))],
      feedSource: sourceOf("feed"),
      hotSource: sourceOf("hot"),
      feedChannels: listOf(fieldsOf("feed")?.channels, (channel) => readFeedText(membersOf(channel)?.id)),
      defaultEngineId: readFeedText(defaultEngine),
    });
  }

  hasModule(kind: HomeModuleKind): boolean {
    return this.modules?.includes(kind) ?? false;
  }
}

/** Which modules the home page shows. */
export class HomeModuleFlags extends recordOf<Readonly<Record<HomeModuleKind, boolean>>>() {
  static of(layout: HomeLayout): HomeModuleFlags {
    const isBuiltIn = layout.modules === null;
    return new HomeModuleFlags({
      search: isBuiltIn || layout.hasModule("search"),
      sites: isBuiltIn || layout.hasModule("sites"),
      feed: layout.feedSource === "brand",
      hot: isBuiltIn || layout.hotSource === "brand",
    });
  }
}

function nameIn<T extends string>(names: readonly T[], value: unknown): T | null {
  return names.find((name) => name === value) ?? null;
}
