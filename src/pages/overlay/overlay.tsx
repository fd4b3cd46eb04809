import { createRoot } from "react-dom/client";
import { setUpTranslator, toUiLanguage } from "../../i18n/translate.shared.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { connectRendererStore } from "../../store/pageStore.shared.ts";
import { setUpRendererErrorReporting } from "../kit/rendererErrorReporting.ts";
import { OverlayDialogHost } from "./OverlayDialogHost.tsx";
import "../kit/theme.css";
import "./overlay.css";

document.documentElement.dataset.platform = desktopProcess.platform;

try {
  await Promise.all([setUpTranslator(toUiLanguage(navigator.language)), connectRendererStore(desktopIpc)]);
  setUpRendererErrorReporting("overlay");
  createRoot(document.getElementById("root")!).render(<OverlayDialogHost />);
} catch (error) {
  // The main process times out waiting for the ready signal and recreates the overlay.
  createLogger("overlay").error("Failed to start overlay:", error);
}
