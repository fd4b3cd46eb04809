import { t } from "../../../i18n/translate.shared.ts";
import { renderBrowserPage } from "../../browserPage.ts";

export type LoopbackPage = "finishing" | "inProgress" | "failed" | "expired" | "invalid";

/** Returns the page that the browser shows if it opens the callback URL itself. */
export function renderPage(kind: LoopbackPage): string {
  return renderBrowserPage({
    title: t(`login.browserResult.${kind}Title`),
    heading: t(`login.browserResult.${kind}Heading`),
    body: t(`login.browserResult.${kind}Body`),
  });
}
