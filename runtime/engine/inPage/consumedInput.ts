import { settings } from "./worldSettings.ts";

/** Events that show that Chromium has run an editing command for a key, which also consumes it. */
const EDITING_EVENTS = ["beforeinput", "copy", "cut", "paste", "selectstart"];

/** Lets `Input` ask whether the page has consumed the last key or wheel event. */
export function trackConsumedInput(): void {
  let last: Event | undefined;
  let hasEdited = false;
  const options = { capture: true, passive: true };
  for (const type of ["keydown", "wheel"]) {
    const remember = (event: Event) => {
      last = event;
      hasEdited = false;
    };
    addEventListener(type, remember, options);
  }
  for (const type of EDITING_EVENTS) addEventListener(type, () => (hasEdited = true), options);
  Object.defineProperty(globalThis, settings.consumed, {
    value() {
      const isConsumed = last !== undefined && (last.defaultPrevented || hasEdited);
      last = undefined;
      return isConsumed;
    },
  });
}
