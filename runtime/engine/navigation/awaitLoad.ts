import type { EventEmitter } from "node:events";
import { keepProcess } from "../browser/keepProcess.ts";
import { ABORTED, FAILED, type NetError } from "../network/netErrors.ts";

const SHOWN_URL = 2048;

function loadError({ name, number }: NetError, url: string): Error {
  const error = new Error(`${name} (${number}) loading '${url.slice(0, SHOWN_URL)}'`);
  return Object.assign(error, { errno: number, code: name, url });
}

/** Returns the promise for `loadURL`, which settles with the main frame's next load. */
export function awaitLoad(contents: EventEmitter, url: string): Promise<void> {
  return keepProcess(
    new Promise((resolve, reject) => {
      let failure: Error | undefined;
      let started = false;
      let staysInDocument = false;

      const listeners = {
        "did-start-navigation": ({ isMainFrame, isSameDocument, url: next }: Record<string, unknown>) => {
          if (!isMainFrame) return;
          // Another navigation replaced this one before it finished.
          if (started && !isSameDocument) finish(loadError(ABORTED, String(next)));
          staysInDocument = !started && isSameDocument === true;
          started = true;
        },
        "did-fail-load": (
          _event: unknown,
          number: number,
          name: string,
          failed: string,
          isMainFrame: boolean,
        ) => {
          if (isMainFrame) failure ??= loadError({ name, number }, failed);
        },
        // After a failure, this event belongs to the error page.
        "did-finish-load": () => finish(failure),
        // Covers loads that neither finish nor fail: downloads, unknown schemes, prevented navigations.
        "did-stop-loading": () => finish(failure ?? (staysInDocument ? undefined : loadError(FAILED, url))),
        destroyed: () => finish(failure ?? loadError(FAILED, url)),
      };
      function finish(error: Error | undefined): void {
        for (const [name, listener] of Object.entries(listeners)) contents.removeListener(name, listener);
        if (error) reject(error);
        else resolve();
      }
      for (const [name, listener] of Object.entries(listeners)) contents.on(name, listener);
    }),
  );
}
