import { readFile } from "node:fs/promises";
import path from "node:path";
import { app, type WebContents } from "electron";
import { t } from "../../i18n/translate.shared.ts";
import type { PipChromeOptions } from "./pipProtocol.shared.ts";

const readBuiltFile = (name: string) => readFile(path.join(app.getAppPath(), "app", name), "utf8");

/**
 * Runs pages/pipChrome/ in a picture-in-picture window, whose blank document has no page of ours. Does nothing
 * in a document that has the controls already.
 */
export async function injectPipWindowChrome(contents: WebContents, canMinimize: boolean): Promise<void> {
  const [script, styles] = await Promise.all([readBuiltFile("pipChrome.js"), readBuiltFile("pipChrome.css")]);
  if (contents.isDestroyed()) return;
  const options: PipChromeOptions = {
    styles,
    canMinimize,
    isOpaque: process.platform === "linux",
    labels: {
      toolbar: t("pip.toolbar"),
      drag: t("pip.drag"),
      minimize: t("pip.minimize"),
      layout: t("pip.layout"),
      expand: t("pip.expand"),
      resize: t("pip.resize"),
      switchToVertical: t("pip.switchToVertical"),
      switchToHorizontal: t("pip.switchToHorizontal"),
    },
  };
  // In a function, so that the script's declarations don't become globals of the page.
  await contents.executeJavaScript(
    `(() => { const PIP_CHROME = ${JSON.stringify(options)};\n${script}\n})()`,
  );
}
