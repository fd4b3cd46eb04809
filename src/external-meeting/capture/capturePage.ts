import path from "node:path";
import {
  app,
  BrowserWindow,
  type BrowserWindowConstructorOptions,
  type Session,
  session,
  type WebContents,
} from "electron";
import { getLocalAppUrl, installLocalAppProtocol } from "../../ipc/localPages.ts";
import { createHardenedWebPreferences, restrictWindowNavigation } from "../../ipc/pageSecurity.ts";
import { tryParseUrl } from "../../lang/urls.shared.ts";
import { captureLog, isCaptureDebugLoggingEnabled } from "./captureLog.ts";

const AUDIO_CAPTURE_URL = getLocalAppUrl("audio-capture.html");
const AUDIO_CAPTURE_PARTITION = "persist:audio-capture";

function isExactAudioCaptureUrl(url: string | undefined): boolean {
  return url !== undefined && tryParseUrl(url)?.href === AUDIO_CAPTURE_URL;
}

const capturePages = new WeakSet<WebContents>();

function isTrustedAudioCaptureMainFrame(
  contents: WebContents | null,
  { requestingUrl, isMainFrame }: { readonly requestingUrl?: string; readonly isMainFrame: boolean },
): boolean {
  try {
    return (
      isMainFrame &&
      contents !== null &&
      capturePages.has(contents) &&
      [requestingUrl, contents.mainFrame.url, contents.getURL()].every(isExactAudioCaptureUrl)
    );
  } catch {
    // The page has been destroyed.
    return false;
  }
}

const preparedSessions = new WeakSet<Session>();

/** Returns the session of the capture pages, in which nothing else may use a device. */
export function getCaptureSession(): Session {
  const captureSession = session.fromPartition(AUDIO_CAPTURE_PARTITION);
  if (preparedSessions.has(captureSession)) return captureSession;
  preparedSessions.add(captureSession);
  installLocalAppProtocol(captureSession);
  captureSession.setPermissionRequestHandler((contents, permission, respond, details) => {
    const mediaTypes = ("mediaTypes" in details && details.mediaTypes) || [];
    const isWanted =
      permission === "display-capture" ||
      (permission === "media" && mediaTypes.every((type) => type === "audio"));
    const isGranted = isWanted && isTrustedAudioCaptureMainFrame(contents, details);
    captureLog("Permission request", { permission, mediaTypes, isGranted });
    respond(isGranted);
  });
  captureSession.setPermissionCheckHandler((contents, permission, _origin, details) => {
    const isWanted = permission === "media" && details.mediaType !== "video";
    const isGranted = isWanted && isTrustedAudioCaptureMainFrame(contents, details);
    captureLog("Permission check", { permission, mediaType: details.mediaType, isGranted });
    return isGranted;
  });
  if (isCaptureDebugLoggingEnabled()) logSocketUpgrades(captureSession);
  return captureSession;
}

/** A page only learns that its socket was refused, but not with which status. */
function logSocketUpgrades({ webRequest }: Session): void {
  const urls = ["ws://*/ws/transcribe/*", "wss://*/ws/transcribe/*"];
  webRequest.onHeadersReceived({ urls }, ({ statusCode, statusLine }, respond) => {
    captureLog("Transcription socket answered", statusCode, statusLine);
    respond({});
  });
}

/** A hidden window with the audio capture page. */
export class CapturePage {
  readonly window: BrowserWindow;
  readonly contents: WebContents;
  readonly #exit = Promise.withResolvers<string>();

  constructor(options: BrowserWindowConstructorOptions = {}) {
    this.window = new BrowserWindow({
      show: false,
      x: 0,
      y: 0,
      width: 1,
      height: 1,
      ...options,
      webPreferences: createHardenedWebPreferences({
        preload: path.join(app.getAppPath(), "app", "audioCapture.bridge.js"),
        session: getCaptureSession(),
        ...options.webPreferences,
      }),
    });
    this.contents = this.window.webContents;
    capturePages.add(this.contents);
    restrictWindowNavigation(this.contents, isExactAudioCaptureUrl);
    this.contents.once("destroyed", () => this.#exit.resolve("destroyed"));
    this.contents.once("render-process-gone", (_event, { reason }) => this.#exit.resolve(reason));
  }

  /** False once the window is closed. Its page's process may have ended before. */
  get isAlive(): boolean {
    return !this.window.isDestroyed() && !this.contents.isDestroyed();
  }

  load(): Promise<void> {
    return this.window.loadURL(AUDIO_CAPTURE_URL);
  }

  /**
   * Runs a script in the page and awaits its promise. Counts as a user gesture, which Chromium can require for
   * `getDisplayMedia`.
   */
  execute(script: string): Promise<unknown> {
    return this.contents.executeJavaScript(script, true);
  }

  /**
   * Settles like `work`, or rejects once the page goes away, when Electron would never settle it. The reason is
   * "destroyed", or why the page's process ended.
   */
  runUntilPageGone<Result>(
    work: Promise<Result>,
    createExitError: (reason: string) => Error,
  ): Promise<Result> {
    const exited = this.#exit.promise.then((reason) => {
      throw createExitError(reason);
    });
    return Promise.race([exited, work]);
  }

  destroy(): void {
    if (!this.window.isDestroyed()) this.window.destroy();
  }
}
