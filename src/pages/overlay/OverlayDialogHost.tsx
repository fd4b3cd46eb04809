/*
 * Mounts the one dialog that is open and turns a failure to render into a request to close it. The
 * open dialog's key selects a component from a table; some are loaded on first use, with a bare
 * backdrop meanwhile. A failed load and a missing entry both surface as render errors, so the
 * boundary handles them alike: it renders nothing, logs the error and dispatches an action.
 */
import {
  Component,
  type ComponentType,
  type ErrorInfo,
  lazy,
  type ReactNode,
  Suspense,
  useEffect,
} from "react";
import { createLogger } from "../../logging/logger.shared.ts";
import { type OpenDialogKey, openDialogAtom } from "../../rootWindow/overlay/openDialog.shared.ts";
import { OVERLAY_READY_ATTRIBUTE } from "../../rootWindow/overlay/overlayReadiness.shared.ts";
import { OVERLAY_DIALOG_UNAVAILABLE } from "../../store/actions.shared.ts";
import { dispatch } from "../../store/store.shared.ts";
import { useAtomValue } from "../kit/useAtomValue.ts";
import { AboutDialog } from "./AboutDialog.tsx";
import { ClearCacheDialog } from "./ClearCacheDialog.tsx";

const logger = createLogger("overlay");

/**
 * Partial, so a key without an entry compiles and is caught in `OpenDialog`. `lazy` expects a
 * default export, hence the mapping.
 */
const DIALOGS: Partial<Record<OpenDialogKey, ComponentType>> = {
  about: AboutDialog,
  "clear-cache": ClearCacheDialog,
  "external-meeting-settings": lazy(async () => ({
    default: (await import("./ExternalMeetingSettingsDialog.tsx")).ExternalMeetingSettingsDialog,
  })),
  "screen-sharing": lazy(async () => ({
    default: (await import("./sourcePicker/ScreenSharingDialog.tsx")).ScreenSharingDialog,
  })),
  update: lazy(async () => ({ default: (await import("./UpdateDialog.tsx")).UpdateDialog })),
};

/** Renders the dialog named by `openDialogAtom`, which only the main process can change. */
export function OverlayDialogHost() {
  const openDialog = useAtomValue(openDialogAtom);
  // Runs after the first commit; the overlay's preload script watches for this attribute.
  useEffect(() => document.documentElement.setAttribute(OVERLAY_READY_ATTRIBUTE, "true"), []);
  // The key gives each dialog a new boundary. Without it, `hasFailed` would stay true after one
  // failure and hide the next dialog too.
  return (
    <OverlayDialogErrorBoundary key={openDialog}>
      <Suspense fallback={<div className="backdrop" />}>
        {openDialog && <OpenDialog dialog={openDialog} />}
      </Suspense>
    </OverlayDialogErrorBoundary>
  );
}

function OpenDialog({ dialog }: { readonly dialog: OpenDialogKey }) {
  const Dialog = DIALOGS[dialog];
  if (!Dialog) throw new Error(`The overlay has no "${dialog}" dialog`);
  return <Dialog />;
}

/** An open dialog blocks input to the window, so one that fails to render must be closed. */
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
