import { spawn } from "node:child_process";
import { createHash, X509Certificate } from "node:crypto";
import { mkdir } from "node:fs/promises";
import type { Socket } from "node:net";
import type { Readable } from "node:stream";
import { isApplicationRun, runSettings } from "../settings.ts";
import { getApplication } from "./applicationHooks.ts";
import { type Connection, createConnection } from "./connection.ts";
import { findChromium } from "./findChromium.ts";
import { keepProcess } from "./keepProcess.ts";
import { awaitProfile } from "./profileLock.ts";

/** Read before the application may change its environment. */
const ENVIRONMENT = { ...process.env };
const KEPT_ERROR_OUTPUT = 4000;
/** The system takes 104 characters at least; the browser adds "/org.chromium.Chromium.123456/SingletonSocket". */
const LONGEST_SOCKET_FOLDER = 58;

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
  // Electron leaves all of these to the application: new windows, sounds, timers of covered pages.
  "--disable-popup-blocking",
  "--autoplay-policy=no-user-gesture-required",
  "--disable-background-timer-throttling",
  "--disable-backgrounding-occluded-windows",
  "--disable-renderer-backgrounding",
  // A fifth of each start's work goes into two helper processes, and into a graphics card played by the processor.
  "--disable-gpu",
  "--disable-software-rasterizer",
  "--in-process-gpu",
  "--enable-features=NetworkServiceInProcess2",
  // A page and all its frames are one DevTools target only if they share a process.
  "--disable-site-isolation-trials",
];

const DISABLED_FEATURES = [
  "IsolateOrigins",
  "site-per-process",
  "AutofillServerCommunication",
  // Electron has none: a step back loads the page again.
  "BackForwardCache",
  "HttpsUpgrades",
  "HttpsFirstBalancedModeAutoEnable",
  // Pages of an invented host may reach this machine, where that host answers.
  "LocalNetworkAccessChecks",
  "MediaRouter",
  "OptimizationHints",
  "SuppressDifferentOriginSubframeJSDialogs",
  "Translate",
  // Made of pages themselves, they would take most of each start's time, and nobody ever sees them.
  "WebUIOmniboxAimPopup",
  "WebUIOmniboxPopup",
];

export interface Chromium {
  readonly connection: Connection;
  readonly processId: number;
  /** Ends it in an orderly way: cookies and storage are on disk afterwards. */
  close(): Promise<void>;
}

export async function launchChromium(profile: string): Promise<Chromium> {
  await mkdir(profile, { recursive: true });
  await awaitProfile(profile);

  const program = findChromium(ENVIRONMENT);
  if (!program) {
    throw new Error("No Chromium found. Put it on PATH, or name its program in ZORBEL_CHROMIUM.");
  }
  const child = spawn(program, [...commandLine(profile)], {
    env: { ...ENVIRONMENT, TMPDIR: chooseTemporaryFolder() },
    stdio: ["ignore", "ignore", "pipe", "pipe", "pipe"],
    // Ctrl+C in a terminal is for the application alone: it asks its pages before it quits.
    detached: true,
  });
  const pipes = child.stdio.slice(2) as Socket[];
  // The browser is no reason for a unit test to stay, except while an answer is awaited.
  const holdProcess = (hold: boolean) => {
    if (isApplicationRun()) return;
    for (const handle of [child, ...pipes]) hold ? handle.ref() : handle.unref();
  };
  const connection = createConnection(pipes[1]!, pipes[2]!, holdProcess);
  const lastWords = keepEnd(pipes[0]!);
  let state: "starting" | "running" | "closing" = "starting";

  const ended = new Promise<string>((resolve) => {
    child.once("error", (error) => resolve(error.message));
    child.once("exit", (code, signal) => resolve(signal ?? `code ${code}`));
  });
  void ended.then((reason) => {
    connection.close("The browser has ended");
    if (state === "running")
      endApplication(`The browser engine ended unexpectedly (${reason}), and the application with it.`);
  });

  try {
    await connection.browser.send("Browser.getVersion");
  } catch {
    const complaint = `Chromium did not start (${await ended}).\n${lastWords()}`;
    if (isApplicationRun()) endApplication(complaint);
    throw new Error(complaint);
  }
  state = "running";
  // A test that ends without having closed it takes its folder along.
  if (!isApplicationRun()) process.prependOnceListener("exit", () => endGroup(child.pid!));
  return {
    connection,
    processId: child.pid!,
    async close() {
      state = "closing";
      connection.browser.tell("Browser.close");
      await keepProcess(ended);
    },
  };
}

function endGroup(processId: number): void {
  try {
    process.kill(-processId, "SIGKILL");
  } catch {
    // It is gone already.
  }
}

/** Electron's browser process and the application are one: neither goes on without the other. */
function endApplication(complaint: string): void {
  console.error(complaint);
  process.exit(1);
}

/** What a killed browser leaves behind goes with the run's own folder, if that leaves room for the name of a socket. */
function chooseTemporaryFolder(): string {
  const { appData } = runSettings();
  return appData.length <= LONGEST_SOCKET_FOLDER ? appData : "/tmp";
}

function* commandLine(profile: string): Iterable<string> {
  const { network, languages } = runSettings();
  yield* SWITCHES;
  // Chromium refuses to run as root with its sandbox.
  if (process.getuid?.() === 0) yield "--no-sandbox";
  yield `--user-data-dir=${profile}`;
  yield `--lang=${languages[0]}`;
  yield `--accept-lang=${languages.join(",")}`;
  const userAgent = getApplication().userAgent();
  if (userAgent) yield `--user-agent=${userAgent}`;

  const rules = Object.entries(network.hosts).map(([pattern, address]) => `MAP ${pattern} ${address}`);
  if (rules.length > 0) yield `--host-resolver-rules=${rules.join(", ")}`;
  if (network.certificate) yield `--ignore-certificate-errors-spki-list=${keyHash(network.certificate)}`;

  // The last of several equal switches wins, so features are collected into one.
  const disabled = [...DISABLED_FEATURES];
  for (const given of getApplication().browserSwitches()) {
    if (given.startsWith("--disable-features=")) disabled.push(...given.slice(19).split(","));
    // A browser without windows has no display server.
    else if (!given.startsWith("--ozone-platform=")) yield given;
  }
  yield `--disable-features=${disabled.join(",")}`;
}

function keyHash(certificate: string): string {
  const key = new X509Certificate(certificate).publicKey.export({ type: "spki", format: "der" });
  return createHash("sha256").update(key).digest("base64");
}

function keepEnd(output: Readable): () => string {
  let end = "";
  output.on("data", (chunk: Buffer) => {
    end = (end + chunk.toString()).slice(-KEPT_ERROR_OUTPUT);
  });
  return () => end.trim();
}
