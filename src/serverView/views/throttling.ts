import type { WebContents } from "electron";
import type { Undo } from "../../lang/undo.shared.ts";
import { createLogger } from "../../logging/logger.shared.ts";

const logger = createLogger("serverView/throttling");

interface HeldPage {
  readonly holds: Set<symbol>;
  /** What the page had before, or what the policy has asked for since. */
  valueAfterHolds: boolean;
}

const heldPages = new WeakMap<WebContents, HeldPage>();

/** Keeps a page at full rate while it is hidden, until this and all other holds are released. */
export function holdBackgroundThrottlingOff(contents: WebContents): Undo {
  if (contents.isDestroyed()) return () => {};
  const held = heldPages.get(contents) ?? {
    holds: new Set<symbol>(),
    valueAfterHolds: contents.getBackgroundThrottling(),
  };
  const hold = Symbol();
  held.holds.add(hold);
  heldPages.set(contents, held);
  applyThrottling(contents, false);
  return () => {
    if (!held.holds.delete(hold) || held.holds.size > 0) return;
    heldPages.delete(contents);
    applyThrottling(contents, held.valueAfterHolds);
  };
}

export function setPolicyBackgroundThrottling(contents: WebContents, allowed: boolean): void {
  const held = heldPages.get(contents);
  if (held) held.valueAfterHolds = allowed;
  else applyThrottling(contents, allowed);
}

function applyThrottling(contents: WebContents, allowed: boolean): void {
  if (contents.isDestroyed()) return;
  try {
    // Setting it wakes a hidden page, even when nothing changes.
    if (contents.getBackgroundThrottling() !== allowed) contents.setBackgroundThrottling(allowed);
  } catch (error) {
    logger.warn("Failed to apply background throttling", error);
  }
}
