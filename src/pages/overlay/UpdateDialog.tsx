/*
 * Offers an update and then shows its download. The status atom chooses the view: clicks only
 * dispatch actions, and the dialog moves on when the status does. Hiding the download uses the
 * frame's dismissal, whereas cancelling it has an action of its own.
 */
import { useEffect, useRef } from "react";
import { t } from "../../i18n/translate.shared.ts";
import { appVersionAtom } from "../../state/live/appVersion.shared.ts";
import {
  newUpdateVersionAtom,
  updateDownloadProgressAtom,
  updateOperationStatusAtom,
} from "../../state/live/updateStatus.shared.ts";
import { isEachUpdatesSettingConfigurableAtom } from "../../state/settings/updateSettings.shared.ts";
import {
  UPDATE_DIALOG_CANCEL_DOWNLOAD_CLICKED,
  UPDATE_DIALOG_INSTALL_BUTTON_CLICKED,
  UPDATE_DIALOG_REMIND_UPDATE_LATER_CLICKED,
  UPDATE_DIALOG_SKIP_UPDATE_CLICKED,
} from "../../store/actions.shared.ts";
import { dispatch } from "../../store/store.shared.ts";
import { Button } from "../kit/Button.tsx";
import { ChevronDownIcon } from "../kit/icons.tsx";
import { useAtomValue } from "../kit/useAtomValue.ts";
import { DialogClose, OverlayDialog } from "./OverlayDialog.tsx";

export function UpdateDialog() {
  const status = useAtomValue(updateOperationStatusAtom);
  // Both views take a plain string, which is also the payload of the skip action.
  const version = useAtomValue(newUpdateVersionAtom) ?? "";
  // Each view has its own frame, so that the popup takes the focus again when the pressed button goes away.
  return status === "downloading" || status === "ready" ? (
    <UpdateDownload version={version} isReady={status === "ready"} />
  ) : (
    <UpdateOffer version={version} />
  );
}

function UpdateOffer({ version }: { readonly version: string }) {
  const currentVersion = useAtomValue(appVersionAtom);
  // Controls the skip button and its hint together.
  const maySkip = useAtomValue(isEachUpdatesSettingConfigurableAtom);
  // A ref changes at once, without waiting for a render, so a second click before the status
  // changes dispatches nothing. It is not reset while this view is mounted; switching to the
  // download view unmounts it, so a later offer starts afresh.
  const hasRequestedInstall = useRef(false);
  const install = () => {
    if (hasRequestedInstall.current) return;
    hasRequestedInstall.current = true;
    dispatch({ type: UPDATE_DIALOG_INSTALL_BUTTON_CLICKED });
  };

  return (
    <OverlayDialog dialog="update" title={t("dialog.update.announcement")}>
      <div className="versions">
        <p className="version">
          <span className="quiet">{t("dialog.update.currentVersion")}</span>
          <strong>{currentVersion}</strong>
        </p>
        <ChevronDownIcon />
        <p className="version new">
          <span className="quiet">{t("dialog.update.newVersion")}</span>
          <strong>{version}</strong>
        </p>
      </div>
      <div className="button-column">
        <Button onClick={install}>{t("dialog.update.install")}</Button>
        <div className="button-row">
          <Button
            variant="secondary"
            onClick={() => dispatch({ type: UPDATE_DIALOG_REMIND_UPDATE_LATER_CLICKED })}
          >
            {t("dialog.update.remindLater")}
          </Button>
          {maySkip && (
            <Button
              variant="secondary"
              onClick={() => dispatch({ type: UPDATE_DIALOG_SKIP_UPDATE_CLICKED, payload: version })}
            >
              {t("dialog.update.skip")}
            </Button>
          )}
        </div>
        {maySkip && <p className="note quiet">{t("dialog.update.skipHint")}</p>}
      </div>
    </OverlayDialog>
  );
}

/**
 * Gives a whole percentage from 0 to 100. Null, NaN and the infinities count as 0; 41.6 becomes
 * 42, -3 becomes 0 and 130 becomes 100.
 */
function toPercent(progress: number | null): number {
  return progress !== null && Number.isFinite(progress)
    ? Math.min(100, Math.max(0, Math.round(progress)))
    : 0;
}

function UpdateDownload({ version, isReady }: { readonly version: string; readonly isReady: boolean }) {
  const downloaded = useAtomValue(updateDownloadProgressAtom);
  // Ready overrides the last report, so the bar is full even if that report was 97 or null.
  const progress = isReady ? 100 : toPercent(downloaded);
  const title = t("dialog.update.downloadingTitle");
  // Refers to the hide button, which stays enabled in both states and can therefore take the focus
  // when the cancel button is disabled.
  const hide = useRef<HTMLButtonElement>(null);
  // A button that is disabled while focused gets no key events, so Escape would stop working.
  useEffect(() => {
    // Runs on mount too, so a dialog opened after the download has finished also starts with the
    // focus here.
    if (isReady) hide.current?.focus();
  }, [isReady]);

  return (
    <OverlayDialog dialog="update" title={title}>
      <div className="download">
        <p>{t("dialog.update.downloading", { version, progress })}</p>
        <progress max={100} value={progress} aria-label={title} />
        <p className="quiet">{t("dialog.update.downloadingHint")}</p>
      </div>
      <div className="button-row">
        <Button
          variant="secondary"
          disabled={isReady}
          onClick={() => dispatch({ type: UPDATE_DIALOG_CANCEL_DOWNLOAD_CLICKED })}
        >
          {t("dialog.update.cancelDownload")}
        </Button>
        <DialogClose ref={hide}>{t("dialog.update.hide")}</DialogClose>
      </div>
    </OverlayDialog>
  );
}
