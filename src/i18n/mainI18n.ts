import { app } from "electron";
import { changeUiLanguage, setUpTranslator, toUiLanguage } from "./translate.shared.ts";

let ready: Promise<void> | undefined;

/** The main process's translator: set up first thing, awaited before the shell is shown. */
export const mainI18n = {
  setUp(): void {
    if (ready) return;
    ready = setUpTranslator();
    app
      .whenReady()
      .then(() => changeUiLanguage(toUiLanguage(app.getSystemLocale())))
      .catch(() => {
        // The language stays "en", and with it every text.
      });
  },
  wait(): Promise<void> {
    return ready ?? Promise.reject(new Error("not initialized"));
  },
};
