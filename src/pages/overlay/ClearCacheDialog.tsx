/*
 * Asks whether to keep or delete login data when clearing the cache. Both answers dispatch an
 * action with the target page's id, while cancelling goes through the frame's dismissal, which
 * carries no id. Focus starts on the choice that keeps login data.
 */
import { t } from "../../i18n/translate.shared.ts";
import { clearCacheTargetWebContentsIdAtom } from "../../rootWindow/overlay/openDialog.shared.ts";
import {
  CLEAR_CACHE_DIALOG_DELETE_LOGIN_DATA_CLICKED,
  CLEAR_CACHE_DIALOG_KEEP_LOGIN_DATA_CLICKED,
} from "../../store/actions.shared.ts";
import { dispatch } from "../../store/store.shared.ts";
import { Button } from "../kit/Button.tsx";
import { useAtomValue } from "../kit/useAtomValue.ts";
import { DialogClose, OverlayDialog } from "./OverlayDialog.tsx";

export function ClearCacheDialog() {
  const pageId = useAtomValue(clearCacheTargetWebContentsIdAtom);
  // Compares with null, so that an id of 0 would still count as a target.
  if (pageId === null) return null;
  // Binds the id seen by this render; the two buttons differ only in the action type.
  const choose = (type: string) => () => dispatch({ type, payload: pageId });
  return (
    <OverlayDialog
      dialog="clear-cache"
      title={t("dialog.clearCache.announcement")}
      description={t("dialog.clearCache.message")}
    >
      <div className="button-column">
        <Button autoFocus onClick={choose(CLEAR_CACHE_DIALOG_KEEP_LOGIN_DATA_CLICKED)}>
          {t("dialog.clearCache.keepLoginData")}
        </Button>
        <Button variant="danger" onClick={choose(CLEAR_CACHE_DIALOG_DELETE_LOGIN_DATA_CLICKED)}>
          {t("dialog.clearCache.deleteLoginData")}
        </Button>
        <DialogClose variant="ghost" size="sm" className="cancel">
          {t("dialog.clearCache.cancel")}
        </DialogClose>
      </div>
    </OverlayDialog>
  );
}
