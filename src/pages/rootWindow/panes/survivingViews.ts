import { atom } from "jotai/vanilla";
import { createLogger } from "../../../logging/logger.shared.ts";
import { buildViewKey, type ViewIdentity } from "../../../servers/viewKey.shared.ts";
import { desktopStore } from "../../../store/store.shared.ts";
import { invokeMain } from "../../kit/invokeMain.ts";

/*
 * Views outlive a crash of this page. Their panes adopt them at start-up, since a view without a pane would
 * never be discarded.
 */

const logger = createLogger("ui/workspaceView");

const survivingViewKeysAtom = atom<readonly string[]>([]);

export async function findSurvivingViews(): Promise<void> {
  try {
    desktopStore.set(survivingViewKeysAtom, (await invokeMain("wcv/list-views")).map(buildViewKey));
  } catch (error) {
    logger.warn("[wcv] listing views failed", error);
  }
}

/** True if the view already existed when this page started. */
export function hasSurvived(view: ViewIdentity): boolean {
  return desktopStore.get(survivingViewKeysAtom).includes(buildViewKey(view));
}
