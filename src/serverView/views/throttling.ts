import type { WebContents } from "electron";
import type { Undo } from "../../lang/undo.shared.ts";
import { createLogger } from "../../logging/logger.shared.ts";

const logger = createLogger("serverView/throttling");

interface HeldPage {
  readonly holds: Set<symbol>;
  /** The value to restore: the one from before the first hold, or the latest one the policy has set since. */
  valueAfterHolds: boolean;
}

const heldPages = new WeakMap<WebContents, HeldPage>();

/** Disables background throttling until this hold and all others are released. */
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
    // `setBackgroundThrottling` wakes a hidden page even if the value is unchanged.
    if (contents.getBackgroundThrottling() !== allowed) contents.setBackgroundThrottling(allowed);
  } catch (error) {
    logger.warn("Failed to apply background throttling", error);
  }
}
