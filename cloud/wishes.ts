/*
 * Ties the words people use to tests on catalogue titles. Small factories build the tests from a
 * title's genres, region, scene or kind, and the lists pair each test with its comma-separated
 * phrases. The search uses those tests to weigh, keep or drop titles. Two further lists hold words
 * that turn a wish into its opposite and words that say nothing about what is wanted. Everything
 * is built once when the module loads, so helpers and `forChildren` must stand above the lists
 * that use them.
 */
import { type CatalogueTitle, catalogue } from "./feed-catalogue.ts";

/**
 * `TitleSearch` asks for `wished.has(forChildren)`, which compares objects, so a copy with the
 * same contents wouldn't count. The search calls `fits` repeatedly for the same title, so it
 * should depend on the title alone. The fewer titles a wish fits, the more it weighs: among 40
 * titles, one that fits 20 weighs ln(41/20) ≈ 0.7, one that fits 2 weighs ln(41/2) ≈ 3.
 */
export interface Wish {
  /** How people call it, in English and in simplified Chinese. */
  readonly said: string;
  /** Whether they mean such a title. */
  readonly fits: (title: CatalogueTitle) => boolean;
}

/**
 * One matching genre is enough. Genres are pairs with the English name second, and the comparison
 * is exact, including case. The names are plain strings, so a misspelt one compiles and simply
 * never matches.
 */
const hasGenre =
  (...names: readonly string[]) =>
  ({ genres }: CatalogueTitle) =>
    genres.some(([, english]) => names.includes(english));
/**
 * Compares the English name, the second of the pair. A title without a region fits none of these
 * wishes.
 */
const isFrom =
  (name: string) =>
  ({ region }: CatalogueTitle) =>
    region?.[1] === name;
/**
 * For subjects that no genre tells. It goes by the scene's id, so a new title with an animal in
 * another scene fits only once that scene is added to the list.
 */
const shows =
  (...scenes: readonly string[]) =>
  ({ scene }: CatalogueTitle) =>
    scenes.includes(scene);
/**
 * The parameter hides the exported `kinds` within this function.
 */
const isOfKind =
  (...kinds: readonly CatalogueTitle["kind"][]) =>
  ({ kind }: CatalogueTitle) =>
    kinds.includes(kind);

/**
 * Both bounds are included: 4 episodes of 60 minutes make 240 and fit, 10 of 45 make 450 and
 * don't. A title without episodes counts once, so a film of 100 minutes fits; one without minutes
 * counts as 0 and never does.
 */
const fillsAnEvening = ({ minutes = 0, episodes = 1 }: CatalogueTitle) =>
  minutes * episodes >= 60 && minutes * episodes <= 240;
/**
 * The latest year in the catalogue, not that of the clock, so "this year" finds something even
 * when the catalogue is older. Titles without a year count as 0 here and never equal the result
 * later, as their own year stays undefined.
 */
const newest = Math.max(...catalogue.map(({ year = 0 }) => year));

/** What there is to watch and to read. */
export const kinds: readonly Wish[] = [
  {
    said: "film, movie, cinema, flick, 电影, 影片, 大片",
    // An anime without episodes is a film as well. If a question has both kinds, such a title fits
    // 2 of them, while other films and anime with episodes fit 1, and `choose` can prefer it by
    // that count.
    fits: ({ kind, episodes }) => kind === "movie" || (kind === "anime" && episodes === undefined),
  },
  { said: "series, show, tv, tv show, sitcom, 剧, 剧集, 电视剧, 连续剧, 短剧, 追剧", fits: isOfKind("series") },
  { said: "anime, animation, animated, cartoon, 动画, 动画片, 动漫, 卡通, 卡通片", fits: isOfKind("anime") },
  { said: "clip, video, short, short film, 短片, 视频, 短视频", fits: isOfKind("short", "video") },
  { said: "read, reading, book, 读物, 书, 看书, 读", fits: isOfKind("novel", "comic", "article") },
  { said: "novel, 小说", fits: isOfKind("novel") },
  { said: "comic, manga, 漫画", fits: isOfKind("comic") },
  { said: "article, 文章", fits: isOfKind("article") },
];

/** What suits those who watch with children, or with their parents. */
export const forChildren: Wish = {
  said:
    "child, children, kid, kiddie, kiddo, toddler, baby, little one, my son, my daughter, my boy, my girl, " +
    "my little boy, my little girl, family, family friendly, kid friendly, parent, mum, mom, dad, grandma, " +
    "grandpa, grandmother, grandfather, grandparent, grandchildren, grandson, granddaughter, nephew, niece, " +
    "all ages, everybody, everyone, " +
    "孩子, 小孩, 小孩子, 儿童, 小朋友, 宝宝, 宝贝, 娃, 幼儿, 少儿, 小学生, 全家, 全家人, 一家人, 一家, " +
    "一家老小, 家人, 家里人, 家庭, 亲子, 合家欢, 阖家, 老少皆宜, 爸妈, 父母, 爷爷, 奶奶, 外婆, 外公, 长辈, " +
    "孙子, 孙女, 侄子, 外甥, 给儿子, 给女儿",
  fits: hasGenre("Family"),
};

/** Moods, subjects, times and places. */
export const wishes: readonly Wish[] = [
  forChildren,
  {
    said:
      "funny, fun, laugh, comedy, comedic, humour, humor, humorous, hilarious, joke, silly, cheer up, " +
      "cheer me up, cheerful, lighthearted, feel sad, feeling sad, feeling down, bad day, not happy, unhappy, " +
      "喜剧, 搞笑, 好笑, 笑, 大笑, 爆笑, 幽默, 逗, 开心, 欢乐, 轻喜剧, 下饭, 心情不好, 不开心, 不高兴, 不快乐",
    fits: hasGenre("Comedy"),
  },
  {
    said:
      "happy, happier, happiness, joy, joyful, joyous, glad, cheery, upbeat, positive, optimistic, inspiring, " +
      "inspirational, motivational, good mood, " +
      "快乐, 高兴, 愉快, 喜悦, 欢快, 轻快, 阳光, 正能量, 励志, 好心情",
    fits: hasGenre("Comedy", "Comfort"),
  },
  {
    said:
      "scary, horror, chiller, creepy, spooky, ghost, haunted, frightening, terrifying, scare, halloween, " +
      "恐怖, 吓人, 可怕, 惊悚, 鬼, 鬼片, 闹鬼, 害怕",
    fits: hasGenre("Horror"),
  },
  {
    said:
      "love, love story, romance, romantic, romcom, date, date night, girlfriend, boyfriend, " +
      "爱情, 恋爱, 浪漫, 言情, 告白, 情侣, 约会, 女朋友, 男朋友, 甜",
    fits: hasGenre("Romance"),
  },
  {
    said:
      "comfort, comforting, cosy, cozy, warm, heartwarming, relax, relaxing, calm, soothing, gentle, " +
      "feel good, wholesome, peaceful, quiet, unwind, sleep, asleep, fall asleep, bedtime, rainy day, hug, " +
      "happy ending, uplifting, sweet, chill, chill out, chillin, tired, stress, stressed, stressful, anxious, " +
      "lonely, heartbroken, " +
      "治愈, 疗愈, 温暖, 暖心, 温馨, 温柔, 放松, 轻松, 安静, 解压, 平静, 睡前, 睡觉, 睡不着, 助眠, 慢节奏, " +
      "下雨天, 累, 累了, 压力, 压力大, 焦虑, 孤独, 孤单, 失恋",
    fits: hasGenre("Comfort", "Slow TV"),
  },
  {
    said: "sad, saddest, cry, tear, tearjerker, moving, touching, emotional, drama, 感人, 催泪, 哭, 伤感, 难过, 感动, 剧情",
    fits: hasGenre("Drama"),
  },
  {
    said: "exciting, thrilling, action, 刺激, 动作, 热血, 过瘾",
    // A family adventure fits the wish for adventure but not this one. That also works the other
    // way round: who refuses something exciting still gets it, since `choose` drops only what a
    // refused wish fits.
    fits: (title) => hasGenre("Adventure", "Crime", "Wuxia")(title) && !forChildren.fits(title),
  },
  { said: "thriller, suspense, suspenseful, gripping, 紧张, 惊险", fits: hasGenre("Crime", "Horror", "Mystery") },
  {
    said: "adventure, journey, expedition, travel, trip, road trip, 冒险, 探险, 旅程, 旅行, 公路片",
    fits: hasGenre("Adventure"),
  },
  {
    said: "mystery, mysterious, detective, whodunit, twist, mind bending, riddle, clever, 悬疑, 烧脑, 推理, 侦探, 破案, 反转, 神秘",
    fits: hasGenre("Mystery"),
  },
  { said: "crime, murder, police, gangster, 犯罪, 警匪, 罪案", fits: hasGenre("Crime") },
  { said: "fantasy, magic, magical, fairy tale, 奇幻, 魔法, 童话, 魔幻", fits: hasGenre("Fantasy") },
  { said: "sci fi, scifi, science fiction, space, future, 科幻, 太空, 宇宙, 未来", fits: hasGenre("Sci-fi") },
  { said: "martial arts, kung fu, wuxia, 武侠, 功夫, 江湖", fits: hasGenre("Wuxia") },
  { said: "coming of age, youth, teenage, teenager, 青春, 校园", fits: hasGenre("Youth") },
  { said: "nature, wildlife, 自然, 大自然, 野生动物", fits: hasGenre("Nature") },
  {
    said: "documentary, true story, 纪录片, 纪实, 真实故事",
    // Both conditions must hold. An article about science or a short clip of nature fits the
    // wishes for those subjects, but isn't a documentary.
    fits: (title) => isOfKind("movie", "series")(title) && hasGenre("Nature", "Science", "Documentary")(title),
  },
  { said: "science, educational, learn, 科普, 科学, 知识, 学习, 学, 学点", fits: hasGenre("Science") },
  { said: "craft, diy, handmade, origami, 手工, 折纸", fits: hasGenre("Craft") },
  {
    said: "food, cooking, cook, recipe, baking, bake, hungry, 美食, 做饭, 做菜, 吃, 烹饪, 饿",
    fits: hasGenre("Food"),
  },
  { said: "music, musical, song, concert, 音乐, 歌, 歌曲", fits: hasGenre("Music") },
  {
    said: "animal, pet, cute, 动物, 小动物, 宠物, 可爱, 萌",
    fits: shows("cat", "fox", "penguins", "whale", "koi", "bees", "post", "goose", "bus", "dragon"),
  },
  {
    said: "sea, ocean, coast, beach, 海, 大海, 海边, 海上, 海洋",
    fits: shows("lighthouse", "harbor", "whale", "ride"),
  },
  { said: "whale, 鲸鱼", fits: shows("whale") },
  { said: "friendship, friend, 友情, 友谊, 朋友", fits: shows("camp", "dragon") },
  { said: "sport, bike, cycling, 运动, 体育, 骑车, 自行车", fits: shows("ride") },
  { said: "train, railway, 火车, 列车", fits: shows("train", "aurora") },
  { said: "mountain, climbing, hiking, 山, 登山, 爬山", fits: shows("peaks", "fox") },
  { said: "winter, christmas, snow, 冬天, 圣诞, 圣诞节, 雪", fits: shows("fox", "aurora", "phone", "penguins") },
  { said: "adult, grown up, 18, 成人, 大人", fits: ({ adult }) => adult === true },
  // Beside films also series that are over before one must go to bed.
  {
    said: "one evening, one night, one sitting, binge, 一口气, 一口气看完, 一个晚上, 一晚上, 一晚",
    fits: fillsAnEvening,
  },
  {
    said: "short series, miniseries, mini series, 迷你剧",
    // `fillsAnEvening` accepts films too, so the kind has to be checked: 6 episodes of 30 minutes
    // fit, a film of 180 minutes doesn't.
    fits: (title) => title.kind === "series" && fillsAnEvening(title),
  },
  {
    said:
      "old film, old movie, older film, older movie, classic, vintage, retro, nostalgic, nostalgia, " +
      "老电影, 老片, 经典, 怀旧, 复古",
    // 1999 still fits, 2000 doesn't. The bound is fixed and doesn't move with `newest`. A title of
    // unknown year is never old.
    fits: ({ year }) => year !== undefined && year < 2000,
  },
  { said: "new, newest, latest, recent, this year, 新, 最新, 今年, 近期", fits: ({ year }) => year === newest },
  { said: "chinese, 国产, 国产剧, 国漫, 中国", fits: isFrom("China") },
  { said: "japanese, 日本, 日剧, 日漫", fits: isFrom("Japan") },
  { said: "korean, 韩国, 韩剧", fits: isFrom("Korea") },
  { said: "british, english, 英国, 英剧", fits: isFrom("United Kingdom") },
  { said: "norwegian, 挪威", fits: isFrom("Norway") },
  { said: "french, 法国, 法语", fits: isFrom("France") },
];

/** Says that what comes next isn't wanted. */
export const refusals =
  "no, not, nothing, without, isnt, arent, doesnt, dont, never, less, " +
  "不, 不要, 不想, 不想看, 别, 别太, 没有, 不太, 不会";

/** Words with which people ask, whatever they ask for. */
export const fillers =
  "a, about, actor, actress, all, also, am, an, and, any, anything, are, as, at, be, best, bit, bored, by, can, " +
  "cast, could, day, dont know, do, evening, ever, feel, feeling, few, find, finish, for, friday, from, get, " +
  "give, good, great, has, have, he, help, her, his, how, i, idea, id, if, im, in, interesting, is, it, its, " +
  "just, kind, let, like, list, little, look, looking, made, make, maybe, minute, me, mood, more, my, need, " +
  "nice, night, no idea, nothing but, now, of, on, one, or, our, play, played, please, plot, popular, quick, " +
  "really, recommend, recommendation, saturday, see, set, she, should, similar, so, some, somebody, sunday, " +
  "someone, something, sort, starring, story, suggest, suggestion, suitable, surprise, than, that, the, their, " +
  "them, there, they, thing, this, time, to, today, together, tonight, too, top, us, very, want, was, watch, " +
  "watching, we, weekend, were, what, when, where, which, while, who, whole, will, with, would, you, your, " +
  "的, 了, 是, 在, 和, 跟, 与, 或, 我, 我想, 我要, 我们, 你, 他, 她, 想, 想看, 想要, 要, 看, 看看, 有, 有没有, " +
  "有什么, 什么, 啥, 关于, 讲, 讲述, 故事, 故事片, 做, 当, 怎么, 怎样, 如何, 东西, 片, 片子, 今晚, 今天, 晚上, " +
  "周末, 现在, 推荐, 求, 求推荐, 找, 帮我, 给, 给我, 来, 来点, 点, 一点, 一些, 一部, 一个, 一个人, 无聊, 几部, " +
  "好看, 好, 最好, 适合, 一起, 陪, 让人, 让, 会, 能, 可以, 吗, 呢, 吧, 啊, 比较, 最, 很, 太, 非常, 特别, 那种, " +
  "这种, 类型, 类似, 主演, 演, 演员, 里, 里面, 有关, 相关, 点儿, 热门, 高分, 评分高";
