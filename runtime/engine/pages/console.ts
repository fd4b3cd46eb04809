/*
 * Turns three kinds of DevTools events, console calls, uncaught exceptions and log entries, into
 * one 'console-message' event on the page's `WebContents`. All of them pass through `print`, which
 * maps the level, converts text and URL, and finds the frame.
 */
import type { Protocol } from "devtools-protocol";
import { emitSafely } from "../../shell/shellEvents.ts";
import type { DevtoolsSession } from "../browser/connection.ts";
import { fromBrowserText, fromBrowserUrl } from "../network/schemes.ts";
import type { Page } from "./chromiumPage.ts";
import type { WebFrameMain } from "./webFrameMain.ts";

type Level = "debug" | "info" | "warning" | "error";

interface Line {
  readonly level: Level;
  readonly message: string;
  readonly lineNumber: number;
  readonly sourceId: string;
  readonly frame: WebFrameMain;
}

/**
 * Types not listed here, such as "log", become "info".
 */
const LEVELS: Readonly<Record<string, Level>> = {
  debug: "debug",
  verbose: "debug",
  warning: "warning",
  error: "error",
  assert: "error",
};
const NUMBERS: Readonly<Record<Level, number>> = { debug: 0, info: 1, warning: 2, error: 3 };

/** Emits 'console-message' for a page's console calls, its uncaught errors and Chromium's log entries. */
export function followConsole(page: Page, devtools: DevtoolsSession): void {
  const print = (type: string, text: string, place: Partial<Protocol.Runtime.CallFrame>, contextId = 0) => {
    const line: Line = {
      level: LEVELS[type] ?? "info",
      message: fromBrowserText(text),
      lineNumber: (place.lineNumber ?? 0) + 1,
      sourceId: fromBrowserUrl(place.url ?? ""),
      frame: page.frames.frameOfContext(contextId) ?? page.frames.main,
    };
    const { level, message, lineNumber, sourceId } = line;
    emitSafely(page.contents, "console-message", line, NUMBERS[level], message, lineNumber, sourceId);
  };

  devtools.on("Runtime.consoleAPICalled", ({ type, args, stackTrace, executionContextId }) =>
    print(type, args.map(describe).join(" "), stackTrace?.callFrames[0] ?? {}, executionContextId),
  );
  devtools.on("Runtime.exceptionThrown", ({ exceptionDetails }) => {
    const { text, exception, executionContextId } = exceptionDetails;
    // The first line of the description leaves out the stack trace. A thrown string has no
    // description, so its value is used.
    const reason = exception?.description?.split("\n")[0] ?? exception?.value ?? "";
    print("error", `${text} ${reason}`.trim(), exceptionDetails, executionContextId);
  });
  devtools.on("Log.entryAdded", ({ entry }) => print(entry.level, entry.text, entry));
  devtools.sendAndForget("Log.enable");
}

function describe({ type, value, description }: Protocol.Runtime.RemoteObject): string {
  // `null` is also of type "object", but has a value and is printed as "null" below.
  if (type === "object" && value === undefined) return description ?? "[object Object]";
  return value === undefined ? (description ?? type) : String(value);
}
