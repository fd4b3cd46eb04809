import { createRoot } from "react-dom/client";
import { setUpTranslator, toUiLanguage } from "../../i18n/translate.shared.ts";
import { connectRendererStore } from "../../store/pageStore.shared.ts";
import { setUpRendererErrorReporting } from "../kit/rendererErrorReporting.ts";
import { applyActionToCurrentView } from "./pageDispatch.ts";
import { installPaneDispatcher } from "./panes/paneDispatcher.ts";
import { Shell } from "./Shell.tsx";
import { StartupFailure } from "./StartupFailure.tsx";
import "../kit/theme.css";
import "./rootWindow.css";

document.documentElement.dataset.platform = desktopProcess.platform;
const root = createRoot(document.getElementById("root")!);

function announceReady(): void {
  desktopIpc.send("root-window/renderer-ready");
}

async function start(): Promise<void> {
  try {
    installPaneDispatcher();
    await Promise.all([
      setUpTranslator(toUiLanguage(navigator.language)),
      connectRendererStore(desktopIpc, applyActionToCurrentView),
    ]);
    setUpRendererErrorReporting("rootWindow");
    root.render(<Shell onMounted={announceReady} />);
  } catch (error) {
    reportError(error);
    root.render(<StartupFailure onMounted={announceReady} />);
  }
}

// Not awaited, so that the document can finish loading and the window can show before the state arrives.
void start();
