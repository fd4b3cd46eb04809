import { getCatalogueLanguage, t } from "../../../i18n/translate.shared.ts";
import { escapeMarkup } from "../../../lang/markup.shared.ts";

export type LoopbackPage = "finishing" | "inProgress" | "failed" | "expired" | "invalid";

/** Returns the page that the browser shows if it opens the callback URL itself. */
export function renderPage(kind: LoopbackPage): string {
  const text = (part: "Title" | "Heading" | "Body") => escapeMarkup(t(`login.browserResult.${kind}${part}`));
  return `<!doctype html>
<html lang="${escapeMarkup(getCatalogueLanguage())}">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<title>${text("Title")}</title>
<style>
:root { color-scheme: light dark; font-family: system-ui, sans-serif; }
body { display: grid; place-items: center; min-height: 100vh; margin: 0; }
main { max-width: 28rem; padding: 2rem; text-align: center; }
h1 { margin: 0 0 0.5rem; font-size: 1.5rem; font-weight: 600; }
p { margin: 0; line-height: 1.5; opacity: 0.75; }
</style>
</head>
<body><main><h1>${text("Heading")}</h1><p>${text("Body")}</p></main></body>
</html>
`;
}
