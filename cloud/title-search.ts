import type { CatalogueTitle } from "./feed-catalogue.ts";

/** What people also call a kind or a genre, by its English name. The catalogue itself is in simplified Chinese. */
const otherNames: Readonly<Record<string, string>> = {
  movie: "film 电影 影片",
  series: "show 剧集 电视剧 连续剧 短剧",
  anime: "animation cartoon 动画 动漫",
  short: "clip 短片 视频",
  video: "clip 短片 视频",
  novel: "book 小说 读物",
  comic: "漫画 读物",
  article: "read 文章 读物",
  Nature: "documentary 纪录片",
  Science: "documentary 纪录片",
  Mystery: "detective thriller 烧脑 推理 侦探",
  Comfort: "cosy warm 温暖 暖心 疗愈",
  Family: "kids children 全家 亲子 孩子",
  Food: "cooking 做饭 吃的",
  Comedy: "funny 搞笑",
  "Sci-fi": "science fiction space 太空 宇宙",
};

/** The characters of the catalogue that traditional Chinese writes otherwise, each behind its traditional form. */
const simplified = new Map(
  [
    "亞亚來来俠侠個个們们偵侦傘伞盡尽兒儿兩两別别剛刚劇剧劍剑動动務务勢势區区單单國国園园圖图報报場场塊块夠够學学",
    "實实寫写對对島岛師师帶带廂厢張张後后愛爱應应懸悬攪搅斷断於于時时曆历書书會会條条極极樂乐樓楼橋桥機机檔档歷历",
    "歸归氣气決决沒没沖冲湯汤準准溫温澆浇灣湾為为無无煩烦熱热燈灯燒烧營营爐炉爾尔環环畫画療疗癒愈發发盃杯盞盏盤盘",
    "眾众種种筆笔箏筝節节紀纪約约紅红紙纸結结給给緊紧總总續续聞闻聲声聽听腦脑膠胶臺台與与萬万薦荐藍蓝蘭兰裡里製制",
    "見见規规視视親亲記记許许訴诉話话該该說说調调請请謊谎講讲譜谱讀读貓猫買买車车軌轨輪轮輸输轉转這这連连週周進进",
    "遊游過过遠远適适還还邊边郵邮鄉乡針针銀银鋪铺錄录錦锦鍾钟鎮镇鏡镜鐘钟長长門门閉闭開开間间關关陣阵險险隻只離离",
    "雲云電电霧雾靈灵韓韩響响頂顶順顺頭头頻频顆颗風风飛飞飯饭飲饮館馆馬马駛驶騎骑髮发鬱郁鯉鲤鯨鲸鵝鹅鶴鹤鹽盐麥麦",
    "麵面麼么點点齒齿龍龙",
  ]
    .join("")
    .match(/../gu)!
    .map(([traditional, plain]) => [traditional!, plain!]),
);

/** Words with which people ask, whatever they ask for. */
const fillers = new Set(
  "a about an and any by find for from i in is like me of on one or some something that the to want watch with".split(
    " ",
  ),
);
/** Of what somebody asks for, a summary must have this share, or it is there by chance. */
const LEAST_SHARE = 0.4;
/** What fits so much worse than the best isn't meant. */
const LEAST_OF_BEST = 0.4;
/** How much it counts that colours lie in the same places. Pictures may be cut or turned. */
const SAME_PLACE = 0.2;
/** Of colours that are further apart none reminds of the other. */
const STRANGE = 60;
const MAX_FOUND = 20;
const MAX_ALIKE = 8;

type Colour = readonly number[];

interface KnownTitle {
  readonly title: CatalogueTitle;
  /** What sort of title it is: each of these words alone is a reason to show it. */
  readonly labels: ReadonlySet<string>;
  readonly terms: ReadonlySet<string>;
}

/** Finds titles by what somebody says of them, and by pictures that look like theirs. */
export class TitleSearch {
  readonly #titles: readonly KnownTitle[];
  readonly #frequencies = new Map<string, number>();
  readonly #colours: ReadonlyMap<string, readonly (readonly Colour[])[]>;

  /** `colours` has those of each scene's pictures, as `parseColours` reads them. */
  constructor(titles: readonly CatalogueTitle[], colours: Readonly<Record<string, readonly string[]>>) {
    this.#titles = titles.map((title) => {
      const labels = knownTermsOf(labelsOf(title));
      const texts = knownTermsOf([...title.title, ...title.summary]);
      return { title, labels, terms: labels.union(texts) };
    });
    for (const { terms } of this.#titles) {
      for (const term of terms) this.#frequencies.set(term, (this.#frequencies.get(term) ?? 0) + 1);
    }
    const read = ([scene, pictures]: [string, readonly string[]]) => [scene, pictures.map(parseColours)] as const;
    this.#colours = new Map(
      Object.entries(colours)
        .map(read)
        .map(([scene, grids]) => [scene, grids.filter((grid) => grid !== null)]),
    );
  }

  /** The best first. With a picture, the words only choose among those that look like it. */
  find(question: string, picture: readonly Colour[] | null): readonly CatalogueTitle[] {
    const terms = [...new Set(termsOf(question))];
    const total = terms.reduce((sum, term) => sum + this.#weightOf(term), 0);
    const found = this.#titles.map(({ title, labels, terms: known }) => {
      const shared = terms.filter((term) => known.has(term));
      const share = shared.reduce((sum, term) => sum + this.#weightOf(term), 0) / (total || 1);
      const isMeant = share >= LEAST_SHARE || shared.some((term) => labels.has(term));
      return { title, isMeant, score: picture ? share + this.#likeness(picture, title) : share };
    });
    found.sort((a, b) => b.score - a.score);
    if (picture) return found.slice(0, MAX_ALIKE).map(({ title }) => title);
    const meant = found.filter(({ isMeant }) => isMeant);
    const least = LEAST_OF_BEST * (meant[0]?.score ?? 0);
    return meant
      .filter(({ score }) => score >= least)
      .slice(0, MAX_FOUND)
      .map(({ title }) => title);
  }

  /** Rare words say more. */
  #weightOf(term: string): number {
    return Math.log(this.#titles.length / (this.#frequencies.get(term) ?? 1));
  }

  /** From 0 to 1. */
  #likeness(picture: readonly Colour[], { scene }: CatalogueTitle): number {
    const distances = (this.#colours.get(scene) ?? []).map((cover) => {
      const nearest = mean(picture.map((colour) => Math.min(...cover.map((other) => distance(colour, other)))));
      return nearest + SAME_PLACE * mean(picture.map((colour, place) => distance(colour, cover[place]!)));
    });
    return Math.max(0, 1 - Math.min(...distances) / STRANGE);
  }
}

/** A picture's colours, row by row in 8 rows of 8, each with 6 hexadecimal digits; null for any other text. */
export function parseColours(text: string): readonly Colour[] | null {
  if (!/^[0-9a-f]{384}$/.test(text)) return null;
  const bytes = Buffer.from(text, "hex");
  return Array.from({ length: 64 }, (_, i) => [...bytes.subarray(3 * i, 3 * i + 3)]);
}

function labelsOf({ kind, scene, genres, tags = [], region }: CatalogueTitle): readonly string[] {
  const names = [kind, ...genres.map(([, english]) => english)];
  const nicknames = names.map((name) => otherNames[name] ?? "");
  return [kind, scene, ...genres.flat(), ...tags.flat(), ...(region ?? []), ...nicknames];
}

/** Also each Chinese character by itself: somebody may ask for no more than that. */
function knownTermsOf(texts: readonly string[]): ReadonlySet<string> {
  return new Set(texts.flatMap((text) => [...termsOf(text), ...(text.match(/\p{Script=Han}/gu) ?? [])]));
}

/** The stems of words, and each two neighbours of Chinese ones, which have no spaces. */
function termsOf(text: string): string[] {
  const plain = text.toLowerCase().replace(/\p{Script=Han}/gu, (character) => simplified.get(character) ?? character);
  const runs = plain.match(/\p{Script=Han}+|[\p{L}\p{N}]+/gu) ?? [];
  return runs.flatMap((run) => {
    if (!/\p{Script=Han}/u.test(run)) return fillers.has(run) ? [] : [stemOf(run)];
    const words = run.split(/[的了是在和]/).filter(Boolean);
    return words.flatMap((word) =>
      word.length === 1 ? [word] : Array.from({ length: word.length - 1 }, (_, i) => word.slice(i, i + 2)),
    );
  });
}

/** "comforting" and "comforts" are found by "comfort". */
function stemOf(word: string): string {
  const stem = word.replace(/(?:ies|ing|ed|es|s|y|e)$/, "");
  return stem.length >= 3 ? stem : word;
}

function distance(a: Colour, b: Colour): number {
  // The eye tells greens apart best.
  return Math.sqrt(2 * (a[0]! - b[0]!) ** 2 + 4 * (a[1]! - b[1]!) ** 2 + 3 * (a[2]! - b[2]!) ** 2) / 3;
}

function mean(numbers: readonly number[]): number {
  return numbers.reduce((sum, number) => sum + number, 0) / numbers.length;
}
