/*
 * Runs `TitleSearch` on the real catalogue and compares the ids it finds. A table of questions, in
 * English, both Chinese scripts and with typing mistakes, becomes one test for each question, and
 * each row has a single expected answer for all its wordings. Two more tests cover questions that
 * ask for nothing in particular and questions that mention children. The expected ids depend on
 * the catalogue, so a new title there can change them.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { catalogue } from "./feed-catalogue.ts";
import { TitleSearch } from "./title-search.ts";

/**
 * Without colours each likeness is 0, because the smallest of no distances is Infinity.
 */
const search = new TitleSearch(catalogue, {});
const find = (question: string) => search.find(question, null).map(({ id }) => id);

/** Ways to say the same, and what they find. */
const wishes: [questions: string[], found: string][] = [
  // What the app itself suggests.
  [["Comforting anime", "治愈的动画", "療癒的動畫"], "rooftop-cats moon-post mars-gardener"],
  [["A series for one evening", "一口气看完的短剧", "一口氣看完的短劇"], "noodle-alley four-terraces upstairs-tuba"],
  [
    ["Mind-bending mysteries", "烧脑悬疑片", "燒腦懸疑片"],
    "lighthouse fog-harbour orbital-garden red-umbrella city-of-gears humming-house",
  ],
  [
    [
      "Films for the whole family",
      "适合全家看的电影",
      "適合全家看的電影",
      "a film for my 6-year-old",
      "films for the famliy",
    ],
    "snow-fox penguin-march goose-mayor paper-boats cow-on-the-bus round-the-island",
  ],
  [
    ["Nature documentaries", "自然纪录片", "自然紀錄片"],
    "deep-letters penguin-march four-terraces volcano-wakes summit-tent",
  ],
  [
    ["Films of the nineties", "九十年代老电影", "九十年代老電影", "movies from the 90's", "1990年代的片子"],
    "side-b thursday-call cow-on-the-bus humming-house",
  ],

  [["something funny for the kids", "给小朋友看的搞笑电影", "funny 電影 for 孩子"], "goose-mayor cow-on-the-bus"],
  [
    ["a comedy", "I want to laugh", "好笑的", "I'm not happy", "我不高興"],
    "upstairs-tuba goose-mayor cow-on-the-bus late-stage",
  ],
  [["the funniest film of the nineties", "搞笑的老电影"], "cow-on-the-bus"],
  [["love story", "something romantic but not sad", "浪漫的"], "thursday-call under-the-wheel"],
  [["a happy film", "快樂的電影"], "goose-mayor cow-on-the-bus star-camp balloon-post"],
  [["a film for a chilled evening", "a film to chill out"], "star-camp balloon-post"],
  [["something scary", "恐怖片"], "humming-house"],
  [["a cartoon for my son that isn't scary", "给五岁孩子看的动画片"], "snow-fox moon-post"],
  [["films about cats", "关于猫的电影", "關於貓的電影"], "rooftop-cats"],
  [["films with Maud Thornwick", "莫德·索恩威克主演的"], "fog-harbour"],
  [["The Red Umbrella", "红伞", "紅傘"], "red-umbrella"],
  [["Midnight Open Mic", "something for grown-ups"], "late-stage"],
  [["films about submarines", "会说话的冰箱", "films of the seventies", "?"], ""],
];
// The ids are compared as one string, so their order counts too, and "" stands for no titles.
for (const [questions, found] of wishes) {
  for (const question of questions) {
    test(`"${question}" finds ${found || "nothing"}`, () => assert.equal(find(question).join(" "), found));
  }
}

test("who asks for anything gets the best, and nothing that is for adults", () => {
  for (const question of ["what should I watch tonight", "今晚看什么"]) {
    const found = search.find(question, null);
    // Titles for adults aren't filtered out here: they are moved behind the others and fall off at
    // the limit of 20.
    assert.deepEqual([found.length, found[0]!.id, found.some(({ adult }) => adult)], [20, "snow-fox", false]);
  }
});

test("no question with children or a family in it finds titles for adults, however it is written", () => {
  const children =
    "kid KIDS kid’s kiddies childrens chidren ｋｉｄｓ families famliy family-friendly grandchildren toddlers teenager " +
    "schoolkids 8yo 5-year-old 孩子 孩子们 小孩 兒童 寶寶 娃 少兒 小学生 全家 一家人 親子 女兒 五歲 12岁 未成年人";
  // Some of these name a title for adults. Its name alone gives it a share of 2, so ranking can't
  // keep it away, only the filter that runs before it.
  const questions = [
    "a comedy for X",
    "搞笑X",
    "适合X看的video",
    "X midnight open mic",
    "給X看的午夜开放麦",
    "X, adults only",
  ];
  const picture = Array.from({ length: 64 }, () => [120, 20, 50]);
  for (const child of children.split(" ")) {
    for (const question of questions.map((text) => text.replace("X", child))) {
      // With a picture `find` skips `choose` and takes the first 8 ranked titles, so this way
      // needs a check of its own.
      for (const found of [search.find(question, null), search.find(question, picture)]) {
        assert.ok(!found.some(({ adult }) => adult), question);
      }
    }
  }
});
