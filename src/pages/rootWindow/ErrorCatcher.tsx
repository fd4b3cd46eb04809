/*
 * Catches an error thrown while the components below it render, and draws a notice with a reload
 * button in their place. React calls `getDerivedStateFromError` first, so that the next render
 * shows the notice, and then `componentDidCatch` for the side effects.
 */
import { Component, type ErrorInfo, type ReactNode } from "react";
import { t } from "../../i18n/translate.shared.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { CHROME_BAR_HEIGHT } from "../../rootWindow/chromeBar.shared.ts";
import { Button } from "../kit/Button.tsx";
import { invokeMain } from "../kit/invokeMain.ts";

const logger = createLogger("ui/ErrorCatcher");

/** Replaces the whole page after a render error, until the page is reloaded. */
export class ErrorCatcher extends Component<{ readonly children: ReactNode }> {
  override state = { hasFailed: false };

  /**
   * Runs during rendering, so it may only compute state. Logging and the call to the main process
   * wait for `componentDidCatch`.
   */
  static getDerivedStateFromError() {
    return { hasFailed: true };
  }

  override componentDidCatch(error: unknown, { componentStack }: ErrorInfo): void {
    logger.error(error);
    logger.error(componentStack);
    // Workspace views lie over this page and would cover the notice. A failed call is only logged,
    // so it leaves no unhandled rejection.
    invokeMain("wcv/hide-all").catch((failure) => logger.warn("Failed to hide workspace views:", failure));
  }

  override render() {
    if (!this.state.hasFailed) return this.props.children;
    return (
      <main className="notice">
        <div className="drag-band" style={{ height: CHROME_BAR_HEIGHT }} />
        <div role="alert">
          <h1>{t("errorBoundary.title")}</h1>
          <p>{t("errorBoundary.description")}</p>
        </div>
        <Button onClick={() => location.reload()}>{t("errorBoundary.reload")}</Button>
      </main>
    );
  }
}
