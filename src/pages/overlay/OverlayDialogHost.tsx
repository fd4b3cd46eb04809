import { Component, type ComponentType, type ErrorInfo, type ReactNode, useEffect } from "react";
import { createLogger } from "../../logging/logger.shared.ts";
import { type OpenDialogKey, openDialogAtom } from "../../rootWindow/overlay/openDialog.shared.ts";
import { OVERLAY_READY_ATTRIBUTE } from "../../rootWindow/overlay/overlayReadiness.shared.ts";
import { OVERLAY_DIALOG_UNAVAILABLE } from "../../store/actions.shared.ts";
import { dispatch } from "../../store/store.shared.ts";
import { useAtomValue } from "../kit/useAtomValue.ts";
import { AboutDialog } from "./AboutDialog.tsx";
import { ExternalMeetingSettingsDialog } from "./ExternalMeetingSettingsDialog.tsx";

const logger = createLogger("overlay");

const DIALOGS: Readonly<Record<OpenDialogKey, ComponentType>> = {
  about: AboutDialog,
  "external-meeting-settings": ExternalMeetingSettingsDialog,
};

/** Draws the dialog that the main process has opened. Only the main process closes it again. */
export function OverlayDialogHost() {
  const openDialog = useAtomValue(openDialogAtom);
  const OpenDialog = openDialog && DIALOGS[openDialog];
  useEffect(() => document.documentElement.setAttribute(OVERLAY_READY_ATTRIBUTE, "true"), []);
  return (
    <OverlayDialogErrorBoundary key={openDialog}>{OpenDialog && <OpenDialog />}</OverlayDialogErrorBoundary>
  );
}

/** An open dialog keeps the window from taking input, so one that can't be drawn must not stay open. */
class OverlayDialogErrorBoundary extends Component<{ readonly children: ReactNode }> {
  override state = { hasFailed: false };

  static getDerivedStateFromError() {
    return { hasFailed: true };
  }

  override componentDidCatch(error: Error, { componentStack }: ErrorInfo) {
    logger.error("Overlay dialog render failed:", error, componentStack);
    dispatch({ type: OVERLAY_DIALOG_UNAVAILABLE });
  }

  override render() {
    return this.state.hasFailed ? null : this.props.children;
  }
}
