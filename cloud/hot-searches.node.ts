import type { Subject } from "./subject.node.ts";

/** What people look for at any time of any year, since nobody here counts what they search. */
const searches = [
  ["Weather this weekend", "周末天气"],
  ["Full moon tonight", "今晚满月"],
  ["Easy dinner ideas", "简单家常菜"],
  ["Night sky this month", "本月星空"],
  ["How to sleep better", "如何改善睡眠"],
  ["Houseplants for dark rooms", "适合室内的绿植"],
  ["Cheap train tickets", "特价火车票"],
  ["No-knead bread recipe", "免揉面包做法"],
  ["Exchange rates", "今日汇率"],
  ["Desk stretches", "办公室拉伸动作"],
  ["Books worth reading", "值得一读的书"],
  ["Public holidays", "法定节假日安排"],
  ["Museums near me", "附近的博物馆"],
  ["How to remove coffee stains", "咖啡渍怎么去除"],
  ["Running for beginners", "新手跑步计划"],
  ["Chess openings", "象棋开局"],
  ["Paper planes that fly far", "飞得远的纸飞机"],
  ["Songs for a road trip", "自驾游歌单"],
  ["How to whistle", "怎么吹口哨"],
  ["Northern lights forecast", "极光预报"],
  ["How to identify birds", "怎么辨认鸟类"],
  ["How to free up phone storage", "怎么清理手机空间"],
  ["Hiking trails for families", "亲子徒步路线"],
  ["Why is the sky blue", "天空为什么是蓝色的"],
] as const;

const HOUR_MS = 60 * 60_000;
const TTL_SECONDS = 600;

/** Ten searches that move on by the hour. */
export const hotSearches: Subject = ({ now }) => ({
  "GET /hot": ({ query }) => {
    const isChinese = query.get("locale")?.startsWith("zh") === true;
    const hour = Math.floor(now() / HOUR_MS);
    // Three come and three go each hour; the newest stand first.
    const items = Array.from({ length: 10 }, (_, place) => {
      const [english, chinese] = searches[(hour * 3 - place) % searches.length]!;
      return { title: isChinese ? chinese : english, ...(place < 3 && { tag: "new" }) };
    });
    return { ttl_seconds: TTL_SECONDS, items };
  },
});
