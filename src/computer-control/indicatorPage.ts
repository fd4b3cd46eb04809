/*
 * Builds the indicator bar as one self-contained HTML string, with its style inline and its
 * translated texts escaped. Stop is a plain link to STOP_URL, so a click reaches the app as a
 * navigation attempt and needs no script in the page.
 */
import { t } from "../i18n/translate.shared.ts";
import { escapeMarkup } from "../lang/markup.shared.ts";
import { getKillSwitchLabel } from "../platform/computerControlSupport.shared.ts";

/** The Stop link's target. It is never loaded: the attempt to navigate there is the signal. */
export const STOP_URL = "https://computer-control.invalid/stop";

/**
 * Must stay a six-digit hex colour: STYLE appends the alpha digits f5 to it, which gives
 * #131318f5, about 96% opaque.
 */
export const INDICATOR_BACKGROUND = "#131318";

/**
 * The bar takes its natural width up to that of the window, which lets its box be measured. When
 * space is short only the h1 shrinks, with an ellipsis, so the hint and Stop keep their size.
 */
const STYLE = `
  html, body { height: 100%; margin: 0; overflow: hidden; }
  main { height: 100%; }
  #bar {
    display: flex; align-items: center; gap: 10px; box-sizing: border-box;
    width: max-content; max-width: 100%; height: 100%; padding: 0 6px 0 16px; border-radius: 20px;
    background: ${INDICATOR_BACKGROUND}f5; color: #f2f2f4; cursor: default; user-select: none;
    font: 600 13px system-ui, "Segoe UI", sans-serif; white-space: nowrap;
  }
  #bar > * { flex: none; }
  #dot { width: 8px; height: 8px; border-radius: 50%; background: #f87171; }
  #bar > h1 { flex: 0 1 auto; margin: 0; font: inherit; overflow: hidden; text-overflow: ellipsis; }
  #hint { color: #a9aab4; font-weight: 400; }
  a { padding: 6px 14px; border-radius: 14px; background: #dc2626; color: #fff; text-decoration: none; cursor: default; }
  a:hover { background: #b91c1c; }
  #dot, a { forced-color-adjust: none; }`;

/** The page has no script and no bridge, so that nothing can keep its Stop link from working. */
export function buildIndicatorPage(): string {
  const label = escapeMarkup(
    t(`computerControl.indicator.${process.platform === "darwin" ? "label" : "labelComputer"}`),
  );
  const hint = escapeMarkup(
    t("computerControl.indicator.shortcut", { shortcut: getKillSwitchLabel(process.platform) }),
  );
  // The policy blocks all loading and scripts in the page and allows only the inline style. It
  // does not govern link navigation, so Stop still works under it.
  return `<!doctype html>
<html lang="en">
<meta charset="utf-8">
<meta http-equiv="Content-Security-Policy" content="default-src 'none'; style-src 'unsafe-inline'">
<title>${label}</title>
<style>${STYLE}</style>
<main><div id="bar" role="status">
  <span id="dot"></span><h1>${label}</h1><span id="hint">${hint}</span>
  <a role="button" draggable="false" href="${STOP_URL}">${escapeMarkup(t("computerControl.indicator.stop"))}</a>
</div></main>
</html>`;
}
