import { EventEmitter } from "node:events";
import type { TestContext } from "node:test";
import { setImmediate as nextTurn } from "node:timers/promises";
import { app, type BrowserWindow, powerMonitor } from "electron";
import { becomeReady } from "../../runtime/shell/application/readiness.ts";
import { messageBoxControls } from "../../runtime/shell/dialogs/messageBoxRegistry.ts";
import { mainI18n } from "../i18n/mainI18n.ts";
import { registerLoggerSink } from "../logging/logger.shared.ts";
import { NO_SCREEN_SHARING, publishNativeScreenSharingState } from "../state/live/captureState.ts";
import { APP_TERMINAL_DRAIN_STARTED } from "../store/actions.shared.ts";
import { listen, markStoreReady } from "../store/store.shared.ts";
import { advanceClock } from "./advanceClock.ts";
import { freshModules } from "./freshModules.ts";

/*
 * Support for shutdown tests. A process shuts down only once, so each test gets fresh instances of these
 * modules, mocked timers, and recording mocks of `app.quit`, `app.exit` and `app.relaunch`.
 */
const MODULES_WITH_SHUTDOWN_STATE = /\/src\/((app|lifecycle|updates)\/.+|rootWindow\/visibility)\.ts$/;

becomeReady();
mainI18n.setUp();
markStoreReady();

const CLOCK_STEP_MS = 100;

let cleanUpPrevious = () => {};

async function loadModules() {
  const load = freshModules(import.meta.url, { only: MODULES_WITH_SHUTDOWN_STATE });
  return {
    load,
    ...(await load<typeof import("../app/quit/quit.ts")>("../app/quit/quit.ts")),
    ...(await load<typeof import("../app/startup/bootstrap.ts")>("../app/startup/bootstrap.ts")),
    ...(await load<typeof import("../lifecycle/relaunch.ts")>("../lifecycle/relaunch.ts")),
    ...(await load<typeof import("../lifecycle/terminalAction.ts")>("../lifecycle/terminalAction.ts")),
    ...(await load<typeof import("../lifecycle/pendingLaunchIntent.ts")>(
      "../lifecycle/pendingLaunchIntent.ts",
    )),
  };
}

/** Emits an event and returns true if a listener called `preventDefault`. */
function emitVetoable(source: EventEmitter, name: string): boolean {
  let isVetoed = false;
  source.emit(name, {
    preventDefault() {
      isVetoed = true;
    },
  });
  return isVetoed;
}

function mockAppExit({ mock }: TestContext) {
  const platform = {
    /** The first call that would have ended the process, and its time. */
    end: undefined as { readonly by: string; readonly at: number } | undefined,
    /** The `args` of each `app.relaunch` call. */
    relaunches: [] as (string[] | undefined)[],
  };
  const end = (by: string) => {
    platform.end ??= { by, at: Date.now() };
  };
  mock.method(app, "quit", () => emitVetoable(app, "before-quit") || end("quit"));
  mock.method(app, "exit", (code = 0) => end(`exit ${code}`));
  mock.method(app, "relaunch", (options?: Electron.RelaunchOptions) =>
    platform.relaunches.push(options?.args),
  );
  return platform;
}

export async function startTestProcess(test: TestContext) {
  cleanUpPrevious();
  test.mock.reset();
  const modules = await loadModules();
  modules.clearPendingLaunchIntent();
  test.mock.timers.enable({ apis: ["setTimeout", "Date"], now: 0 });
  test.mock.method(performance, "now", () => Date.now());
  for (const level of ["log", "warn", "error"] as const) test.mock.method(console, level, () => {});

  const log: string[] = [];
  let drains = 0;
  const undos = [
    registerLoggerSink({ onLog: (_level, _scope, [text]) => log.push(String(text)) }),
    listen(APP_TERMINAL_DRAIN_STARTED, () => {
      drains += 1;
    }),
  ];
  cleanUpPrevious = () => {
    for (const undo of undos) undo();
    for (const name of ["before-quit", "child-process-gone", "gpu-info-update", "session-created"]) {
      app.removeAllListeners(name);
    }
    powerMonitor.removeAllListeners();
    publishNativeScreenSharingState(NO_SCREEN_SHARING);
    for (const { id } of messageBoxControls.list()) messageBoxControls.answer(id, {});
  };

  /** Only used to emit Windows session events. */
  const window = new EventEmitter() as BrowserWindow;

  return {
    ...modules,
    log,
    window,
    platform: mockAppExit(test),
    countDrains: () => drains,
    listMessageBoxes: messageBoxControls.list,

    ownShutdown({ didHandOff = true } = {}) {
      modules.bootstrapState.didHandOff = didHandOff;
      modules.installShutdownOwnership(window);
    },
    /** Starts a task that blocks the shutdown drain until the returned function is called. */
    holdDrain(): () => void {
      const { promise, resolve } = Promise.withResolvers<void>();
      modules.bootstrapState.activeBootstrapIntegrityTask = promise;
      return resolve;
    },
    setInCall: (isInCall: boolean) =>
      publishNativeScreenSharingState({ ...NO_SCREEN_SHARING, isSharing: isInCall }),
    /** Emits `powerMonitor` 'shutdown'. Returns true if a listener asked the OS to wait. */
    endSession: () => emitVetoable(powerMonitor, "shutdown"),
    async answerMessageBox(button: number) {
      const [box] = messageBoxControls.list();
      if (box) messageBoxControls.answer(box.id, { button });
      await nextTurn();
    },
    advanceTime: (milliseconds = 0) => advanceClock(test, milliseconds, CLOCK_STEP_MS),
  };
}

/** Overrides properties of `process` for the duration of one test. */
export function mockProcess(
  test: TestContext,
  changes: Partial<Pick<NodeJS.Process, "platform" | "execPath" | "argv" | "env">>,
): void {
  for (const [name, value] of Object.entries(changes))
    test.mock.property(process, name as "argv", value as never);
}
