import { spawn } from "node:child_process";
import { createHash, X509Certificate } from "node:crypto";
import { mkdirSync, rmSync } from "node:fs";
import type { Socket } from "node:net";
import { join } from "node:path";
import type { Readable } from "node:stream";
import { isApplicationRun, RUN_SWITCH, runSettings } from "../../settings.ts";
import { getApplication } from "../applicationHooks.ts";
import { type Connection, createConnection } from "./connection.ts";
import { findChromium } from "./findChromium.ts";
import { keepProcess } from "./keepProcess.ts";
import { awaitProfile, isProfileLocked } from "./profileLock.ts";

/** Copied at load time, before the application can change `process.env`. */
const ENVIRONMENT = { ...process.env };
const KEPT_ERROR_OUTPUT = 4000;
/**
 * Socket paths can be limited to 104 characters, and Chromium appends
 * "/org.chromium.Chromium.123456/SingletonSocket" to the folder.
 */
const LONGEST_SOCKET_FOLDER = 58;

const CHROMIUM_COOKIE_FILES = ["Cookies", "Cookies-journal", "Network/Cookies", "Network/Cookies-journal"];

const SWITCHES = [
  "--headless=new",
  "--remote-debugging-pipe",
  "--no-startup-window",
  "--no-first-run",
  "--no-default-browser-check",
  "--no-pings",
  "--disable-auto-reload",
  "--disable-background-networking",
  "--disable-breakpad",
  "--disable-client-side-phishing-detection",
  "--disable-component-update",
  "--disable-default-apps",
  "--disable-extensions",
  "--disable-search-engine-choice-screen",
  "--disable-sync",
  "--metrics-recording-only",
  "--password-store=basic",
  "--use-mock-keychain",
  // Electron leaves popups, autoplay and background throttling to the application.
  "--disable-popup-blocking",
  "--autoplay-policy=no-user-gesture-required",
  "--disable-background-timer-throttling",
  "--disable-backgrounding-occluded-windows",
  "--disable-renderer-backgrounding",
  // The GPU and network processes and software GPU emulation cost about a fifth of start-up work.
  "--disable-gpu",
  "--disable-software-rasterizer",
  "--in-process-gpu",
  "--enable-features=NetworkServiceInProcess2",
  // Chromium animates its own tab strip and toolbar, which nobody sees. Pages are not affected.
  "--animation-duration-scale=0",
  // Two microphones that beep, unless `RuntimeSettings.microphone` names a file, and two cameras that show a
  // test pattern, in place of the machine's own.
  "--use-fake-device-for-media-stream=device-count=2",
  // A page and all its frames are one DevTools target only if they share a process.
  "--disable-site-isolation-trials",
];

const DISABLED_FEATURES = [
  "IsolateOrigins",
  "site-per-process",
  // Both give each document a frame host of its own. DevTools then cannot answer a `prompt()` that the old
  // document opens when the new one is about to commit, and the old one blocks their process for ever.
  "DefaultSiteInstanceGroups",
  "RenderDocument",
  "AutofillServerCommunication",
  // Electron has no back/forward cache: going back reloads the page.
  "BackForwardCache",
  "HttpsUpgrades",
  "HttpsFirstBalancedModeAutoEnable",
  // If a load is repeated at once, Chromium ignores the second one, and the page would count as loading for ever.
  "IgnoreDuplicateNavs",
  // Electron disables it too.
  "LocalNetworkAccessChecks",
  "MediaRouter",
  "OptimizationHints",
  // The stand-in's own scripts use `prompt()` in every frame.
  "SuppressDifferentOriginSubframeJSDialogs",
  "Translate",
  // These popups are never shown, but loading their WebUI pages would take most of the start-up time.
  "WebUIOmniboxAimPopup",
  "WebUIOmniboxPopup",
];

export interface Chromium {
  readonly connection: Connection;
  readonly processId: number;
  /**
   * Shuts Chromium down gracefully, so that its storage is written to disk. Pending commands fail, except when
   * the application exits: in Electron, both end together, and what is still pending never settles.
   */
  close(options: { readonly isExiting: boolean }): Promise<void>;
}

export async function launchChromium(profile: string): Promise<Chromium> {
  // Synchronous where possible: Chromium starts just before 'ready', and the application's own work must not
  // delay it.
  mkdirSync(profile, { recursive: true });
  if (isProfileLocked(profile)) await awaitProfile(profile);
  // `CookieJar` decides which cookies survive a run, so Chromium starts without any.
  for (const file of CHROMIUM_COOKIE_FILES) rmSync(join(profile, "Default", file), { force: true });

  const program = findChromium(ENVIRONMENT);
  if (!program) {
    throw new Error("Chromium not found. Put it on PATH, or set ZORBEL_CHROMIUM to its executable.");
  }
  const child = spawn(program, [...commandLine(profile)], {
    env: { ...ENVIRONMENT, TMPDIR: chooseTemporaryFolder() },
    stdio: ["ignore", "ignore", "pipe", "pipe", "pipe"],
    // Keep a terminal's Ctrl+C from reaching Chromium: the application needs its pages while it quits.
    detached: true,
  });
  const pipes = child.stdio.slice(2) as Socket[];
  // In unit tests, Chromium keeps the process alive only while a command is pending.
  const holdProcess = (hold: boolean) => {
    if (isApplicationRun()) return;
    for (const handle of [child, ...pipes]) hold ? handle.ref() : handle.unref();
  };
  const connection = createConnection(pipes[1]!, pipes[2]!, holdProcess);
  const readStderr = keepTail(pipes[0]!);
  let state: "starting" | "running" | "closing" = "starting";

  const ended = new Promise<string>((resolve) => {
    child.once("error", (error) => resolve(error.message));
    child.once("exit", (code, signal) => resolve(signal ?? `code ${code}`));
  });
  void ended.then((reason) => {
    connection.close("Chromium has exited");
    if (state === "running")
      exitApplication(`Chromium exited unexpectedly (${reason}). Exiting the application.`);
  });

  try {
    await connection.browser.send("Browser.getVersion");
  } catch {
    const message = `Chromium did not start (${await ended}).\n${readStderr()}`;
    if (isApplicationRun()) exitApplication(message);
    throw new Error(message);
  }
  state = "running";
  // If a test exits without closing Chromium, kill it before the profile folder is deleted.
  if (!isApplicationRun()) process.prependOnceListener("exit", () => killGroup(child.pid!));
  return {
    connection,
    processId: child.pid!,
    async close({ isExiting }) {
      state = "closing";
      connection.browser.sendAndForget("Browser.close");
      if (isExiting) connection.abandon();
      await keepProcess(ended);
    },
  };
}

function killGroup(processId: number): void {
  try {
    process.kill(-processId, "SIGKILL");
  } catch {
    // Already exited.
  }
}

/** In Electron, Chromium and the application are one process, so losing Chromium is fatal here too. */
function exitApplication(message: string): void {
  console.error(message);
  process.exit(1);
}

/**
 * Prefers the run's own folder, so that files left by a killed Chromium are deleted with it. Falls back to
 * /tmp if that path is too long for Chromium's socket.
 */
function chooseTemporaryFolder(): string {
  const { appData } = runSettings();
  return appData.length <= LONGEST_SOCKET_FOLDER ? appData : "/tmp";
}

function* commandLine(profile: string): Iterable<string> {
  const { network, languages, microphone, run } = runSettings();
  yield* SWITCHES;
  // Chromium refuses to run as root with its sandbox.
  if (process.getuid?.() === 0) yield "--no-sandbox";
  yield `--user-data-dir=${profile}`;
  if (run) yield RUN_SWITCH + run;
  yield `--lang=${languages[0]}`;
  yield `--accept-lang=${languages.join(",")}`;
  if (microphone) yield `--use-file-for-fake-audio-capture=${microphone}`;
  const userAgent = getApplication().userAgent();
  if (userAgent) yield `--user-agent=${userAgent}`;

  const rules = Object.entries(network.hosts).map(([pattern, address]) => `MAP ${pattern} ${address}`);
  if (rules.length > 0) yield `--host-resolver-rules=${rules.join(", ")}`;
  if (network.certificate) yield `--ignore-certificate-errors-spki-list=${keyHash(network.certificate)}`;

  // Chromium uses only the last `--disable-features` switch, so merge them into one.
  const disabled = [...DISABLED_FEATURES];
  for (const given of getApplication().browserSwitches()) {
    if (given.startsWith("--disable-features=")) disabled.push(...given.slice(19).split(","));
    // Headless Chromium has no display server.
    else if (!given.startsWith("--ozone-platform=")) yield given;
  }
  yield `--disable-features=${disabled.join(",")}`;
}

function keyHash(certificate: string): string {
  const key = new X509Certificate(certificate).publicKey.export({ type: "spki", format: "der" });
  return createHash("sha256").update(key).digest("base64");
}

function keepTail(output: Readable): () => string {
  let tail = "";
  output.on("data", (chunk: Buffer) => {
    tail = (tail + chunk.toString()).slice(-KEPT_ERROR_OUTPUT);
  });
  return () => tail.trim();
}
