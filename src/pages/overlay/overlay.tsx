import { createRoot } from "react-dom/client";
import { setUpTranslator, toUiLanguage } from "../../i18n/translate.shared.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { connectRendererStore } from "../../store/pageStore.shared.ts";
import { setUpRendererErrorReporting } from "../kit/rendererErrorReporting.ts";
import { OverlayDialogHost } from "./OverlayDialogHost.tsx";
// An atom fetches its value when its module loads. Load those of the lazy dialogs now, so that no dialog
// first renders with default values.
import "../../state/live/meetingState.shared.ts";
import "../../state/live/screenSourcePresets.shared.ts";
import "../../state/live/updateStatus.shared.ts";
import "../../state/settings/externalMeetingSettings.shared.ts";
import "../../state/settings/updateSettings.shared.ts";
import "../kit/theme.css";
import "./overlay.css";
import "./sourcePicker/sourcePicker.css";

const MAX_IPC_LISTENERS = 30;

async function startOverlayPage(): Promise<void> {
  document.documentElement.dataset.platform = desktopProcess.platform;
  const disconnectStore = await connectRendererStore(desktopIpc);
  desktopIpc.setMaxListeners(MAX_IPC_LISTENERS);
  setUpRendererErrorReporting("overlay");
  await setUpTranslator(toUiLanguage(navigator.language));

  const container = document.getElementById("root");
  if (!container) throw new Error("overlay: #root element not found");
  const root = createRoot(container);
  root.render(<OverlayDialogHost />);
  addEventListener("pagehide", () => {
    root.unmount();
    disconnectStore();
  });
}

// After a failure, the main process times out waiting for the ready signal and recreates the overlay.
startOverlayPage().catch((error) => createLogger("overlay").error("Failed to start overlay:", error));
