import { useEffect } from "react";
import { createRoot } from "react-dom/client";
import { setUpTranslator, toUiLanguage } from "../../i18n/translate.shared.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { connectRendererStore } from "../../store/pageStore.shared.ts";
import { setUpRendererErrorReporting } from "../kit/rendererErrorReporting.ts";
import { installChromeFocus } from "./chromeFocus.ts";
import { ErrorCatcher } from "./ErrorCatcher.tsx";
import { applyActionToCurrentView } from "./pageDispatch.ts";
import { installPaneDispatcher } from "./panes/paneDispatcher.ts";
import { findSurvivingViews } from "./panes/survivingViews.ts";
import { installPageGuards } from "./rootPageGuards.ts";
import { Shell } from "./Shell.tsx";
import { renderStartupFailure } from "./startupFailurePage.ts";
import "../kit/theme.css";
import "./rootWindow.css";
import "./sideBar/sideBar.css";
import "./tabBar/tabBar.css";
import "./tabBar/transcriptionButton.css";

const logger = createLogger("rootWindow");

const NO_LISTENER_LIMIT = 0;

/** Signals from outside the error boundary, so that the window also shows the boundary's screen. */
function RootWindowApp() {
  useEffect(() => desktopIpc.send("root-window/renderer-ready"), []);
  return (
    <ErrorCatcher>
      <Shell />
    </ErrorCatcher>
  );
}

async function startRootWindow(): Promise<void> {
  document.documentElement.dataset.platform = desktopProcess.platform;
  desktopIpc.setMaxListeners(NO_LISTENER_LIMIT);
  installPaneDispatcher();
  installChromeFocus();
  await Promise.all([
    connectRendererStore(desktopIpc, applyActionToCurrentView),
    setUpTranslator(toUiLanguage(navigator.language)),
    findSurvivingViews(),
  ]);
  setUpRendererErrorReporting("rootWindow");

  // A module script runs after the document has been parsed, so the element is not merely late.
  const container = document.getElementById("root");
  if (!container) throw new Error("The root element is missing");
  // `ErrorCatcher` logs what it catches.
  const root = createRoot(container, { onCaughtError: () => {} });
  root.render(<RootWindowApp />);
  addEventListener("pagehide", () => root.unmount(), { once: true });
}

installPageGuards();
// Not awaited, so that the document can finish loading and the window can show before the state arrives.
startRootWindow().catch((error) => {
  logger.error("Failed to start root window:", error);
  renderStartupFailure();
});
