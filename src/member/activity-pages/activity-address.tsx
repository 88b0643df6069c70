import { type ActivitySection, activityRouteOf, normaliseActivitySection } from "../../addresses/activity-section.ts";
import { ValueNotifier } from "../../toolkit/change-notifier.ts";
import type { RouteStack } from "../../toolkit/route-stack.ts";

/**
 * Which section the tab shows, by the page's address, and what the way back does: a sheet that lies over the section is
 * a step of its own.
 */
export class ActivityAddress {
  readonly section = new ValueNotifier(currentSection());
  readonly #stack: RouteStack;
  /** Whether the history has a step for the sheet. */
  #hasStep = false;

  constructor(stack: RouteStack) {
    this.#stack = stack;
    stack.subscribe(() => {
      if (stack.canPop === this.#hasStep) return;
      this.#hasStep = stack.canPop;
      if (this.#hasStep) history.pushState({ isSheet: true }, "");
      else history.back();
    });
    addEventListener("popstate", () => {
      if (this.#hasStep && !history.state?.isSheet) {
        this.#hasStep = false;
        stack.handleBack();
      }
      this.section.value = currentSection();
    });
  }

  open(section: ActivitySection): void {
    const address = `#/${section}`;
    if (this.#hasStep) {
      this.#hasStep = false;
      history.replaceState(null, "", address);
      this.#stack.popUntil((route) => route.isFirst);
    } else {
      history.pushState(null, "", address);
    }
    this.section.value = section;
  }
}

function currentSection(): ActivitySection {
  return normaliseActivitySection(activityRouteOf(location.href)) ?? "hub";
}
