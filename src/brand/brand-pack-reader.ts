/*
 * Turns the text of the brand file into a BrandPack, which loadBrandPack then installs as the
 * current one. Text that is absent, blank or malformed gives the default pack; otherwise a
 * BrandPackReader checks the parsed object value by value. What it refuses is replaced by null, an
 * empty collection or a default, and the reason goes into one warnings array that ends up in the
 * pack itself. The order of calls matters for the order of warnings, and because the internal
 * scheme may come from the id and the retired plugins are checked against the accepted ones.
 */
import { normalizeLanguageTag, type UiLanguage } from "../base/language-tags.ts";
import { decodeBase64Lenient } from "../formats/base64.ts";
import { describeJson, JsonObject, parseOrderedJson } from "../formats/json.ts";
import { isLocalNetworkHost } from "../formats/local-hosts.ts";
import { parseUri } from "../formats/uri.ts";
import { decodeUtf8 } from "../formats/utf8.ts";
import type { Platform } from "../platform/platform.ts";
import { debugPrint, errorText } from "../toolkit/error-reporter.ts";
import { parseAllowedUpdateUrl } from "./allowed-update-url.ts";
import {
  type BrandFeedSnapshotSpec,
  type BrandImageSet,
  BrandPack,
  type BrandPlugin,
  type BrandServer,
  type BrandShortcut,
} from "./brand-pack.ts";
import { featureFlagNamed } from "./feature-flags.ts";
import { parsePluginTrustAnchors } from "./plugin-trust.ts";
import {
  isSearchTemplate,
  isValidEngineKeyword,
  SearchEngine,
  type SuggestFormat,
  suggestFormats,
} from "./search-engine.ts";

/**
 * Limits the decoded bytes of one picture, not the length of its base64 text, which is about a
 * third longer.
 */
const MAX_IMAGE_BYTES = 2_097_152;
/**
 * Engine icons get a far smaller limit than the other pictures: one of 60000 bytes is refused, one
 * of exactly 51200 passes.
 */
const MAX_ENGINE_ICON_BYTES = 51_200;
/**
 * Counts accepted pictures for each set separately, so the mark and the icon may have sixteen
 * each.
 */
const MAX_IMAGES = 16;
/**
 * Counted in code points, not in UTF-16 units as the other text limits are.
 */
const MAX_CHANNEL_LENGTH = 128;

/** Reads the brand pack that ships with the app and makes it the current one. */
export async function loadBrandPack(platform: Pick<Platform, "readAsset">): Promise<void> {
  const bytes = await platform.readAsset("brand/brand.json");
  // A missing file isn't an error: null goes on to parseBrandPack, which answers with the default
  // pack and its warning about an empty one.
  if (bytes === null) debugPrint("brand pack missing: assets/brand/brand.json");
  const text = bytes && decodeUtf8(bytes);
  // Thrown before anything is installed, so the pack that was current stays in place.
  if (bytes && text === null) throw new Error("assets/brand/brand.json is not valid UTF-8");
  BrandPack.install(parseBrandPack(text));
}

/** Never fails: what can't be read gives the default pack and a warning. */
export function parseBrandPack(text: string | null): BrandPack {
  // Trimming also takes the byte-order mark with which some editors begin a file.
  const json = text?.trim() ?? "";
  // Covers null, blank text and a file that holds nothing but a byte-order mark.
  if (json === "") return defaultsBecause("brand pack is empty; using defaults");
  try {
    // The order of keys in the file must survive parsing: image sets, servers and features are
    // read, and warned about, in that order.
    return validateBrandPack(parseOrderedJson(json));
  } catch (error) {
    // A SyntaxError means malformed JSON and leads to the defaults; any other error goes on to the
    // caller.
    if (!(error instanceof SyntaxError)) throw error;
    return defaultsBecause(`brand pack parse failed: ${errorText(error)}`);
  }
}

/**
 * Takes every valid entry and leaves out the others, each with a warning: one bad entry must not cost the
 * brand its name. The order of the steps is the order of the warnings.
 */
export function validateBrandPack(json: unknown): BrandPack {
  // A file that says just null asks for the defaults, so it gets no warning, while a list or a
  // number does.
  if (json === null) return new BrandPack();
  if (!(json instanceof JsonObject)) return defaultsBecause("brand pack is not a JSON object; using defaults");
  // Filled while reading: the reader and parsePluginTrustAnchors get this same array, and the pack
  // receives it at the end.
  const warnings: string[] = [];
  const read = new BrandPackReader(json, warnings);

  const id = read.text(json.get("id"), "id");
  const upstream = json.get("upstream");
  // Only a real true counts further down, so "yes" gives a warning and the value false.
  if (isPresent(upstream) && typeof upstream !== "boolean") warnings.push("upstream is not true/false; ignored");
  // A missing or wrong section comes back as an empty object, so the reads from it need no checks
  // of their own and simply find nothing.
  const product = read.object("product");
  const assistant = read.object("assistant");
  const appearance = read.object("appearance");
  // An unnamed skin stays null, whereas the next two settings fall back to the name "none".
  const defaultSkin = read.appearanceName(appearance, "default_skin");
  const railStretch = read.appearanceName(appearance, "rail_stretch") ?? "none";
  const backdrop = read.appearanceName(appearance, "backdrop") ?? "none";
  const servers = read.servers(read.object("servers"));
  const search = read.search(read.object("search"));
  const features = read.features(read.object("features"));
  const links = read.object("links");
  // The destructuring and the cast rely on these three keys being listed in the order of the three
  // names.
  const [privacy, terms, feedback] = ["privacy", "terms", "feedback"].map((key) =>
    read.httpsAddress(links.get(key), `links.${key}`),
  ) as [string | null, string | null, string | null];
  const kernelName = read.kernelName(read.object("kernel").get("display_name"));
  const channel = read.channel(read.object("distribution").get("channel"));
  const logo = read.object("logo");
  const feed = read.object("feed");
  const home = read.object("home");
  const languages = read.languages(read.object("i18n").get("languages"));
  const homeTemplate = read.homeTemplate(home.get("template"));
  const shortcuts = read.shortcuts(home.get("shortcuts"));
  const theme = read.object("theme");
  // Must come after the id has been read, since the id serves as the scheme when the pack names
  // none.
  const internalScheme = read.internalScheme(id);
  // Read ahead of the retired plugins, which are checked against this accepted list.
  const plugins = read.plugins(json.get("plugins"));

  // Properties are evaluated from top to bottom, so the reads inside this literal add their
  // warnings after those of the steps above, in the order written. Moving a line here reorders the
  // warnings.
  return new BrandPack({
    id,
    upstream: upstream === true,
    draft: json.get("draft") === true,
    defaultSkin,
    railStretch,
    backdrop,
    servers,
    ...search,
    features,
    links: { privacy, terms, feedback },
    kernelName,
    channel,
    languages,
    homeTemplate,
    shortcuts,
    theme,
    internalScheme,
    plugins,
    productName: read.text(product.get("name"), "product.name", 40),
    productNameLatin: read.text(product.get("name_latin"), "product.name_latin", 40),
    assistantName: read.text(assistant.get("name"), "assistant.name", 40),
    assistantNameLatin: read.text(assistant.get("name_latin"), "assistant.name_latin", 40),
    shortName: read.text(product.get("short_name"), "product.short_name", 40),
    tagline: read.text(product.get("tagline"), "product.tagline", 60),
    taglineLatin: read.text(product.get("tagline_latin"), "product.tagline_latin", 60),
    mark: read.imageSet(logo.get("mark"), "logo.mark"),
    icon: read.imageSet(logo.get("icon"), "logo.icon"),
    signedOutAvatar: read.png(json.get("signed_out_avatar"), "signed_out_avatar", MAX_IMAGE_BYTES, true),
    feedEndpoint: read.httpsAddress(feed.get("endpoint"), "feed.endpoint"),
    feedSnapshot: read.feedSnapshot(json.get("feed_snapshot")),
    pluginTrust: parsePluginTrustAnchors(json.get("plugin_trust"), warnings),
    retiredPlugins: read.retiredPlugins(json.get("plugins_retired"), plugins),
    pluginsUpdateUrl: read.pluginsUpdateUrl(json.get("plugins_update_url")),
    warnings,
  });
}

function defaultsBecause(warning: string): BrandPack {
  return new BrandPack({ warnings: [warning] });
}

/**
 * JSON null is treated like a missing key: the optional entries can be switched off that way
 * without a warning.
 */
function isPresent(value: unknown): boolean {
  return value !== undefined && value !== null;
}

/**
 * Trims, and gives null for blank text or another type without a word; whether that deserves a
 * warning is up to the caller.
 */
function nonBlank(value: unknown): string | null {
  return typeof value === "string" && value.trim() !== "" ? value.trim() : null;
}

/**
 * Reads one pack: it holds the whole parsed object, for sections found by key, and the array of
 * warnings. Most methods take a value that has already been looked up, with its path for the
 * messages.
 */
class BrandPackReader {
  readonly #json: JsonObject;
  readonly #warnings: string[];

  constructor(json: JsonObject, warnings: string[]) {
    this.#json = json;
    // Kept by reference on purpose: a copy would leave the pack without these warnings.
    this.#warnings = warnings;
  }

  /**
   * Returns null so that a refusal fits in one statement: the caller returns the result of the
   * warning as its own.
   */
  #warn(warning: string): null {
    this.#warnings.push(warning);
    return null;
  }

  /** The object under a key of the pack; an empty one when it is missing or something else. */
  object(key: string): JsonObject {
    const value = this.#json.get(key);
    if (value instanceof JsonObject) return value;
    if (isPresent(value)) this.#warn(`${key} is not an object; ignored`);
    return new JsonObject();
  }

  /**
   * Text beyond `max` is dropped, not cut: 41 characters where 40 are allowed give null. The
   * length is taken after trimming, in UTF-16 units. Blank text counts as not given and brings no
   * warning.
   */
  text(value: unknown, path: string, max = Number.POSITIVE_INFINITY): string | null {
    if (!isPresent(value)) return null;
    if (typeof value !== "string") return this.#warn(`${path} is not a string; ignored`);
    const text = value.trim();
    if (text.length > max) return this.#warn(`${path} too long (${text.length} > ${max}); ignored`);
    return text === "" ? null : text;
  }

  /**
   * Asks for https, a host and no user info, and returns the trimmed text as written. It doesn't
   * look at what kind of host it is; addresses that must be public go through #publicAddress.
   */
  httpsAddress(value: unknown, path: string): string | null {
    if (!isPresent(value)) return null;
    const text = typeof value === "string" ? value.trim() : "";
    const uri = parseUri(text);
    if (uri?.scheme === "https" && uri.host !== "" && uri.userInfo === "") return text;
    return this.#warn(`${path} is not an https URL (${describeJson(value)}); ignored`);
  }

  /**
   * Accepts a lower-case letter followed by lower-case letters, digits and hyphens. Whether a skin
   * or backdrop of that name exists isn't checked here.
   */
  appearanceName(appearance: JsonObject, key: string): string | null {
    const name = this.text(appearance.get(key), `appearance.${key}`);
    if (name === null || /^[a-z][a-z0-9-]*$/.test(name)) return name;
    return this.#warn(`appearance.${key} invalid (${name}); ignored`);
  }

  /**
   * An environment is kept when its api address is valid, and the map follows the order of the
   * file.
   */
  servers(entries: JsonObject): Map<string, BrandServer> {
    const servers = new Map<string, BrandServer>();
    for (const [environment, entry] of entries) {
      const path = `servers.${environment}`;
      if (!(entry instanceof JsonObject)) {
        this.#warn(`${path} is not an object; ignored`);
        continue;
      }
      const api = this.httpsAddress(entry.get("api"), `${path}.api`);
      if (api !== null) {
        servers.set(environment, { api });
        // The app uses neither of these two addresses: they are read only to warn of mistakes in them.
        for (const key of ["update", "download"]) this.httpsAddress(entry.get(key), `${path}.${key}`);
      } else if (!entry.has("api")) this.#warn(`${path}.api missing; environment ignored`);
    }
    return servers;
  }

  /**
   * Returns its results under the names of the pack's fields, because the caller spreads them
   * straight into the new pack.
   */
  search(search: JsonObject) {
    const engines: SearchEngine[] = [];
    const list = search.get("engines");
    if (Array.isArray(list)) {
      // The index counts refused entries too, so a warning names the position in the file and not
      // in the result.
      for (const [i, item] of list.entries()) {
        const path = `search.engines[${i}]`;
        const engine = this.#engine(item, path);
        if (engine === null) continue;
        // The first engine with an id wins. The later one has been read in full by now, so
        // warnings about its own fields stand before this one.
        if (engines.some((other) => other.id === engine.id)) this.#warn(`${path} duplicate id ${engine.id}; ignored`);
        else engines.push(engine);
      }
    } else if (isPresent(list)) this.#warn("search.engines is not a list; ignored");

    const hotSearchUrl = this.#publicAddress(search, "hot_url");
    const aiSearchUrl = this.#publicAddress(search, "ai_web_url");
    const wanted = search.get("default");
    // Looked up among the accepted engines by exact id, so a default that names a refused engine
    // counts as unknown.
    const chosen = engines.find((engine) => engine.id === wanted);
    if (isPresent(wanted) && !chosen) {
      this.#warn(`search.default (${describeJson(wanted)}) not in search.engines; using the first`);
    }
    // Falls back to the first engine; null is left for a pack without a valid engine.
    return { engines, hotSearchUrl, aiSearchUrl, defaultEngineId: (chosen ?? engines[0])?.id ?? null };
  }

  /**
   * Stricter than httpsAddress: the value isn't trimmed, so a space around it is enough to refuse
   * it, and hosts of the local network are refused as well.
   */
  #publicAddress(search: JsonObject, key: string): string | null {
    const value = search.get(key);
    if (!isPresent(value)) return null;
    const address = parseAllowedUpdateUrl(value);
    // The assertion holds because parseAllowedUpdateUrl returns an address only after parseUri has
    // accepted it.
    if (address !== null && !isLocalNetworkHost(parseUri(address)!.host)) return address;
    return this.#warn(
      `search.${key} must be an https URL with a host, no user info, not a local / private address (${describeJson(value)}); ignored`,
    );
  }

  /**
   * Without a valid id, name and url there is no engine. The other fields are optional: a bad one
   * is lost with a warning and the engine stays.
   */
  #engine(item: unknown, path: string): SearchEngine | null {
    if (!(item instanceof JsonObject)) return this.#warn(`${path} is not an object; ignored`);
    const id = item.get("id");
    const name = nonBlank(item.get("name"));
    const url = item.get("url");
    // The id must be lower case, so "Three" is refused rather than converted.
    if (typeof id !== "string" || !/^[a-z][a-z0-9_]*$/.test(id) || name === null || !isSearchTemplate(url)) {
      return this.#warn(`${path} needs id / name / url with {q}; ignored`);
    }
    // Read before the object is built, so a warning about the icon precedes those about
    // suggestions and keyword.
    const icon = this.#engineIcon(item.get("icon"), `${path}.icon`);
    return new SearchEngine({
      id,
      name,
      nameLatin: nonBlank(item.get("name_latin")),
      url,
      suggestUrl: this.#suggestUrl(item, path),
      keyword: this.#keyword(item.get("keyword"), path),
      ...icon,
    });
  }

  /**
   * Returns a fragment to spread into the engine: either an address or bytes. An empty fragment
   * leaves both fields out, while a refused data URI sets the bytes to null.
   */
  #engineIcon(value: unknown, path: string): { iconUrl?: string; iconBytes?: Uint8Array | null } {
    if (!isPresent(value)) return {};
    if (typeof value === "string" && value.startsWith("data:")) {
      return { iconBytes: this.png(value, path, MAX_ENGINE_ICON_BYTES, true) };
    }
    const uri = typeof value === "string" ? parseUri(value) : null;
    if (uri?.scheme === "https" && uri.host !== "") return { iconUrl: uri.text };
    this.#warn(`${path} must be an https url or a PNG data URI; ignored`);
    return {};
  }

  /**
   * The format is judged first: with an unknown one the engine gets no suggestions even if its
   * address is fine, since the answers couldn't be read. A missing format means opensearch.
   */
  #suggestUrl(item: JsonObject, path: string): string | null {
    const format = item.get("suggest_format") ?? "opensearch";
    if (!suggestFormats.includes(format as SuggestFormat)) {
      return this.#warn(`${path}.suggest_format must be opensearch or sogou; no suggestions for this engine`);
    }
    const url = item.get("suggest_url");
    if (!isPresent(url)) return null;
    return isSearchTemplate(url) ? url : this.#warn(`${path}.suggest_url needs http(s) url with {q}; ignored`);
  }

  #keyword(value: unknown, path: string): string | null {
    if (!isPresent(value)) return null;
    // Stored in lower case: "One1" becomes "one1".
    if (typeof value === "string" && isValidEngineKeyword(value)) return value.toLowerCase();
    return this.#warn(`${path}.keyword must be letters / digits; ignored`);
  }

  features(entries: JsonObject): Map<string, boolean> {
    const features = new Map<string, boolean>();
    for (const [name, value] of entries) {
      // An unregistered name brings a warning but isn't dropped: the switch is still stored below
      // if its value is a boolean.
      if (featureFlagNamed(name) === null) {
        this.#warn(
          `features.${name} is not a registered feature flag (FeatureFlags); register it in the base package first`,
        );
      }
      // Checked independently of the name, so an unregistered switch with the value "off" gets two
      // warnings.
      if (typeof value === "boolean") features.set(name, value);
      else this.#warn(`features.${name} is not true/false; ignored`);
    }
    return features;
  }

  kernelName(value: unknown): string | null {
    if (isPresent(value) && typeof value !== "string") this.#warn("kernel.display_name is not a string; ignored");
    // Gives null after the warning above as well, since nonBlank accepts strings only.
    return nonBlank(value);
  }

  channel(value: unknown): string | null {
    const channel = this.text(value, "distribution.channel");
    // Spreading splits the text into code points, so an emoji outside the basic plane counts as
    // one where `length` would say two. A null channel counts as 0 and is returned as null.
    const length = [...(channel ?? "")].length;
    if (length <= MAX_CHANNEL_LENGTH) return channel;
    return this.#warn(`distribution.channel too long (${length} > ${MAX_CHANNEL_LENGTH}); ignored`);
  }

  languages(value: unknown): UiLanguage[] {
    // The set removes duplicates after normalizing: "zh_TW" and "zh-tw" both become zh-Hant, which
    // is kept once at its first place.
    const languages = new Set<UiLanguage>();
    for (const item of Array.isArray(value) ? value : []) {
      const language = typeof item === "string" ? normalizeLanguageTag(item) : null;
      if (language) languages.add(language);
      else {
        this.#warn(`i18n.languages: ${describeJson(item)} is not supported (zh-Hans / zh-Hant / en); ignored`);
      }
    }
    // The list is never empty: when nothing usable is given, these two languages stand in.
    return languages.size > 0 ? [...languages] : ["zh-Hans", "en"];
  }

  homeTemplate(value: unknown): "standard" | "immersive" {
    // Case and surrounding spaces don't matter, so " Immersive " is understood.
    const name = typeof value === "string" ? value.trim().toLowerCase() : null;
    if (name === "standard" || name === "immersive") return name;
    if (isPresent(value)) this.#warn("home.template is not one of standard / immersive; using standard");
    return "standard";
  }

  shortcuts(value: unknown): BrandShortcut[] {
    if (!isPresent(value)) return [];
    if (!Array.isArray(value)) {
      this.#warn("home.shortcuts is not a list; ignored");
      return [];
    }
    const shortcuts: BrandShortcut[] = [];
    for (const [i, item] of value.entries()) {
      const path = `home.shortcuts[${i}]`;
      // An entry that isn't an object is read as an empty one, so it fails the name check below
      // and gets the same single warning.
      const entry = item instanceof JsonObject ? item : new JsonObject();
      const name = nonBlank(entry.get("name"));
      const target = nonBlank(entry.get("target"));
      if (name === null || target === null || !isShortcutTarget(target)) {
        this.#warn(`${path} needs name and a page:<id> or https target; ignored`);
        continue;
      }
      // Bad platforms don't cost the shortcut its place: it appears on both instead.
      const platforms = this.#platforms(entry.get("platforms"), path);
      shortcuts.push({ name, nameLatin: nonBlank(entry.get("name_latin")), target, platforms });
    }
    return shortcuts;
  }

  #platforms(value: unknown, path: string): ReadonlySet<"desktop" | "mobile"> {
    const both = new Set(["desktop", "mobile"] as const);
    if (!isPresent(value)) return both;
    // The test for length is needed because `every` is true for an empty list, which would give a
    // shortcut without any platform. One unknown name rejects the list as a whole.
    if (Array.isArray(value) && value.length > 0 && value.every((name) => both.has(name))) return new Set(value);
    this.#warn(`${path}.platforms must be a non-empty list of desktop / mobile; showing on both`);
    return both;
  }

  internalScheme(id: string | null): string {
    // Asks for the key and not for its value: an explicit null counts as named, so it is reported
    // as invalid instead of giving way to the id.
    const named = this.#json.has("internal_scheme");
    const value = named ? this.#json.get("internal_scheme") : id;
    // With neither a scheme nor an id there is nothing to complain about, so the default comes
    // without a warning.
    if (!named && id === null) return "nimbrel";
    const scheme = typeof value === "string" ? value.trim().toLowerCase() : "";
    // Letters, digits, plus, dot and hyphen after a first letter are what a URI scheme may consist
    // of. An id must pass too: "Fox" becomes "fox", but an id like "my brand" or "chrome" falls
    // back with a warning.
    if (/^[a-z][a-z0-9+.-]*$/.test(scheme) && !foreignSchemes.has(scheme)) return scheme;
    this.#warn(`internal_scheme invalid (${describeJson(value)}); falling back to nimbrel`);
    return "nimbrel";
  }

  plugins(value: unknown): BrandPlugin[] {
    if (!isPresent(value)) return [];
    if (!Array.isArray(value)) {
      this.#warn("plugins is not a list; ignored");
      return [];
    }
    const plugins: BrandPlugin[] = [];
    for (const [i, item] of value.entries()) {
      const entry = item instanceof JsonObject ? item : new JsonObject();
      const id = entry.get("id");
      const crxId = entry.get("crx_id");
      const environment = entry.get("environment");
      // Both ids are required. An environment that isn't a string is merely taken as null, without
      // a warning.
      if (typeof id !== "string" || !isExtensionId(crxId)) {
        this.#warn(`plugins[${i}] needs id and a 32-letter crx_id; ignored`);
      } else plugins.push({ id, crxId, environment: typeof environment === "string" ? environment : null });
    }
    return plugins;
  }

  imageSet(value: unknown, path: string): BrandImageSet {
    const images = new Map<number, Uint8Array>();
    if (!isPresent(value)) return images;
    if (!(value instanceof JsonObject)) {
      this.#warn(`${path} is not an object; ignored`);
      return images;
    }
    for (const [key, item] of value) {
      // Tested before the key and the picture, so once the set is full every further entry gets
      // this warning, whatever else is wrong with it. Refused entries don't count towards the
      // limit.
      if (images.size === MAX_IMAGES) {
        this.#warn(`${path}.${key}: more than ${MAX_IMAGES} images; ignored`);
      } else if (!/^[1-9][0-9]{0,3}$/.test(key) || Number(key) > 4096) {
        // Sizes run from 1 to 4096 without leading zeros. Otherwise "64" and "064" would be two
        // keys of the file for the same number, and the later picture would replace the earlier.
        this.#warn(`${path}.${key}: size must be a positive integer; ignored`);
      } else {
        const bytes = this.png(item, `${path}.${key}`, MAX_IMAGE_BYTES, false);
        if (bytes) images.set(Number(key), bytes);
      }
    }
    return images;
  }

  /**
   * Returns the decoded bytes of a base64 PNG data URI, or null with a warning. `namesSvg` merely
   * chooses a clearer message for an SVG; without it, an SVG is refused as not being a PNG.
   */
  png(value: unknown, path: string, maxBytes: number, namesSvg: boolean): Uint8Array | null {
    if (!isPresent(value)) return null;
    const text = typeof value === "string" ? value : "";
    if (namesSvg && text.startsWith("data:image/svg+xml")) {
      return this.#warn(`${path} is an SVG; only PNG is supported; ignored`);
    }
    const prefix = "data:image/png;base64,";
    // White space is removed first, so base64 that is wrapped over several lines still decodes.
    const bytes = text.startsWith(prefix) ? decodeBase64Lenient(text.slice(prefix.length).replace(/\s/g, "")) : null;
    // Data shorter than the signature fails too, because a missing byte is undefined and equals
    // none of the eight.
    if (!bytes || !PNG_SIGNATURE.every((byte, i) => bytes[i] === byte)) {
      return this.#warn(`${path} is not a PNG data URI; ignored`);
    }
    if (bytes.length <= maxBytes) return bytes;
    return this.#warn(`${path} too large (${bytes.length} bytes > ${maxBytes}); ignored`);
  }

  feedSnapshot(value: unknown): BrandFeedSnapshotSpec | null {
    if (!isPresent(value)) return null;
    if (!(value instanceof JsonObject)) return this.#warn("feed_snapshot is not an object; ignored");
    const written = value.get("dir");
    // Backslashes become slashes before the checks, so that a path written the Windows way is held
    // to the same rules.
    const dir = typeof written === "string" ? written.trim().replaceAll("\\", "/") : "";
    // Refuses any two dots in a row, even inside a name such as "a..b". The colon rules out drive
    // letters and addresses with a scheme.
    if (dir === "" || dir.startsWith("/") || dir.includes("..") || dir.includes(":")) {
      return this.#warn(
        `feed_snapshot.dir must be a relative path inside the brand pack (${describeJson(written ?? null)}); ignored`,
      );
    }
    const languages = new Set<string>();
    const list = value.get("languages");
    // A bad list of languages costs only the languages: the directory is kept and the list is
    // taken as empty.
    if (isPresent(list) && !Array.isArray(list)) this.#warn("feed_snapshot.languages is not a list; ignored");
    for (const item of Array.isArray(list) ? list : []) {
      const language = nonBlank(item);
      if (language) languages.add(language);
      else this.#warn(`feed_snapshot.languages: ${describeJson(item)} is not a language tag; ignored`);
    }
    // One slash at the end is removed, so "feed/" and "feed" give the same directory.
    return { dir: dir.replace(/\/$/, ""), languages: [...languages] };
  }

  /**
   * One bad entry makes the whole list invalid: half a list could keep an extension that was withdrawn for a reason.
   */
  retiredPlugins(value: unknown, plugins: readonly BrandPlugin[]): string[] {
    if (!isPresent(value)) return [];
    if (!Array.isArray(value)) {
      this.#warn("plugins_retired is not a list; ignored");
      return [];
    }
    for (const [i, item] of value.entries()) {
      const path = `plugins_retired[${i}]`;
      if (!isExtensionId(item)) this.#warn(`${path} is not a 32-letter extension id; the whole list is ignored`);
      else if (plugins.some((plugin) => plugin.crxId === item)) {
        // Shipping and retiring the same extension contradict each other, so neither entry is
        // preferred and the list is given up.
        this.#warn(`${path} is also listed in plugins; the whole list is ignored`);
      } else continue;
      // Reached from both refusals above; a valid entry has already gone on with `continue`. The
      // first bad entry therefore ends the reading, and later ones aren't reported.
      return [];
    }
    // By now every entry has been checked to be an extension id; the set merely drops repeated
    // ones.
    return [...new Set(value)];
  }

  pluginsUpdateUrl(value: unknown): string | null {
    if (!isPresent(value)) return null;
    // The address must be written exactly as the update check wants it: no spaces around it, a
    // lower-case scheme and no fragment.
    const address = parseAllowedUpdateUrl(value);
    if (address !== null) return address;
    return this.#warn(
      `plugins_update_url must be an https URL with a host, no user info, not this machine (${describeJson(value)}); ignored`,
    );
  }
}

/**
 * The eight bytes with which every PNG file begins. Like the set of schemes below, this is
 * declared after the class but read only when a method runs, so the module must have finished
 * loading before a pack is parsed.
 */
const PNG_SIGNATURE = [137, 80, 78, 71, 13, 10, 26, 10];

/** Schemes that mean something already: the app's own pages must not be mistaken for them. */
const foreignSchemes = new Set(
  (
    "http https file about page data javascript blob chrome chrome-extension chrome-untrusted edge devtools " +
    "view-source filesystem ftp ws wss mailto tel sms intent content resource cid mid gopher ssh git magnet app"
  ).split(" "),
);

function isShortcutTarget(target: string): boolean {
  // "page:" alone has five characters, so a longer target has something after the colon. Whether
  // such a page exists isn't checked here.
  return target.startsWith("page:") ? target.length > 5 : parseUri(target)?.scheme === "https";
}

function isExtensionId(value: unknown): value is string {
  // Extension ids use the letters a to p as sixteen digits, so a "q" or a capital letter makes one
  // invalid.
  return typeof value === "string" && /^[a-p]{32}$/.test(value);
}
