/*
 * Renders the panels that stand in for the source list in the picker: one for a state in which
 * sources cannot be shown, one for a list that came out empty. Both fill the same panel component,
 * which sets the role that screen readers go by. The components keep no state; the kind comes in
 * as a prop, and retrying or clearing the filter goes back to the caller through callbacks.
 * Opening the permission settings is the one action handled here, by a call to the main process.
 */
import type { ReactNode } from "react";
import { t } from "../../../i18n/translate.shared.ts";
import { createLogger } from "../../../logging/logger.shared.ts";
import { Button } from "../../kit/Button.tsx";
import { LockIcon, ScreenIcon, WarningIcon, WindowIcon } from "../../kit/icons.tsx";
import { invokeMain } from "../../kit/invokeMain.ts";
import type { SourceKind, SourceNoticeKind } from "./sourceSelection.ts";

const logger = createLogger("ui/ScreenSharingDialog");

interface NoticePanelProps {
  readonly icon: ReactNode;
  readonly tone: "neutral" | "warning" | "danger";
  readonly isAlert?: boolean;
  readonly headline: string;
  readonly detail: string;
  readonly children?: ReactNode;
}

/**
 * An "alert" is announced at once, while a "status" waits until the screen reader is idle; without
 * `isAlert` the panel is a status. Falsy `children` leave out the actions wrapper, so a caller may
 * pass the result of a `&&`.
 */
function NoticePanel({ icon, tone, isAlert, headline, detail, children }: NoticePanelProps) {
  return (
    <div className="source-notice" data-tone={tone} role={isAlert ? "alert" : "status"}>
      {icon}
      <strong>{headline}</strong>
      <p className="quiet">{detail}</p>
      {children && <div className="source-notice-actions">{children}</div>}
    </div>
  );
}

/**
 * Nobody waits for the result. A failure is only logged and the notice stays, so the button can be
 * pressed again.
 */
function openPermissionSettings(): void {
  invokeMain("screen-share/open-permission-settings").catch((error) =>
    logger.error("Failed to open screen-recording settings:", error),
  );
}

interface SourceNoticeProps {
  readonly kind: SourceNoticeKind;
  readonly onRetry: () => void;
}

/** Says why no sources are shown. */
export function SourceNotice({ kind, onRetry }: SourceNoticeProps) {
  // Used by three of the cases; loading and a locked session offer no button.
  const retryButton = (
    <Button variant="secondary" onClick={onRetry}>
      {t("screenSharing.tryAgain")}
    </Button>
  );
  // There is no default case. A kind added to `SourceNoticeKind` needs its own case here, or the
  // component returns undefined.
  switch (kind) {
    // The placeholders contain no text, so the hidden label is what a screen reader gets.
    case "loading":
      return (
        <div className="sources" role="status">
          <span className="visually-hidden">{t("screenSharing.loadingSources")}</span>
          <span className="source-placeholder" />
          <span className="source-placeholder" />
          <span className="source-placeholder" />
        </div>
      );
    case "load-failed":
      return (
        <NoticePanel
          icon={<WarningIcon />}
          tone="warning"
          isAlert
          headline={t("screenSharing.sourceLoadFailed")}
          detail={t("screenSharing.sourceLoadFailedDetail")}
        >
          {retryButton}
        </NoticePanel>
      );
    case "permission-denied":
      return (
        <NoticePanel
          icon={<LockIcon />}
          tone="danger"
          isAlert
          headline={t("screenSharing.permissionDenied")}
          detail={`${t("screenSharing.permissionRequired")} ${t("screenSharing.permissionInstructions")}`}
        >
          <Button onClick={openPermissionSettings}>{t("screenSharing.openSettings")}</Button>
          {retryButton}
        </NoticePanel>
      );
    case "session-locked":
      return (
        <NoticePanel
          icon={<LockIcon />}
          tone="warning"
          headline={t("screenSharing.sessionLocked")}
          detail={t("screenSharing.sessionLockedDetail")}
        />
      );
    case "screens-unavailable":
      return (
        <NoticePanel
          icon={<ScreenIcon />}
          tone="neutral"
          headline={t("screenSharing.screensUnavailable")}
          detail={t("screenSharing.screensUnavailableDetail")}
        >
          {retryButton}
        </NoticePanel>
      );
  }
}

interface EmptySourcesNoticeProps {
  readonly kind: SourceKind;
  readonly filter: string;
  readonly onClearFilter: () => void;
}

export function EmptySourcesNotice({ kind, filter, onClearFilter }: EmptySourcesNoticeProps) {
  // Trimmed as in `findVisibleSources`, so a filter of three spaces counts as no filter: the
  // headline does not speak of a match, and there is no button to clear it.
  const query = filter.trim();
  const noWindows = query ? t("screenSharing.noWindowsMatch", { query }) : t("screenSharing.noWindowsFound");
  return (
    <NoticePanel
      icon={kind === "screen" ? <ScreenIcon /> : <WindowIcon />}
      tone="neutral"
      headline={kind === "screen" ? t("screenSharing.noScreensFound") : noWindows}
      detail={t("screenSharing.noSourcesDetail")}
    >
      {query && (
        <Button variant="secondary" onClick={onClearFilter}>
          {t("screenSharing.clearFilter")}
        </Button>
      )}
    </NoticePanel>
  );
}
