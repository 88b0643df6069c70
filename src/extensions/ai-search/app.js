// What the page asks of the app that has brought it along. The app answers no other page.

const PATIENCE_MS = 15_000;
/** The app takes each question once in so many milliseconds. */
const PAUSE_MS = 3_100;
/** Which text somebody agrees to who confirms their age here. */
const TERMS_VERSION = "1";

/** Opens a title in the app. */
export function openTitle(item) {
  globalThis.hostFeed?.open({ id: item.id, mode: "detail", item });
}

/** The page was asked something: a member's task. What the app has asked it counts already. */
export function tellOfQuestion() {
  globalThis.hostMember?.event({ event: "ai_asked" });
}

/** Which title was chosen of those that were found; `position` begins with 1. */
export function tellOfChoice(question, { id, kind }, position) {
  const payload = { keyword: question, click_item_id: id, click_item_type_key: kind, click_position: position };
  globalThis.hostAnalytics?.report({ event: "keyword_click", payload });
}

/** The date of birth, "" when it isn't known, and whether somebody has confirmed that they are of age. */
export async function readProfile() {
  const { ok, data } = await askMember("profile");
  return ok === true
    ? { birthday: data.birthday ?? "", isAdult: data.adult.attested === true }
    : { birthday: "", isAdult: false };
}

/** Takes somebody's word for their date of birth. Answers "ok", "underage" or "failed". */
export async function confirmAge(birthday) {
  const { ok, error } = await askMember("attestAdult", { birthday, version: TERMS_VERSION });
  return ok === true ? "ok" : error === "underage" ? error : "failed";
}

async function askMember(method, request = {}) {
  const answer = await askOnce(method, request);
  if (answer.error !== "rate_limited") return answer;
  await new Promise((resolve) => setTimeout(resolve, PAUSE_MS));
  return askOnce(method, request);
}

function askOnce(method, request) {
  const requestId = crypto.randomUUID();
  return new Promise((resolve) => {
    const finish = (answer) => {
      removeEventListener("hostmemberreply", listen);
      clearTimeout(timer);
      resolve(answer);
    };
    const listen = ({ detail }) => {
      const answer = JSON.parse(detail);
      if (answer.requestId === requestId) finish(answer);
    };
    const timer = setTimeout(() => finish({ ok: false, error: "unavailable" }), PATIENCE_MS);
    addEventListener("hostmemberreply", listen);
    if (globalThis.hostMember) globalThis.hostMember[method]({ requestId, ...request });
    else finish({ ok: false, error: "unavailable" });
  });
}
