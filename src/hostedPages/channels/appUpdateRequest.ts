import type { WebContents } from "electron";
import { tryParseUrl } from "../../lang/urls.shared.ts";
import { isActiveTrustedWorkspaceOpener } from "../../serverView/routing/trustedOpener.ts";
import {
  isUpdateCheckAvailableAtom,
  updateOperationStatusAtom,
} from "../../state/live/updateStatus.shared.ts";
import { openExternal } from "../../state/settings/externalProtocols.ts";
import { UPDATES_CHECK_FOR_UPDATES_REQUESTED } from "../../store/actions.shared.ts";
import { desktopStore, dispatch } from "../../store/store.shared.ts";
import { getDocumentUrl } from "../../workspaceContents/documentLifetimes.ts";
import { consumeWorkspaceUserGesture } from "../../workspaceContents/userGestures.ts";

/** Where each store offers the update. Once the app is listed, its own page there can take their place. */
const MAC_APP_STORE_URL = "macappstore://showUpdatesPage";
const MICROSOFT_STORE_URL = "ms-windows-store://downloadsandupdates";

function isOnUpdateRequiredPage(page: WebContents): boolean {
  return tryParseUrl(getDocumentUrl(page))?.pathname.replace(/\/$/, "") === "/update-required";
}

/** Handles the button of the page that the service shows to a client that is too old. */
export async function requestAppUpdate(page: WebContents): Promise<boolean> {
  if (!isActiveTrustedWorkspaceOpener(page) || !isOnUpdateRequiredPage(page)) return false;
  if (!consumeWorkspaceUserGesture(page)) return false;
  if (process.mas || process.windowsStore) {
    await openExternal(process.mas ? MAC_APP_STORE_URL : MICROSOFT_STORE_URL);
    return true;
  }
  if (!desktopStore.get(isUpdateCheckAvailableAtom)) return false;
  if (desktopStore.get(updateOperationStatusAtom) === "unavailable") return false;
  dispatch({ type: UPDATES_CHECK_FOR_UPDATES_REQUESTED });
  return true;
}
