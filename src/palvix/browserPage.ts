/*
 * Builds a complete HTML page as a string, with its styles inline so that showing it needs no
 * second request. The texts and the language are escaped on insertion, so callers pass plain text.
 */
import { getCatalogueLanguage } from "../i18n/translate.shared.ts";
import { escapeMarkup } from "../lang/markup.shared.ts";

interface BrowserPageTexts {
  readonly title: string;
  readonly heading: string;
  readonly body?: string;
}

/** Returns a page that a loopback server of ours shows in the user's browser. */
export function renderBrowserPage({ title, heading, body }: BrowserPageTexts): string {
  // A missing or empty `body` leaves out the paragraph. The heading is then an only child, and the
  // `h1:only-child` rule shows it as ordinary text.
  return `<!doctype html>
<html lang="${escapeMarkup(getCatalogueLanguage())}">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<title>${escapeMarkup(title)}</title>
<style>
:root { color-scheme: light dark; font-family: system-ui, sans-serif; }
body { display: grid; place-items: center; min-height: 100vh; margin: 0; }
main { max-width: 28rem; padding: 2rem; text-align: center; line-height: 1.5; }
h1 { margin: 0 0 0.5rem; font-size: 1.5rem; font-weight: 600; line-height: 1.2; }
h1:only-child { margin: 0; font: inherit; }
p { margin: 0; opacity: 0.75; }
</style>
</head>
<body><main><h1>${escapeMarkup(heading)}</h1>${body ? `<p>${escapeMarkup(body)}</p>` : ""}</main></body>
</html>
`;
}
