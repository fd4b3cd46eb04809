import { app } from "electron";
import { changeUiLanguage, setUpTranslator, toUiLanguage } from "./translate.shared.ts";

let ready: Promise<void> | undefined;

/** The main process's translator. Call `setUp` early in start-up and await `wait` before showing the UI. */
export const mainI18n = {
  setUp(): void {
    if (ready) return;
    ready = setUpTranslator();
    app
      .whenReady()
      .then(() => changeUiLanguage(toUiLanguage(app.getSystemLocale())))
      .catch(() => {
        // Keep the default language, "en".
      });
  },
  wait(): Promise<void> {
    return ready ?? Promise.reject(new Error("not initialized"));
  },
};
