/*
 * Draws the closing page after the host is lost and gives the person a way back. The reason for
 * the end and the document's last language pick the title, text and button label from the tables
 * below. The button first asks the address for an answer and reloads only when a good one comes. A
 * failed try merely raises a counter, and that brings out the line under the button.
 */
import { useState } from "react";
import type { UiLanguage } from "../base/language-tags.ts";
import type { ConnectionEnd } from "../platform/host-protocol.ts";
import { LastPage, lastLanguage } from "./last-page.tsx";

interface Texts {
  readonly title: string;
  readonly text: string;
  readonly button: string;
}

/** What takes the place of the whole app when its page has lost the host: nothing in it could work any more. */
export function ConnectionEnded({ end, address }: { end: ConnectionEnd; address: string }) {
  // A count rather than a flag, because it is also the key of the status paragraph: going from 1
  // to 2 mounts a new paragraph, although its text stays the same.
  const [failures, setFailures] = useState(0);
  const language = lastLanguage();

  async function startAgain() {
    // A reload without the host would leave the browser's own error page, with no way back.
    const answer = await fetch(address, { cache: "no-store" }).catch(() => null);
    // An answer with an error status, such as 500, counts as a failed try just like no answer at
    // all, which has become null above.
    if (answer?.ok) location.reload();
    else setFailures(failures + 1);
  }

  return (
    <LastPage {...texts[language][end]} onPressed={startAgain}>
      <p role="status" key={failures}>
        {failures > 0 && stillGone[language]}
      </p>
    </LastPage>
  );
}

const texts: Record<UiLanguage, Record<ConnectionEnd, Texts>> = {
  en: {
    replaced: {
      title: "Nimbrel is open in another window",
      text: "It runs in one window at a time. If you continue here, the other window stops.",
      button: "Use it here",
    },
    gone: {
      title: "Nimbrel has stopped",
      text: "Start it again and open the address that it shows. If it's still running, press Retry.",
      button: "Retry",
    },
  },
  "zh-Hans": {
    replaced: {
      title: "Nimbrel 已在另一个窗口打开",
      text: "同一时间只能在一个窗口中使用。你可以在这里继续，另一个窗口会随之停止。",
      button: "在这里使用",
    },
    gone: {
      title: "Nimbrel 已停止运行",
      text: "请重新启动，并打开它显示的地址。如果它仍在运行，可以在这里继续。",
      button: "重试",
    },
  },
  "zh-Hant": {
    replaced: {
      title: "Nimbrel 已在另一個視窗開啟",
      text: "同一時間只能在一個視窗中使用。你可以在這裡繼續，另一個視窗會隨之停止。",
      button: "在這裡使用",
    },
    gone: {
      title: "Nimbrel 已停止執行",
      text: "請重新啟動，並開啟它顯示的位址。如果它仍在執行，可以在這裡繼續。",
      button: "重試",
    },
  },
};

const stillGone: Record<UiLanguage, string> = {
  en: "Nimbrel still can't be reached.",
  "zh-Hans": "仍然无法连接到 Nimbrel。",
  "zh-Hant": "仍然無法連線到 Nimbrel。",
};
