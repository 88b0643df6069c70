/** The titles of the content feed, all made up. After a change run `tools/feed-snapshot.node.ts`. */

export type FeedLanguage = "zh" | "en";

/** Chinese first. */
type Texts = readonly [zh: string, en: string];

/**
 * One type serves all kinds, and the optional fields follow the kind by convention only. In the
 * list below movies, series and anime have year, region, score and minutes; shorts and videos have
 * seconds and source; articles, novels and comics have source and article. The compiler doesn't
 * check this, so a new title has to keep to it by hand, and code that reads a title must be ready
 * for each optional field to be absent.
 */
export interface CatalogueTitle {
  /**
   * Must be unique in the catalogue, which neither the type nor the list enforces. It is
   * independent of `scene`: "side-b" has the scene "cassette".
   */
  readonly id: string;
  /**
   * Decides which of the channels made with hasKind hold the title: short and video share one, and
   * so do article, novel and comic. A kind added here compiles without a channel of its own; its
   * titles then appear in "picks" and wherever their genres match, until some hasKind call names
   * it.
   */
  readonly kind: "movie" | "series" | "anime" | "short" | "video" | "novel" | "comic" | "article";
  /** The picture that it has. */
  readonly scene: string;
  /**
   * Index 0 is the Chinese text and index 1 the English one. The tuple has a fixed length, so a
   * title with one language missing doesn't compile, but two texts in the wrong order do.
   */
  readonly title: Texts;
  /**
   * The two texts tell the same story without being word for word the same, so a change to one has
   * to be carried over to the other by hand.
   */
  readonly summary: Texts;
  /**
   * One title may match several channels through its genres and its kind together. "snow-fox" is
   * an anime with adventure and family, so "picks", "anime" and "family" hold it; adventure adds
   * nothing, because no channel asks for it. An empty list compiles and merely keeps the title out
   * of the channels that go by genre.
   */
  readonly genres: readonly Texts[];
  /**
   * No channel looks at these, so a tag never changes where a title appears. What should count for
   * a channel belongs in `genres`.
   */
  readonly tags?: readonly Texts[];
  /**
   * Absent for clips and articles, while the novel and the comic do have one. Code that sorts or
   * compares by year has to decide what undefined means.
   */
  readonly year?: number;
  /**
   * A text to show and not a country code. Nothing here compares regions, so a pair written in
   * place, as Iceland is for two titles, serves as well as one of the shared constants.
   */
  readonly region?: Texts;
  /** Who plays the main part. */
  readonly star?: Texts;
  /**
   * Has at most one decimal and lies between 8.1 and 9.4 in the present list. A round score is the
   * plain number 9, which prints as "9" and not "9.0" unless it is formatted. Absent means that
   * there is no score, which is not the same as zero.
   */
  readonly score?: number;
  /**
   * For a title with episodes this is the length of one of them: "under-the-wheel" has 18 minutes
   * and 20 episodes, so the whole of it takes 360 minutes. For a movie it is the full length.
   */
  readonly minutes?: number;
  /** The length of a clip, in place of `minutes`. */
  readonly seconds?: number;
  /**
   * Free text that isn't derived from other fields. The one for "lighthouse" names episode 12 and
   * stands beside `episodes: 12`, so the two have to be changed together, in both languages.
   */
  readonly badge?: Texts;
  /** Who has made a clip or written an article. */
  readonly source?: Texts;
  /**
   * The kind alone doesn't tell whether this is set: "snow-fox" is an anime of 88 minutes without
   * episodes. Where `continues` is true the number isn't final.
   */
  readonly episodes?: number;
  /** More are still to come. */
  readonly continues?: boolean;
  /** What there is to read about it on the web. */
  readonly article?: Texts;
  /** It can also be played as a stream. */
  readonly streams?: boolean;
  /**
   * Left out for most titles, and undefined counts as false. Setting it takes the title out of
   * everything in `channels`, whatever its kind and genres, and puts it into `adultChannels`.
   * "late-bar" is a video about food, yet neither "clips" nor "food" holds it.
   */
  readonly adult?: boolean;
}

/**
 * Genres come first, then regions. A genre that a channel asks for must be used through its
 * constant: hasGenre compares the arrays themselves and not the words in them, so an equal pair
 * written in place would read the same on screen and still not match. Genres that no channel asks
 * for may stand in place, as Wuxia and Crime do. The annotation is needed because a bare array of
 * two strings would be inferred as string[], which doesn't fit the tuple.
 */
const drama: Texts = ["剧情", "Drama"];
/**
 * Shares the "nature" channel with `science`; either of the two is enough to get in.
 */
const nature: Texts = ["自然", "Nature"];
const adventure: Texts = ["冒险", "Adventure"];
const fantasy: Texts = ["奇幻", "Fantasy"];
/**
 * No channel asks for this one, so it is there to be shown: "koi-pond" has no other genre and is
 * found under "picks" and "clips" only.
 */
const comfort: Texts = ["治愈", "Comfort"];
/**
 * The "food" channel filters by this very array, but its own title is a separate pair with the
 * same words. Rewording one leaves the other as it is.
 */
const food: Texts = ["美食", "Food"];
const mystery: Texts = ["悬疑", "Mystery"];
/**
 * Has no channel under its own name. "rain-smell" has only this genre, and that is what brings it
 * into "nature", besides "picks" and "reads".
 */
const science: Texts = ["科普", "Science"];
const craft: Texts = ["手工", "Craft"];
/**
 * The channel that filters by this has a different Chinese title, 亲子, so the genre and the channel
 * agree in English only.
 */
const family: Texts = ["家庭", "Family"];
const music: Texts = ["音乐", "Music"];
const youth: Texts = ["青春", "Youth"];
/**
 * Fiction, as opposed to `science`, which is about facts. No channel asks for it:
 * "orbital-garden", with future and mystery, is held by "picks" and "series" alone.
 */
const future: Texts = ["科幻", "Sci-fi"];
const comedy: Texts = ["喜剧", "Comedy"];
const romance: Texts = ["爱情", "Romance"];
/**
 * The regions start here. They have the same type as the genres, so the compiler doesn't notice
 * when one is put into `genres` by mistake.
 */
const china: Texts = ["中国", "China"];
const japan: Texts = ["日本", "Japan"];
const france: Texts = ["法国", "France"];
const norway: Texts = ["挪威", "Norway"];
/**
 * The constant's name is shorter than what is shown: readers see "United Kingdom".
 */
const britain: Texts = ["英国", "United Kingdom"];

/** In the order in which people who have chosen nothing see them. */
export const catalogue: readonly CatalogueTitle[] = [
  {
    id: "lighthouse",
    kind: "series",
    scene: "lighthouse",
    title: ["灯塔以北", "North of the Light"],
    summary: [
      "退休的灯塔看守人每晚仍会点亮那盏灯。直到一天夜里, 海上亮起了回应的光, 而那个方向, 地图上什么也没有。",
      "Every night the retired keeper still lights the lamp. Until one night a light answers from the sea, where the map shows nothing at all.",
    ],
    genres: [mystery, family],
    tags: [["海边小镇", "Small town"]],
    year: 2026,
    region: ["冰岛", "Iceland"],
    star: ["哈尔马·文斯达尔", "Hallmar Vindsdal"],
    score: 9.1,
    minutes: 45,
    badge: ["今晚更新第 12 集", "Episode 12 tonight"],
    episodes: 12,
    continues: true,
    streams: true,
  },
  {
    id: "rooftop-cats",
    kind: "anime",
    scene: "cat",
    title: ["屋顶上的猫", "Rooftop Cats"],
    summary: [
      "老城区的屋顶归猫管。黑猫十一点准时巡夜, 顺便替楼下的人解决一点小麻烦。",
      "The roofs of the old town belong to the cats. At eleven sharp a black one makes its rounds, and mends a small trouble for the people below.",
    ],
    genres: [comfort],
    year: 2025,
    region: china,
    score: 9.2,
    minutes: 12,
    episodes: 26,
  },
  {
    id: "last-dune",
    kind: "movie",
    scene: "dunes",
    title: ["沙丘尽头", "The Last Dune"],
    summary: [
      "制图师的女儿带着一张空白地图走进沙漠, 要补上父亲没能画完的最后一段。",
      "A mapmaker's daughter walks into the desert with an empty sheet, to draw the one stretch that her father never finished.",
    ],
    genres: [adventure],
    year: 2024,
    region: ["摩洛哥", "Morocco"],
    star: ["亚米娜·塔兹鲁特", "Yamina Tazrout"],
    score: 8.4,
    minutes: 118,
  },
  {
    id: "noodle-alley",
    kind: "series",
    scene: "noodles",
    title: ["小巷面馆", "Noodle Alley"],
    summary: [
      "只有八个座位的面馆, 每晚来的都是不知道该去哪里的人。老板不爱说话, 但他记得每个人的口味。",
      "Eight seats, and every night they fill with people who don't know where else to go. The cook says little, but remembers how each of them likes it.",
    ],
    genres: [food, drama],
    year: 2026,
    region: china,
    star: ["骆三味", "Luo Sanwei"],
    score: 9,
    minutes: 38,
    episodes: 6,
    continues: true,
  },
  {
    id: "pour-over",
    kind: "short",
    scene: "coffee",
    title: ["三分钟手冲咖啡", "Pour-over in 3 minutes"],
    summary: [
      "水温、研磨、手势: 只讲最要紧的三件事, 冲完刚好三分钟。",
      "Heat, grind and a steady hand: the three things that matter, in just the time that the cup takes.",
    ],
    genres: [food],
    seconds: 192,
    source: ["慢食谱", "Slow Recipes"],
  },
  {
    id: "paper-crane",
    kind: "short",
    scene: "crane",
    title: ["折一只会飞的纸鹤", "Fold a crane that flies"],
    summary: [
      "一张方纸, 二十二道折痕。拉一下尾巴, 它就扇动翅膀。",
      "One square of paper, twenty-two folds. Pull its tail and it beats its wings.",
    ],
    genres: [craft],
    seconds: 245,
    source: ["纸上时光", "Paper Hours"],
  },
  {
    id: "long-wind",
    kind: "movie",
    scene: "train",
    title: ["长风列车", "Long Wind"],
    summary: [
      "末班车驶过高架桥, 车厢里的七个人都坐过了站。",
      "The last train crosses the viaduct, and all seven people in the carriage have missed their stop.",
    ],
    genres: [drama],
    year: 2025,
    region: japan,
    star: ["夜船汐里", "Shiori Yofune"],
    score: 8.7,
    minutes: 104,
  },
  {
    id: "deep-letters",
    kind: "series",
    scene: "whale",
    title: ["深海来信", "Deep Letters"],
    summary: [
      "一头蓝鲸游过半个地球。科学家们跟着它的歌声, 写下了八封信。",
      "A blue whale swims half way around the earth. The scientists who follow its song write eight letters home.",
    ],
    genres: [nature, science],
    year: 2024,
    region: norway,
    score: 9.3,
    minutes: 50,
    episodes: 8,
    streams: true,
  },
  {
    id: "bamboo-sea",
    kind: "movie",
    scene: "bamboo",
    title: ["竹海听风", "Bamboo Sea"],
    summary: [
      "一把断剑, 一片竹林, 和一个不肯再打的人。",
      "A broken sword, a forest of bamboo, and a man who won't fight any more.",
    ],
    genres: [["武侠", "Wuxia"]],
    year: 2023,
    region: china,
    star: ["燕归笛", "Yan Guidi"],
    score: 8.6,
    minutes: 126,
  },
  {
    id: "rain-smell",
    kind: "article",
    scene: "leaf",
    title: ["为什么雨后的空气这么好闻", "Why does the air smell so good after rain?"],
    summary: [
      "雨滴落地时, 泥土会放出一种气味。人的鼻子对它格外灵敏。",
      "When drops hit dry soil it lets go of a scent, and our noses are keener for it than for almost any other.",
    ],
    genres: [science],
    source: ["草木日记", "Field Notes"],
    article: ["https://zh.wikipedia.org/wiki/潮土油", "https://en.wikipedia.org/wiki/Petrichor"],
  },
  {
    id: "snow-fox",
    kind: "anime",
    scene: "fox",
    title: ["雪地里的信使", "The Snow Messenger"],
    summary: [
      "每年第一场雪, 小狐狸都要把春天的口信送到山的另一边。今年的雪特别大。",
      "With the first snow a little fox carries the spring's message over the mountain. This year the snow is deep.",
    ],
    genres: [adventure, family],
    year: 2026,
    region: france,
    score: 9.4,
    minutes: 88,
  },
  {
    id: "orbital-garden",
    kind: "series",
    scene: "orbit",
    title: ["轨道花园", "Orbital Garden"],
    summary: [
      "离地球四百天路程的温室里, 一颗不在清单上的种子发了芽。",
      "Four hundred days from earth, in a greenhouse under a ringed planet, a seed sprouts that is on nobody's list.",
    ],
    genres: [future, mystery],
    year: 2025,
    region: ["韩国", "Korea"],
    star: ["卜瑞兰", "Bok Seoran"],
    score: 8.8,
    minutes: 52,
    episodes: 10,
  },
  {
    id: "round-the-island",
    kind: "movie",
    scene: "ride",
    title: ["环岛一圈", "Once Around the Island"],
    summary: [
      "退役车手答应陪女儿骑完一圈。九百公里, 足够把没说的话说完。",
      "A retired racer has promised his daughter one lap of the island. Nine hundred kilometres are enough for all they never said.",
    ],
    genres: [family, drama],
    year: 2024,
    region: ["中国台湾", "Taiwan"],
    star: ["鹿远行", "Lu Yuanxing"],
    score: 8.3,
    minutes: 109,
  },
  {
    id: "vinyl-hour",
    kind: "video",
    scene: "vinyl",
    title: ["黑胶一小时", "An Hour of Vinyl"],
    summary: [
      "把唱针放下, 什么也不用做。适合下雨的周末。",
      "Put the needle down and do nothing at all. Made for wet weekends.",
    ],
    genres: [music],
    seconds: 3600,
    source: ["唱片铺", "The Record Room"],
  },
  {
    id: "fresh-loaf",
    kind: "short",
    scene: "bread",
    title: ["不用揉的乡村面包", "A loaf that needs no kneading"],
    summary: [
      "面粉、水、盐、时间。前一晚搅一搅, 早上就能烤。",
      "Flour, water, salt and time. Stir it tonight, bake it for breakfast.",
    ],
    genres: [food],
    seconds: 278,
    source: ["慢食谱", "Slow Recipes"],
  },
  {
    id: "fog-harbour",
    kind: "series",
    scene: "harbor",
    title: ["雾港", "Fog Harbour"],
    summary: [
      "大雾封港的第三天, 一艘没有登记的拖船靠了岸。",
      "On the third day of fog a tug comes in that no register knows.",
    ],
    genres: [["犯罪", "Crime"], mystery],
    year: 2025,
    region: britain,
    star: ["莫德·索恩威克", "Maud Thornwick"],
    score: 8.9,
    minutes: 48,
    episodes: 8,
  },
  {
    id: "aurora-station",
    kind: "series",
    scene: "aurora",
    title: ["极光小站", "Aurora Station"],
    summary: [
      "世界最北的候车室里有炉火、热汤, 和一班总是晚点的火车。",
      "The northernmost waiting room has a stove, hot soup, and a train that is always late.",
    ],
    genres: [["生活", "Slow TV"], comfort],
    year: 2025,
    region: norway,
    score: 8.8,
    minutes: 30,
    episodes: 12,
  },
  {
    id: "night-radio",
    kind: "series",
    scene: "radio",
    title: ["夏夜电台", "Night Radio"],
    summary: [
      "山顶的小电台只剩两个听众。他们不知道, 另一个就住在隔壁。",
      "The little station on the hill has two listeners left. Neither knows that the other one lives next door.",
    ],
    genres: [youth, music],
    year: 2023,
    region: china,
    star: ["苏晚音", "Su Wanyin"],
    score: 8.5,
    minutes: 42,
    episodes: 16,
  },
  {
    id: "cloud-dragon",
    kind: "anime",
    scene: "dragon",
    title: ["云上有龙", "There Is a Dragon in the Clouds"],
    summary: [
      "修风筝的少年救下一条迷路的龙。龙说, 它怕高。",
      "A boy who mends kites saves a dragon that has lost its way. It is afraid of heights.",
    ],
    genres: [fantasy, adventure],
    year: 2026,
    region: china,
    score: 8.9,
    minutes: 24,
    episodes: 104,
    continues: true,
  },
  {
    id: "goose-mayor",
    kind: "movie",
    scene: "goose",
    title: ["鹅镇长", "A Goose for Mayor"],
    summary: [
      "镇长选举只有一位候选人: 一只鹅。它当选了, 而且干得不错。",
      "Only one candidate stands for mayor, and it is a goose. It wins, and turns out to be rather good at it.",
    ],
    genres: [comedy, family],
    year: 2025,
    region: britain,
    star: ["普鲁登丝·甘德", "Prudence Gander"],
    score: 8.6,
    minutes: 94,
  },
  {
    id: "meteor-night",
    kind: "article",
    scene: "meteors",
    title: ["今晚怎么看流星雨", "How to watch a meteor shower tonight"],
    summary: [
      "不用望远镜, 只要一块黑一点的地方和二十分钟耐心。",
      "No telescope needed: a dark place, and twenty minutes of patience.",
    ],
    genres: [science],
    source: ["抬头看", "Look Up"],
    article: ["https://zh.wikipedia.org/wiki/流星雨", "https://en.wikipedia.org/wiki/Meteor_shower"],
  },
  {
    id: "red-umbrella",
    kind: "movie",
    scene: "umbrella",
    title: ["红伞", "The Red Umbrella"],
    summary: [
      "每个雨夜, 都有人把同一把红伞忘在她的店门口。",
      "Every rainy night somebody leaves the same red umbrella at the door of her shop.",
    ],
    genres: [mystery, drama],
    year: 2025,
    region: ["中国香港", "Hong Kong"],
    star: ["戚雨霏", "Chik Yufei"],
    score: 8.8,
    minutes: 112,
    streams: true,
  },
  {
    id: "under-the-wheel",
    kind: "series",
    scene: "wheel",
    title: ["摩天轮转一圈", "One Turn of the Wheel"],
    summary: [
      "摩天轮转一圈要十八分钟。十八分钟, 一集, 一次告白。",
      "One turn takes eighteen minutes: one episode, one confession.",
    ],
    genres: [romance, youth],
    year: 2024,
    region: japan,
    star: ["月见里灯", "Akari Tsukimisato"],
    score: 8.1,
    minutes: 18,
    episodes: 20,
  },
  {
    id: "cow-on-the-bus",
    kind: "movie",
    scene: "bus",
    title: ["公交车上的牛", "The Cow on the Bus"],
    summary: [
      "去集市的末班车上多了一位乘客。它不肯下车, 也没有人敢开口。",
      "The last bus to market has one passenger too many. She won't get off, and nobody dares to say a word.",
    ],
    genres: [comedy, family],
    year: 1994,
    region: ["爱尔兰", "Ireland"],
    star: ["芬坦·拜尔", "Fintan Byre"],
    score: 8.4,
    minutes: 91,
  },
  {
    id: "penguin-march",
    kind: "movie",
    scene: "penguins",
    title: ["一起走", "Side by Side"],
    summary: [
      "一万只企鹅, 一条路, 一颗不能落地的蛋。",
      "Ten thousand penguins, one road, and an egg that must not touch the ice.",
    ],
    genres: [nature, family],
    year: 2025,
    region: france,
    score: 9.1,
    minutes: 92,
  },
  {
    id: "paper-boats",
    kind: "movie",
    scene: "boats",
    title: ["纸船与灯", "Paper Boats"],
    summary: [
      "河灯节的晚上, 顺流而下的纸船里有一封写给陌生人的信。",
      "On the night of the lanterns one of the paper boats carries a letter to nobody in particular.",
    ],
    genres: [drama, family],
    year: 2023,
    region: ["越南", "Vietnam"],
    star: ["裴莲灯", "Bui Lien Dang"],
    score: 8.5,
    minutes: 97,
  },
  {
    id: "one-line",
    kind: "short",
    scene: "sketch",
    title: ["一笔画一头大象", "An elephant in one line"],
    summary: ["笔尖不离纸, 跟着画一遍就会。", "The pencil never leaves the paper. Draw along once and you have it."],
    genres: [craft],
    seconds: 96,
    source: ["纸上时光", "Paper Hours"],
  },
  {
    id: "koi-pond",
    kind: "video",
    scene: "koi",
    title: ["锦鲤池, 无人说话", "Koi, and nobody talks"],
    summary: [
      "一个下午, 一个机位。工作的时候放在旁边刚刚好。",
      "One afternoon, one camera. Just right beside your work.",
    ],
    genres: [comfort],
    seconds: 2700,
    source: ["慢镜头", "Still Camera"],
  },
  {
    id: "upstairs-tuba",
    kind: "series",
    scene: "tuba",
    title: ["楼上有只大号", "The Tuba Upstairs"],
    summary: [
      "新邻居每晚七点练大号。整栋楼先是投诉, 后来组了一支乐队。",
      "Every evening at seven the new neighbour practises the tuba. First the whole house complains, then it forms a band.",
    ],
    genres: [comedy, music],
    year: 2026,
    region: china,
    star: ["佟小满", "Tong Xiaoman"],
    score: 8.7,
    minutes: 24,
    episodes: 8,
  },
  {
    id: "four-terraces",
    kind: "series",
    scene: "terraces",
    title: ["梯田四季", "Four Seasons of Rice"],
    summary: [
      "一千三百年的梯田, 一家四代人, 一整年。",
      "Terraces thirteen centuries old, four generations of one family, one whole year.",
    ],
    genres: [nature, food],
    year: 2024,
    region: china,
    score: 9,
    minutes: 45,
    episodes: 4,
  },
  {
    id: "volcano-wakes",
    kind: "movie",
    scene: "volcano",
    title: ["火山醒来之前", "Before It Wakes"],
    summary: [
      "警报响起前的七十二小时, 岛上的人在忙什么。",
      "What an island was busy with in the seventy-two hours before the alarm.",
    ],
    genres: [nature, science],
    year: 2026,
    region: ["冰岛", "Iceland"],
    score: 8.6,
    minutes: 84,
  },
  {
    id: "thursday-call",
    kind: "movie",
    scene: "phone",
    title: ["星期四的电话", "Thursday's Call"],
    summary: [
      "每个星期四, 两座山谷里的电话亭同时响起。起初, 那只是一个打错的号码。",
      "Every Thursday two phone boxes in two valleys ring at once. It began with a wrong number.",
    ],
    genres: [romance],
    year: 1999,
    region: ["加拿大", "Canada"],
    star: ["奥迪尔·弗恩伍德", "Odile Fernwood"],
    score: 8.7,
    minutes: 102,
  },
  {
    id: "mars-gardener",
    kind: "anime",
    scene: "robot",
    title: ["火星园丁", "The Gardener on Mars"],
    summary: [
      "任务结束了, 没有人来接它。小机器人决定先把花浇完。",
      "The mission is over and nobody has come to fetch it. First, the little robot decides, the flower needs water.",
    ],
    genres: [future, comfort],
    year: 2025,
    region: japan,
    score: 9,
    minutes: 11,
    episodes: 13,
  },
  {
    id: "balloon-post",
    kind: "movie",
    scene: "balloon",
    title: ["热气球邮差", "Mail by Balloon"],
    summary: [
      "没有路通到那个村子, 所以邮局买了一只热气球。",
      "No road leads to the village, so the post office has bought a balloon.",
    ],
    genres: [comfort, adventure],
    year: 2024,
    region: ["土耳其", "Türkiye"],
    star: ["杰姆蕾·乌恰尔", "Cemre Uchar"],
    score: 8.2,
    minutes: 95,
  },
  {
    id: "library-door",
    kind: "novel",
    scene: "library",
    title: ["书架后面的门", "The Door Behind the Shelves"],
    summary: [
      "闭馆以后, 图书管理员才开始真正的工作。",
      "Only after closing time does the librarian's real work begin.",
    ],
    genres: [fantasy],
    year: 2025,
    source: ["山月读书", "Moonhill Books"],
    article: ["https://zh.wikipedia.org/wiki/图书馆", "https://en.wikipedia.org/wiki/Library"],
  },
  {
    id: "glowing-woods",
    kind: "comic",
    scene: "mushrooms",
    title: ["发光的森林", "The Glowing Woods"],
    summary: [
      "尖帽小人们有一条规矩: 蘑菇亮着的时候, 不许撒谎。",
      "The small folk have one rule: nobody lies while the mushrooms glow.",
    ],
    genres: [fantasy],
    year: 2026,
    source: ["星野漫画", "Starfield Comics"],
    article: ["https://zh.wikipedia.org/wiki/生物发光", "https://en.wikipedia.org/wiki/Bioluminescence"],
  },
  {
    id: "side-b",
    kind: "movie",
    scene: "cassette",
    title: ["磁带 B 面", "Side B"],
    summary: [
      "信箱里有一盘没写名字的磁带。她借遍了全校的随身听, 才听完第二面。",
      "A tape without a name lies in her letterbox. She borrows every player in school to hear its second side.",
    ],
    genres: [youth, music],
    year: 1996,
    region: japan,
    star: ["音见小夜", "Sayo Otomi"],
    score: 8.8,
    minutes: 108,
  },
  {
    id: "bee-dance",
    kind: "article",
    scene: "bees",
    title: ["蜜蜂怎么告诉同伴花在哪里", "How a bee tells the others where the flowers are"],
    summary: ["它们跳舞。角度是方向, 长短是距离。", "It dances: the angle is the way, the length is how far."],
    genres: [nature],
    source: ["草木日记", "Field Notes"],
    article: ["https://zh.wikipedia.org/wiki/蜜蜂", "https://en.wikipedia.org/wiki/Waggle_dance"],
  },
  {
    id: "city-of-gears",
    kind: "anime",
    scene: "gears",
    title: ["齿轮之城", "City of Gears"],
    summary: [
      "城里的大钟慢了一秒。只有学徒听见了。",
      "The great clock has lost a second. Only the apprentice has heard it.",
    ],
    genres: [fantasy, mystery],
    year: 2024,
    region: ["德国", "Germany"],
    score: 8.7,
    minutes: 24,
    episodes: 24,
  },
  {
    id: "star-camp",
    kind: "movie",
    scene: "camp",
    title: ["星空营地", "Camp Under the Stars"],
    summary: [
      "三个老同学约好每十年露营一次。这是第四次。",
      "Three old friends go camping every ten years. This is the fourth time.",
    ],
    genres: [comfort, drama],
    year: 2025,
    region: ["新西兰", "New Zealand"],
    star: ["威雷穆·斯塔林", "Wiremu Starling"],
    score: 8.4,
    minutes: 101,
  },
  {
    id: "humming-house",
    kind: "movie",
    scene: "manor",
    title: ["会哼歌的老屋", "The House That Hums"],
    summary: [
      "老屋空了四十年, 每到凌晨三点却有人在里面哼歌。新搬来的女孩会唱下一句。",
      "The house has stood empty for forty years, yet at three each night somebody hums in there. The new girl next door knows the next line.",
    ],
    genres: [["恐怖", "Horror"], mystery],
    year: 1997,
    region: ["捷克", "Czechia"],
    star: ["兹登卡·谢普塔", "Zdenka Septa"],
    score: 8.2,
    minutes: 97,
  },
  {
    id: "moon-post",
    kind: "anime",
    scene: "post",
    title: ["月兔邮局", "The Moon Rabbit's Post Office"],
    summary: ["写给月亮的信, 每一封都有回音。", "Every letter to the moon gets an answer."],
    genres: [family, comfort],
    year: 2023,
    region: china,
    score: 9.1,
    minutes: 8,
    episodes: 52,
  },
  {
    id: "summit-tent",
    kind: "movie",
    scene: "peaks",
    title: ["最后一个营地", "The Last Camp"],
    summary: [
      "离山顶还有八百米, 他们决定下山。这是一部关于回头的电影。",
      "Eight hundred metres below the top they decide to go down. A film about turning back.",
    ],
    genres: [adventure, ["纪实", "Documentary"]],
    year: 2024,
    region: ["尼泊尔", "Nepal"],
    score: 8.9,
    minutes: 99,
  },
  {
    id: "kite-day",
    kind: "short",
    scene: "kites",
    title: ["用报纸做一只风筝", "A kite from a newspaper"],
    summary: ["两根竹条, 一张报纸, 一阵风。", "Two sticks, one newspaper, some wind."],
    genres: [craft, family],
    seconds: 331,
    source: ["纸上时光", "Paper Hours"],
  },
  {
    id: "knight-move",
    kind: "movie",
    scene: "chess",
    title: ["马走日", "The Knight's Move"],
    summary: [
      "公园里下棋的无名老人, 三十年没输过一盘。",
      "The old man in the park hasn't lost a game in thirty years, and nobody knows his name.",
    ],
    genres: [drama],
    year: 2023,
    region: ["亚美尼亚", "Armenia"],
    star: ["季格兰·维齐里安", "Tigran Vezirian"],
    score: 8.5,
    minutes: 106,
  },
  {
    id: "mill-spring",
    kind: "video",
    scene: "mill",
    title: ["风车下的春天", "Spring Below the Mill"],
    summary: ["七百万朵郁金香, 一座慢慢转的风车。", "Seven million tulips and one slow mill."],
    genres: [nature],
    seconds: 1260,
    source: ["慢镜头", "Still Camera"],
  },
  {
    id: "sky-city",
    kind: "series",
    scene: "skyline",
    title: ["停电那一夜", "The Night the Lights Went Out"],
    summary: [
      "全城停电十一个小时, 人们第一次看见了银河。",
      "The city is dark for eleven hours, and people see the Milky Way for the first time.",
    ],
    genres: [drama, future],
    year: 2026,
    region: ["巴西", "Brazil"],
    star: ["卢西娅·坎德罗", "Luzia Candeeiro"],
    score: 8.6,
    minutes: 55,
    episodes: 6,
  },
  {
    id: "late-stage",
    kind: "series",
    scene: "stage",
    title: ["午夜开放麦", "Midnight Open Mic"],
    summary: ["孩子们睡了, 大人们说点真话。", "The children are asleep. Time for the grown-ups to tell the truth."],
    genres: [comedy],
    year: 2026,
    region: china,
    score: 8.2,
    minutes: 28,
    episodes: 10,
    adult: true,
  },
  {
    id: "late-bar",
    kind: "video",
    scene: "bar",
    title: ["打烊前的最后一杯", "The Last Glass Before Closing"],
    summary: [
      "调酒师讲每一杯酒的来历。未成年人请勿饮酒。",
      "A bartender tells where each drink comes from. For those who are old enough to have one.",
    ],
    genres: [food],
    seconds: 960,
    source: ["深夜吧台", "After Midnight"],
    adult: true,
  },
];

/**
 * A named question about titles. A channel stores no list of its own, so a title added to the
 * catalogue turns up in each channel whose `holds` says yes, without being registered anywhere.
 * For the same reason a channel can end up empty without an error when the last title that fits it
 * is removed.
 */
export interface CatalogueChannel {
  /**
   * Unique across `channels` and `adultChannels` together, which matters as soon as the two lists
   * are joined. It need not equal the kind that it filters by: "movies" holds the kind "movie".
   */
  readonly id: string;
  /**
   * Just a name that is passed on. Any string compiles, so a misspelt one isn't noticed here.
   */
  readonly icon: string;
  readonly title: Texts;
  /**
   * Gets nothing but the title, so the answer can't depend on who is asking or on the time. It
   * must settle the question of `adult` itself: hasKind and hasGenre do so for their callers,
   * while a filter written by hand, like that of "picks", has to include the test.
   */
  readonly holds: (title: CatalogueTitle) => boolean;
}

/**
 * Builds a filter that accepts a title of any of the given kinds. The argument type comes from the
 * field, so a misspelt kind fails to compile. For hasKind("short", "video"), "pour-over" has no
 * `adult`, so !adult is true, and its kind "short" is in the list: it is held. "late-bar" is a
 * video too, but its `adult` is true, so the answer is false before the kinds are looked at.
 */
const hasKind =
  (...kinds: readonly CatalogueTitle["kind"][]) =>
  ({ kind, adult }: CatalogueTitle) =>
    !adult && kinds.includes(kind);
/**
 * One genre in common is enough, and further ones change nothing. For hasGenre(nature, science),
 * "volcano-wakes" matches at its first genre and the search stops there. "summit-tent" has
 * adventure and a Documentary pair of its own; neither is one of the two arrays asked for, so it
 * is refused. Called without genres, the filter would refuse every title.
 */
const hasGenre =
  (...genres: readonly Texts[]) =>
  (title: CatalogueTitle) =>
    !title.adult && title.genres.some((genre) => genres.includes(genre));

/**
 * Channels overlap on purpose of their filters: "kite-day" is a short with craft and family, so
 * "picks", "clips", "family" and "craft" all hold it. Whoever puts several channels together
 * therefore has to expect the same title more than once. "picks" takes everything that isn't
 * adult, so a title whose kind and genres match nothing else can still be found there.
 */
export const channels: readonly CatalogueChannel[] = [
  { id: "picks", icon: "compass", title: ["推荐", "For you"], holds: ({ adult }) => !adult },
  { id: "movies", icon: "film", title: ["电影", "Movies"], holds: hasKind("movie") },
  { id: "series", icon: "tv", title: ["剧集", "Series"], holds: hasKind("series") },
  { id: "anime", icon: "cat", title: ["动画", "Anime"], holds: hasKind("anime") },
  { id: "clips", icon: "zap", title: ["短片", "Clips"], holds: hasKind("short", "video") },
  { id: "nature", icon: "mountain", title: ["自然", "Nature"], holds: hasGenre(nature, science) },
  { id: "reads", icon: "book-open", title: ["读物", "Reads"], holds: hasKind("article", "novel", "comic") },
  { id: "food", icon: "utensils", title: ["美食", "Food"], holds: hasGenre(food) },
  { id: "family", icon: "baby", title: ["亲子", "Family"], holds: hasGenre(family) },
  { id: "craft", icon: "palette", title: ["手工", "Craft"], holds: hasGenre(craft) },
];

/**
 * Kept apart from `channels`, so code that reads only that list never meets these titles. The
 * filter is the exact opposite of the one for "picks": each title is in one of the two and none is
 * in both. The comparison with true is needed because `adult` may be undefined and `holds` has to
 * return a boolean. At present it lets "late-stage" and "late-bar" through, a series and a video,
 * since kind plays no part here.
 */
export const adultChannels: readonly CatalogueChannel[] = [
  { id: "late", icon: "moon", title: ["深夜档", "Late night"], holds: ({ adult }) => adult === true },
];
