import { confirmAge, openTitle, readProfile, tellOfChoice, tellOfQuestion } from "./app.js";
import { examples, pageLanguage, text } from "./texts.js";

const PATIENCE_MS = 15_000;

/** The only server that the page may ask. */
const server = chrome.runtime.getManifest().host_permissions[0].replace(/\/\*$/, "");
const [box, field, file, answer, pictureButton, picture] = [
  "box",
  "question",
  "file",
  "answer",
  "drop-picture",
  "picture",
].map((id) => document.getElementById(id));

/** The colours of the picture to search with, as the server reads them; null without one. */
let colours = null;
/** Ends the search that is on its way: only the latest question may fill the list. */
let running = new AbortController();
/** What to do once there is a network again. */
let retry = null;

document.documentElement.lang = pageLanguage;
document.title = text("name");
if (chrome.extension.inIncognitoContext) answer.append(message("incognito"));
else start();

function start() {
  for (const [id, name] of [
    ["ask", "search"],
    ["empty", "empty"],
    ["pick-picture", "pickPicture"],
    ["drop-picture", "dropPicture"],
  ]) {
    document.getElementById(id).ariaLabel = text(name);
  }
  field.ariaLabel = text("hint");
  showPicture(null);
  box.hidden = false;

  box.addEventListener("submit", (event) => {
    event.preventDefault();
    ask(field.value);
  });
  document.getElementById("empty").addEventListener("click", () => {
    field.value = "";
    field.focus();
  });
  document.getElementById("pick-picture").addEventListener("click", () => file.click());
  file.addEventListener("change", async () => {
    const [chosen] = file.files;
    // The same picture may be chosen again.
    file.value = "";
    if (!chosen || !(await takePicture(URL.createObjectURL(chosen)))) return;
    // What was asked before has nothing to do with the picture, but what was typed since then has.
    ask(field.value.trim() === questionOfAddress() ? "" : field.value);
  });
  pictureButton.addEventListener("click", () => {
    showPicture(null);
    search();
  });
  addEventListener("popstate", searchAddress);
  addEventListener("online", () => retry?.());
  // The app hands over a picture that was chosen there.
  globalThis.hostAiSearchImage = async (address, question) => {
    if (!(await takePicture(address))) return;
    field.value = question;
    keepInHistory(question);
    search();
  };
  searchAddress();
}

/** Somebody has asked something on the page. */
function ask(question) {
  field.value = question;
  field.blur();
  if (question.trim() === "" && !colours) return;
  keepInHistory(question);
  tellOfQuestion();
  search();
}

/** Each question has its place in the tab's history. */
function keepInHistory(question) {
  if (question.trim() === questionOfAddress()) return;
  const address = new URLSearchParams(location.search);
  address.set("q", question.trim());
  history.pushState(null, "", `?${address}`);
}

function questionOfAddress() {
  return new URLSearchParams(location.search).get("q") ?? "";
}

function searchAddress() {
  field.value = questionOfAddress();
  showPicture(null);
  search();
}

async function search() {
  running.abort();
  running = new AbortController();
  retry = null;
  const { signal } = running;
  const question = field.value.trim();
  answer.ariaBusy = "true";
  if (question === "" && !colours) return show(message("welcome", choices(examples, ask)));
  const query = { q: question, lang: pageLanguage, ...(colours && { colours }) };
  try {
    const { items, hidden } = await find(query, signal);
    showFound(question, items);
    // When this fails, there is still what everybody may see.
    if (hidden > 0) addAdult(question, query, items.length, signal).catch(() => {});
  } catch {
    if (signal.aborted) return;
    retry = search;
    show(message("failed", choices([text("again")], search)));
  }
}

/** Adds the titles for adults, or for others the offer to confirm their age. */
async function addAdult(question, query, shown, signal) {
  const { birthday, isAdult } = await readProfile();
  if (signal.aborted) return;
  if (!isAdult) return answer.append(adultOffer(birthday));
  const { items } = await find({ ...query, adult: "1" }, signal);
  // They come last: what is there already stays under the finger.
  if (shown === 0) showFound(question, items);
  else answer.querySelector(".titles").append(...rowsOf(question, items).slice(shown));
}

async function find(query, signal) {
  const limit = AbortSignal.any([signal, AbortSignal.timeout(PATIENCE_MS)]);
  const response = await fetch(`${server}/media/search?${new URLSearchParams(query)}`, { signal: limit });
  if (!response.ok) throw new Error(`status ${response.status}`);
  const found = await response.json();
  signal.throwIfAborted();
  return found;
}

function showFound(question, items) {
  if (items.length === 0) return show(message("nothing", choices(examples, ask)));
  const list = element("ul", "titles", ...rowsOf(question, items));
  show(...(colours ? [element("p", "note", text("byColours"))] : []), list);
}

function rowsOf(question, items) {
  return items.map((item, i) => {
    const row = element("li", "", titleRow(item));
    row.addEventListener("click", () => {
      tellOfChoice(question, item, i + 1);
      openTitle(item);
    });
    return row;
  });
}

function titleRow({ kind, title, summary, image, year, region, genres = [], source, adult }) {
  const cover = element("img", "cover");
  cover.alt = "";
  if (image) cover.src = image.url;
  const facts = [text(kind), source ?? year, region, genres[0]].filter(Boolean).join(" · ");
  const about = element(
    "span",
    "about",
    element("span", "name", title, ...(adult ? [element("span", "adult", "18+")] : [])),
    element("span", "facts", facts),
    element("span", "summary", summary ?? ""),
  );
  const row = element("button", "title", cover, about);
  row.type = "button";
  return row;
}

/** One line below what everybody may see. Whoever taps it can confirm their age. */
function adultOffer(knownBirthday) {
  const line = element("button", "also-adult", text("alsoAdult"));
  line.type = "button";
  line.addEventListener("click", () => {
    const form = ageForm(knownBirthday);
    line.replaceWith(form);
    form.scrollIntoView({ block: "nearest" });
  });
  return line;
}

function ageForm(knownBirthday) {
  const birthday = element("input", "birthday");
  birthday.value = knownBirthday;
  birthday.inputMode = "numeric";
  birthday.placeholder = text("birthdayForm");
  birthday.ariaLabel = text("birthday");
  // Eight digits are typed sooner than a calendar is turned back by decades.
  birthday.addEventListener("input", ({ inputType }) => {
    if (inputType.startsWith("delete")) return;
    const [year, month, day] = [0, 4, 6].map((start, i) =>
      birthday.value.replace(/\D/g, "").slice(start, [4, 6, 8][i]),
    );
    birthday.value = [year, month, day].filter(Boolean).join("-");
  });
  const form = message(
    "adult",
    birthday,
    choices([text("confirm")], async () => {
      if (birthday.value.length < 10) return birthday.focus();
      // What was said of another date doesn't hold for this one.
      say("adultMore");
      const outcome = await confirmAge(birthday.value);
      if (outcome === "ok") search();
      else say(outcome === "underage" ? "underage" : "notConfirmed");
    }),
  );
  const say = (name) => {
    form.querySelector("p").textContent = text(name);
  };
  return form;
}

/** Whether the picture could be read. Of all that it shows, only these colours leave the device. */
async function takePicture(address) {
  running.abort();
  running = new AbortController();
  const { signal } = running;
  const image = new Image();
  image.src = address;
  try {
    await image.decode();
    const size = { resizeWidth: 8, resizeHeight: 8, resizeQuality: "high" };
    const canvas = new OffscreenCanvas(8, 8).getContext("2d");
    // What is transparent looks white here.
    canvas.fillStyle = "#fff";
    canvas.fillRect(0, 0, 8, 8);
    canvas.drawImage(await createImageBitmap(image, size), 0, 0);
    // Meanwhile something else was asked.
    if (signal.aborted) return false;
    const { data } = canvas.getImageData(0, 0, 8, 8);
    showPicture(
      address,
      [...data].filter((_, i) => i % 4 < 3),
    );
    return true;
  } catch {
    if (!signal.aborted) show(message("unreadable"));
    return false;
  }
}

function showPicture(address, bytes = null) {
  if (picture.src.startsWith("blob:")) URL.revokeObjectURL(picture.src);
  colours = bytes?.map((byte) => byte.toString(16).padStart(2, "0")).join("") ?? null;
  if (address) picture.src = address;
  else picture.removeAttribute("src");
  pictureButton.hidden = !address;
  document.getElementById("pick-picture").hidden = Boolean(address);
  field.placeholder = text(address ? "hintWithPicture" : "hint");
}

function show(...content) {
  answer.ariaBusy = "false";
  answer.replaceChildren(...content);
}

/** A heading, what there is to say, and what one can do. */
function message(name, ...more) {
  return element("section", "message", element("h1", "", text(name)), element("p", "", text(`${name}More`)), ...more);
}

function choices(names, choose) {
  const buttons = names.map((name) => {
    const button = element("button", "choice", name);
    button.type = "button";
    button.addEventListener("click", () => choose(name));
    return button;
  });
  return element("div", "choices", ...buttons);
}

/** Texts stay texts, whatever a server writes. */
function element(name, className, ...content) {
  const made = document.createElement(name);
  made.className = className;
  made.append(...content);
  return made;
}
