import type { PageMenu } from "../../../../src/platform/engine/view/view-messages.ts";
import type { AgentNews } from "../agent-news.ts";
import type { DomAgent } from "./dom-agent.injected.ts";
import type { SelectionAgent } from "./selection-agent.injected.ts";

declare const dom: DomAgent;
declare const selection: SelectionAgent;

/** Tells what is under a resting finger or a right click. */
export interface TouchAgent {
  /**
   * A finger rests where it last came down; false when the page wants to keep the touch for itself. The finger's
   * place in the view, and the size that one of the page's pixels has there, tell where the document lies.
   */
  hold(x: number, y: number, pixel: number): boolean;
  /** Offers the picture of the last menu as a file of the page, since nobody else has it. */
  keepPicture(): Promise<void>;
}

export function startTouchAgent(tellHost: (news: string) => void): TouchAgent {
  const tell = (news: AgentNews) => tellHost(JSON.stringify(news));
  const { after, originOf, isFromTouch, holdsText, isTextField, editableRoot } = dom;
  let touch = { target: null as Element | null, x: 0, y: 0 };
  let ignoresTap = false;
  /** The last key asks for a menu. */
  let wantsMenu = false;
  /** Under the last menu, with its whole address at that time. */
  let picture: { readonly image: HTMLImageElement; readonly url: string } | null = null;

  function menuOf(origin: Element): PageMenu {
    const path: Element[] = [];
    for (let element: Element | null = origin; element; ) {
      path.push(element);
      element = element.parentElement ?? (element.getRootNode() as ShadowRoot).host ?? null;
    }
    const link = path.find((element) => element instanceof HTMLAnchorElement || element instanceof HTMLAreaElement);
    const image = path[0] instanceof HTMLImageElement ? path[0] : null;
    picture = image && { image, url: image.currentSrc || image.src };
    const field = path.find(holdsText);
    const selected = field
      ? field.value.slice(field.selectionStart ?? 0, field.selectionEnd ?? 0)
      : (getSelection()?.toString() ?? "");
    return {
      kind: "menu",
      link: link?.href.slice(0, 100_000) ?? "",
      linkText: (link?.textContent ?? "").trim().slice(0, 1000),
      picture: picture?.url.slice(0, 100_000) ?? "",
      selection: selected.slice(0, 1000),
      editable: isTextField(field ?? null) || editableRoot(origin) !== null,
    };
  }

  async function keepPicture(): Promise<void> {
    if (!picture) return;
    const { image, url } = picture;
    const link = Object.assign(document.createElement("a"), { href: url, download: "" });
    try {
      // With a "#" it is another address, which Chromium doesn't have in its cache.
      if (url.startsWith("blob:")) await Object.assign(new Image(), { src: `${url}#` }).decode();
    } catch {
      // Many pages take the address back as soon as the picture is there: then what is seen of it is kept.
      const canvas = new OffscreenCanvas(image.naturalWidth, image.naturalHeight);
      canvas.getContext("2d")!.drawImage(image, 0, 0);
      link.href = URL.createObjectURL(await canvas.convertToBlob());
    }
    link.click();
  }

  function hold(x: number, y: number, pixel: number): boolean {
    const { target } = touch;
    if (!target?.isConnected) return true;
    const isFree = target.dispatchEvent(
      new PointerEvent("contextmenu", {
        bubbles: true,
        cancelable: true,
        composed: true,
        view: window,
        clientX: touch.x,
        clientY: touch.y,
        pointerType: "touch",
        isPrimary: true,
      }),
    );
    // The finger has rested too long for a tap.
    ignoresTap = true;
    if (!isFree) return false;
    selection.lieAt({ x: x - touch.x * pixel, y: y - touch.y * pixel, pixel });
    if (!target.closest("a[href], area[href], img")) return selection.selectAt(target, touch.x, touch.y);
    const root = editableRoot(target);
    const caret = root && getSelection()?.isCollapsed !== false ? selection.caretAt(target, touch.x, touch.y) : null;
    // The menu can paste, too.
    if (caret) {
      root!.focus();
      getSelection()!.collapse(caret.offsetNode, caret.offset);
    }
    tell({ type: "menu", menu: menuOf(target) });
    return true;
  }

  // First of all, so that nothing else takes a finger that has rested for a tap.
  for (const type of ["mousedown", "mouseup", "click"]) {
    addEventListener(
      type,
      (event) => {
        if (!ignoresTap || !isFromTouch(event)) return;
        event.stopImmediatePropagation();
        event.preventDefault();
      },
      true,
    );
  }

  /**
   * A listener for "unload" keeps a page out of the page cache: if it went there with two fingers on it, later pages of
   * the tab would get no touches.
   */
  const leaveForGood = () => {};
  addEventListener(
    "touchstart",
    (event) => {
      if (!event.isTrusted) return;
      if (event.touches.length > 1) addEventListener("unload", leaveForGood);
      const { clientX: x, clientY: y } = event.changedTouches[0]!;
      touch = { target: originOf(event), x, y };
      ignoresTap = false;
      tell({ type: "touched" });
    },
    { capture: true, passive: true },
  );
  addEventListener("mousedown", (event) => event.isTrusted && tell({ type: "touched" }), true);
  addEventListener(
    "keydown",
    ({ key, shiftKey }) => {
      wantsMenu = key === "ContextMenu" || (key === "F10" && shiftKey);
    },
    true,
  );
  addEventListener(
    "contextmenu",
    (event) => {
      if (!event.isTrusted) return;
      // After a touch Chromium also asks for a menu, without a button, when everything is selected by keys.
      const isWanted = event.button >= 0 || wantsMenu;
      wantsMenu = false;
      if (!isWanted) return;
      const origin = originOf(event);
      after(() => {
        if (!event.defaultPrevented) tell({ type: "menu", menu: menuOf(origin) });
      });
    },
    true,
  );

  return { hold, keepPicture };
}
