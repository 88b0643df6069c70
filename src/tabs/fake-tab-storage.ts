import { linkedMessengers } from "../platform/message-link.ts";
import { FakeClock } from "../toolkit/fake-clock.ts";
import { TabThumbnails } from "./tab-thumbnails.ts";

/** A database that only writes down what it is told: it answers at once, as a test's clock needs it. */
export class NotedDatabase {
  readonly settings = new Map<string, string>();
  /** "visit URL TITLE" and "title URL TITLE". */
  readonly history: string[] = [];

  async getSetting(key: string) {
    return this.settings.get(key) ?? null;
  }
  async setSetting(key: string, value: string) {
    this.settings.set(key, value);
  }
  async holdSetting() {}
  async recordVisit(url: string, title: string) {
    this.history.push(`visit ${url} ${title}`);
  }
  async updateHistoryTitle(url: string, title: string) {
    this.history.push(`title ${url} ${title}`);
  }
}

/** Tabs without pictures: they need no files. */
export const noPictures = new TabThumbnails(
  { files: null!, directories: null!, pictureAddress: () => "" },
  linkedMessengers()[0],
  new FakeClock(),
);
noPictures.holdSessionThumbs = async () => {};
noPictures.saveSessionThumbs = async () => {};
noPictures.loadSessionThumbs = async () => [];
