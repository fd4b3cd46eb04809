/*
 * Runs the real updater in a test process against a fake update client, so that a test decides
 * what a check finds, when a download ends and which version is announced. `startTestUpdater`
 * loads the updater, replaces the platform and the message box, resets the saved state and only
 * then starts it. The object it returns shares the fake's arrays and emitter with the running
 * updater: tests push events and actions in through it, and read status, offers and message boxes
 * back.
 */
import { EventEmitter } from "node:events";
import type { TestContext } from "node:test";
import { setImmediate as nextTurn } from "node:timers/promises";
import { type BrowserWindow, dialog, type MessageBoxOptions } from "electron";
import { openMessageBox } from "../../runtime/shell/dialogs/messageBoxRegistry.ts";
import { registerRootWindow } from "../rootWindow/rootWindow.ts";
import * as live from "../state/live/updateStatus.shared.ts";
import * as settings from "../state/settings/updateSettings.shared.ts";
import { UPDATES_NEW_VERSION_AVAILABLE } from "../store/actions.shared.ts";
import { desktopStore, internalDispatch, listen } from "../store/store.shared.ts";
import type { UpdateClient } from "../updates/updateClient.ts";
import type { UpdatePolicy } from "../updates/updateConfiguration.ts";
import { advanceClock } from "./advanceClock.ts";
import { mockProcess, startTestProcess } from "./testProcess.ts";

const CLOCK_STEP_MS = 10_000;

/**
 * Has only these members and those of the emitter. The double cast hides that from the type
 * checker, so a call to any other window method fails at run time.
 */
const fakeWindow = Object.assign(new EventEmitter(), {
  isDestroyed: () => false,
  isVisible: () => true,
  isMinimized: () => false,
  isFocused: () => true,
  show() {},
  focus() {},
}) as unknown as BrowserWindow;

/**
 * Returns two sides of one fake: the updater calls `client`, and the test steers and reads `fake`.
 * Both use the same emitter, so `fake.emit` reaches the listeners on `client.events`.
 */
function createFakeClient() {
  const events = new EventEmitter();
  const fake = {
    /** A version is announced, null means no update, and an error fails the check. */
    feed: "9.0.0" as string | null | Error | Promise<null>,
    /** The time of each check. */
    checks: [] as number[],
    downloads: [] as (PromiseWithResolvers<string[]> & { readonly signal: AbortSignal })[],
    installs: [] as Parameters<UpdateClient["quitAndInstall"]>[0][],
    emit: (name: string, value: unknown) => void events.emit(name, value),
  };
  const client: UpdateClient = {
    events: events as unknown as UpdateClient["events"],
    // The feed is read anew at each check, so a test can change it in between. A promise there
    // holds the check open until the test settles it. An error is thrown after
    // "checking-for-update" has gone out, and neither result event follows.
    async checkForUpdates() {
      fake.checks.push(Date.now());
      events.emit("checking-for-update");
      const version = await fake.feed;
      if (version instanceof Error) throw version;
      events.emit(version === null ? "update-not-available" : "update-available", { version });
    },
    // Stays pending until the test settles the stored entry. The signal is only recorded: aborting
    // it does not reject the promise.
    downloadUpdate(signal) {
      const download = { ...Promise.withResolvers<string[]>(), signal };
      fake.downloads.push(download);
      return download.promise;
    },
    quitAndInstall: (options) => void fake.installs.push(options),
  };
  return { fake, client };
}

function resetUpdateState(): void {
  live.setUpdateOperationStatus("idle");
  live.setNewUpdateVersion(null);
  settings.setDoCheckForUpdatesOnStartup(true);
  settings.setHasArm64BuildOfferShown(false);
  settings.setSkippedUpdateVersion(null);
  settings.setStagedUpdateVersion(null);
  settings.setUpdateReminderDeadline(null);
  settings.setUpdateReminderNextAttemptAt(null);
}

interface TestUpdaterOptions extends Partial<UpdatePolicy> {
  readonly platform?: "win32" | "darwin";
  /** Sets up what the previous process saved. */
  readonly prepare?: () => void;
}

/** Starts the updater at time 0 in a test process, with a fake update client. */
export async function startTestUpdater(
  test: TestContext,
  { platform = "win32", prepare, ...policy }: TestUpdaterOptions = {},
) {
  const zorbel = await startTestProcess(test);
  const { startUpdater } = await zorbel.load<typeof import("../updates/updater.ts")>("../updates/updater.ts");
  mockProcess(test, { platform });
  zorbel.ownShutdown();
  registerRootWindow(fakeWindow);
  // The stand-in accepts only its own windows as a parent.
  test.mock.method(dialog, "showMessageBox", (...args: MessageBoxOptions[]) => openMessageBox(args.at(-1)!));
  // Known defaults come first and the test's saved state second, or the reset would wipe it. Both
  // must be in place before the updater starts.
  resetUpdateState();
  prepare?.();

  const { fake, client } = createFakeClient();
  const offers: string[] = [];
  // Listening begins before the updater starts, so an offer made during startup is recorded too.
  test.after(listen(UPDATES_NEW_VERSION_AVAILABLE, ({ payload }) => offers.push(payload)));
  // The policy is spread last, so `{ canInstallUpdates: false }` overrides that one default and
  // keeps the rest.
  test.after(
    startUpdater(client, {
      isDevelopmentUpdateCheckEnabled: false,
      canCheckForUpdates: true,
      canInstallUpdates: true,
      isEachUpdatesSettingConfigurable: true,
      doCheckForUpdatesOnStartup: true,
      ...policy,
    }),
  );

  return {
    ...zorbel,
    client: fake,
    /** The version of each request to open the update dialog. */
    offers,
    wait: (milliseconds = 0) => advanceClock(test, milliseconds, CLOCK_STEP_MS),
    getStatus: () => desktopStore.get(live.updateOperationStatusAtom),
    /** The title and detail of each open message box. */
    readMessageBoxes: () =>
      zorbel
        .listMessageBoxes()
        .map(({ title, detail, type }) => (type === "error" ? `${title}: ${detail}` : title)),
    async send(type: string, payload?: string): Promise<void> {
      internalDispatch({ type, payload });
      await nextTurn();
    },
    // Emits the event while the download is still pending, then resolves the latest one. A
    // download must have been started, or `at(-1)` is undefined and this throws after the event
    // went out.
    async finishDownload(version = "9.0.0"): Promise<void> {
      fake.emit("update-downloaded", { version });
      fake.downloads.at(-1)!.resolve([]);
      await nextTurn();
    },
  };
}
