import { useId } from "react";
import { Button, Heading } from "react-aria-components";
import { t } from "../../i18n/translate.shared.ts";
import { clearCacheTargetWebContentsIdAtom } from "../../rootWindow/overlay/openDialog.shared.ts";
import {
  CLEAR_CACHE_DIALOG_DELETE_LOGIN_DATA_CLICKED,
  CLEAR_CACHE_DIALOG_KEEP_LOGIN_DATA_CLICKED,
} from "../../store/actions.shared.ts";
import { dispatch } from "../../store/store.shared.ts";
import { useAtomValue } from "../kit/useAtomValue.ts";
import { OverlayDialog } from "./OverlayDialog.tsx";

export function ClearCacheDialog() {
  const pageId = useAtomValue(clearCacheTargetWebContentsIdAtom);
  const description = useId();
  if (pageId === null) return null;
  const choose = (type: string) => () => dispatch({ type, payload: pageId });
  return (
    <OverlayDialog dialog="clear-cache" className="clear-cache" aria-describedby={description}>
      <Heading slot="title">{t("dialog.clearCache.announcement")}</Heading>
      <p id={description} className="quiet">
        {t("dialog.clearCache.message")}
      </p>
      <Button
        autoFocus
        className="button"
        data-primary
        onPress={choose(CLEAR_CACHE_DIALOG_KEEP_LOGIN_DATA_CLICKED)}
      >
        {t("dialog.clearCache.keepLoginData")}
      </Button>
      <Button className="button danger" onPress={choose(CLEAR_CACHE_DIALOG_DELETE_LOGIN_DATA_CLICKED)}>
        {t("dialog.clearCache.deleteLoginData")}
      </Button>
      <Button slot="close" className="cancel">
        {t("dialog.clearCache.cancel")}
      </Button>
    </OverlayDialog>
  );
}
