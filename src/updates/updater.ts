/*
 * Builds the updater from its parts and connects them to the update client, the store's user
 * actions and the end of the application. `createUpdater` creates the parts around one shared
 * `UpdaterState`, `listenToClient` forwards the client's events to them, and `listenToUser` does
 * the same for dialog and menu actions. `startUpdater` connects everything first and only then
 * restores the reminder and schedules checks, because their results arrive through those
 * listeners. Both event paths test whether the updater is still available, so most late events
 * have no effect.
 */
import { app } from "electron";
import { combineUndos, type Undo } from "../lang/undo.shared.ts";
import { setConfirmedQuitUpdateInstaller } from "../lifecycle/terminalAction.ts";
import { createLogger } from "../logging/logger.shared.ts";
import { setUpdateOperationStatus } from "../state/live/updateStatus.shared.ts";
import type { ActionOf } from "../store/actionPayloads.shared.ts";
import {
  APP_TERMINAL_DRAIN_STARTED,
  UPDATE_DIALOG_CANCEL_DOWNLOAD_CLICKED,
  UPDATE_DIALOG_DISMISSED,
  UPDATE_DIALOG_INSTALL_BUTTON_CLICKED,
  UPDATE_DIALOG_REMIND_UPDATE_LATER_CLICKED,
  UPDATE_DIALOG_SKIP_UPDATE_CLICKED,
  UPDATES_CHECK_FOR_UPDATES_REQUESTED,
  UPDATES_RESTART_TO_UPDATE_REQUESTED,
  WORKSPACE_VIEW_SCREEN_SHARING_SOURCE_RESPONDED,
} from "../store/actions.shared.ts";
import { listen } from "../store/store.shared.ts";
import { scheduleArm64BuildOffer } from "./arm64Offer.ts";
import { InstallPrompts } from "./install/installPrompts.ts";
import { createInstallRequestHandler } from "./install/installRequest.ts";
import { UpdateInstaller } from "./install/updateInstall.ts";
import { UpdateChecks } from "./updateChecks.ts";
import type { UpdateClient } from "./updateClient.ts";
import type { UpdatePolicy } from "./updateConfiguration.ts";
import { CheckDialogs, dispatchUpdateError, replaceUpdateStatus } from "./updateDialogs.ts";
import { UpdateDownloader } from "./updateDownload.ts";
import { createUpdateOffers } from "./updateOffers.ts";
import { UpdateReminder } from "./updateReminder.ts";
import { UpdaterState } from "./updaterState.ts";

const logger = createLogger("updates");

type Updater = ReturnType<typeof createUpdater>;

/** Connects the updater to the client, the store and the shutdown. It stops by itself when the app quits. */
export function startUpdater(client: UpdateClient, policy: UpdatePolicy): Undo {
  const updater = createUpdater(new UpdaterState(client, policy));
  const { state, installer, reminder, checks } = updater;
  // Reached from the drain action, from "will-quit" and from the returned undo, so it may run more
  // than once.
  const shutDown = () => state.beginUpdaterShutdown();

  listenToClient(updater);
  setConfirmedQuitUpdateInstaller(() => installer.installOnConfirmedQuit());
  const disconnect = combineUndos(
    () => setConfirmedQuitUpdateInstaller(undefined),
    listen(APP_TERMINAL_DRAIN_STARTED, shutDown),
    listenToUser(updater),
  );
  // Ties the listeners and the quit hook to the stop signal, so each way of stopping removes them.
  state.stopped.addEventListener("abort", disconnect);
  const onWillQuit = () => {
    shutDown();
    installer.forgetHandoff();
  };
  app.once("will-quit", onWillQuit);

  // An overdue reminder is armed with no delay, so its check can follow almost immediately.
  reminder.restorePersistedReminderState();
  checks.scheduleAutomaticChecks();
  scheduleArm64BuildOffer(state.stopped);
  // Removes the quit handler too, so that a stopped updater is not called again when the
  // application quits.
  return combineUndos(shutDown, () => app.off("will-quit", onWillQuit));
}

function createUpdater(state: UpdaterState) {
  const dialogs = new CheckDialogs(state);
  // The reminder and the checks need each other. The arrow function looks up `checks` when a
  // reminder fires, which works because the constructor only stores it; calling it there would
  // throw, as `checks` is not yet initialized. The written types keep TypeScript from inferring in
  // a circle.
  const reminder = new UpdateReminder(state, (): Promise<void> => checks.runUpdateCheck("remind-later"));
  const checks: UpdateChecks = new UpdateChecks(state, reminder, dialogs);
  const installer = new UpdateInstaller(state);
  const prompts = new InstallPrompts(state, installer);
  // Runs for every staged update. The reminder has served its purpose by then, but a download the
  // user never saw does not prompt here; `restoreStagedUpdate` does that itself after a manual
  // check.
  const downloader = new UpdateDownloader(state, ({ shouldPrompt }) => {
    reminder.clearUpdateReminder();
    if (shouldPrompt) prompts.promptWhenSafe();
  });
  const parts = { state, dialogs, reminder, checks, installer, prompts, downloader };
  return { ...parts, offers: createUpdateOffers(parts), requestInstall: createInstallRequestHandler(parts) };
}

function listenToClient({ state, offers, downloader, installer }: Updater): void {
  const { events } = state.client;
  // An event that arrives too late is dropped. Only a leftover "checking" status is reset, so the
  // interface does not seem to check forever.
  const ifAvailable = (handle: () => void) =>
    state.isUpdaterUnavailable() ? replaceUpdateStatus("checking", "idle") : handle();

  events.on("checking-for-update", () =>
    ifAvailable(() => {
      logger.info("checking-for-update event");
      setUpdateOperationStatus("checking");
    }),
  );
  events.on("update-available", ({ version }) => ifAvailable(() => offers.handleUpdateAvailable(version)));
  events.on("update-not-available", () => ifAvailable(offers.handleUpdateNotAvailable));
  // Needs no availability test of its own, because `handleProgress` ignores progress without an
  // active download.
  events.on("download-progress", ({ percent }) => downloader.handleProgress(percent));
  events.on("update-downloaded", ({ version }) => ifAvailable(() => downloader.handleDownloaded(version)));
  // A failed check or download also rejects its promise, and is handled there.
  events.on("error", (error) => {
    logger.warn("update client error", error.message);
    // The installer is asked first, even when the updater is unavailable, since the error may
    // belong to an installation it has started.
    if (!installer.handleClientError(error) && state.isUpdaterUnavailable())
      replaceUpdateStatus("checking", "idle");
  });
}

function listenToUser({ state, offers, reminder, prompts, requestInstall }: Updater): Undo {
  const on = <Type extends string>(type: Type, handle: (action: ActionOf<Type>) => unknown) =>
    listen(type, (action) => {
      if (state.isUpdaterUnavailable()) return;
      // `Promise.try` leads both thrown errors and rejected promises to the same handler, so one
      // failing action neither breaks the store's dispatch nor goes unlogged.
      Promise.try(handle, action).catch((error) => {
        logger.error(`${type} listener threw`, error);
        // Tested again because the action may have been running while the updater stopped.
        if (!state.isUpdaterUnavailable()) dispatchUpdateError(error);
      });
    });

  return combineUndos(
    on(UPDATES_CHECK_FOR_UPDATES_REQUESTED, offers.handleCheckRequest),
    on(UPDATE_DIALOG_SKIP_UPDATE_CLICKED, ({ payload }) => offers.skip(payload)),
    on(UPDATE_DIALOG_REMIND_UPDATE_LATER_CLICKED, offers.remindLater),
    on(UPDATE_DIALOG_DISMISSED, offers.recordDismissal),
    on(WORKSPACE_VIEW_SCREEN_SHARING_SOURCE_RESPONDED, ({ payload }) => {
      // Without a payload no source was chosen, so no share is about to start and the offer need
      // not wait.
      if (payload) offers.postponeWaitingOffer();
    }),
    on(UPDATE_DIALOG_INSTALL_BUTTON_CLICKED, requestInstall),
    on(UPDATE_DIALOG_CANCEL_DOWNLOAD_CLICKED, () => {
      // A silent download cannot be cancelled from the dialog. It ends by itself or with the
      // updater.
      if (state.activeDownload?.shouldPrompt) state.activeDownload.cancel();
    }),
    on(UPDATES_RESTART_TO_UPDATE_REQUESTED, () => {
      // A request without a staged update is ignored, and the reminder is left alone.
      if (!state.stagedUpdateVersion) return;
      reminder.clearUpdateReminder();
      prompts.restartToUpdate();
    }),
  );
}
