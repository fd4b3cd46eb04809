import type { TestContext } from "node:test";
import { setImmediate as settle } from "node:timers/promises";
import { fileURLToPath } from "node:url";
import { app, nativeTheme } from "electron";
import { controls } from "../../runtime/shell/controls.ts";
import { nativeWindow } from "../../runtime/shell/windows/nativeWindow.ts";
import type { Server } from "../servers/server.shared.ts";
import { freshModules } from "./freshModules.ts";
import type { BrowserWindow } from "./testElectron.ts";
import { useNewProfile } from "./testLaunch.ts";

export { controls, settle };

async function loadApplication() {
  const load = freshModules(import.meta.url, { electron: import.meta.resolve("./testElectron.ts") });
  return {
    load,
    ...(await load<typeof import("../lifecycle/closeGate.ts")>("../lifecycle/closeGate.ts")),
    ...(await load<typeof import("../lifecycle/terminalAction.ts")>("../lifecycle/terminalAction.ts")),
    ...(await load<typeof import("../i18n/translate.shared.ts")>("../i18n/translate.shared.ts")),
    ...(await load<typeof import("../logging/logger.shared.ts")>("../logging/logger.shared.ts")),
    ...(await load<typeof import("../state/live/captureState.ts")>("../state/live/captureState.ts")),
    ...(await load<typeof import("../state/settings/currentView.shared.ts")>(
      "../state/settings/currentView.shared.ts",
    )),
    ...(await load<typeof import("../platform/loginItemLaunch.ts")>("../platform/loginItemLaunch.ts")),
    ...(await load<typeof import("../platform/windowPresence.ts")>("../platform/windowPresence.ts")),
    ...(await load<typeof import("../state/settings/settings.shared.ts")>(
      "../state/settings/settings.shared.ts",
    )),
    ...(await load<typeof import("../store/store.shared.ts")>("../store/store.shared.ts")),
    ...(await load<typeof import("../rootWindow/activeTrayIcon.ts")>("../rootWindow/activeTrayIcon.ts")),
    ...(await load<typeof import("../rootWindow/launchSplash/launchSplashView.ts")>(
      "../rootWindow/launchSplash/launchSplashView.ts",
    )),
    ...(await load<typeof import("../rootWindow/chrome.ts")>("../rootWindow/chrome.ts")),
    ...(await load<typeof import("../rootWindow/createRootWindow.ts")>("../rootWindow/createRootWindow.ts")),
    ...(await load<typeof import("../rootWindow/showRootWindow.ts")>("../rootWindow/showRootWindow.ts")),
    ...(await load<typeof import("../rootWindow/visibility.ts")>("../rootWindow/visibility.ts")),
    ...(await load<typeof import("../rootWindow/windowState.ts")>("../rootWindow/windowState.ts")),
  };
}

function mockSystem(test: TestContext, platform: NodeJS.Platform, version: string): void {
  const before = process.platform;
  Object.defineProperty(process, "platform", { value: platform });
  test.mock.method(process, "getSystemVersion", () => version);
  test.mock.method(app, "getAppPath", () => fileURLToPath(new URL("../../dist", import.meta.url)));
  // biome-ignore lint/correctness/useHookAtTopLevel: not a React hook
  useNewProfile(test);
  test.after(() => {
    Object.defineProperty(process, "platform", { value: before });
    app.removeAllListeners("before-quit");
    app.commandLine.removeSwitch("start-hidden");
    nativeTheme.removeAllListeners();
    controls.theme.set({ dark: false, highContrast: false, reducedTransparency: false });
    controls.windows.setFullScreenDelay(0);
    for (const { id } of controls.messageBoxes.list()) controls.messageBoxes.answer(id, {});
  });
}

/** Loads fresh module instances and creates the root window, still hidden, with mocked timers. */
export async function createTestRootWindow(
  test: TestContext,
  platform: NodeJS.Platform = "linux",
  systemVersion = "10.0.22621",
) {
  mockSystem(test, platform, systemVersion);
  const zorbel = await loadApplication();
  await zorbel.setUpTranslator();
  zorbel.markStoreReady();
  const log: string[] = [];
  zorbel.registerLoggerSink({ onLog: (_level, _scope, values) => log.push(JSON.stringify(values)) });
  test.mock.timers.enable({ apis: ["setTimeout", "setInterval", "Date"] });
  test.mock.method(performance, "now", Date.now);
  const quit = test.mock.method(app, "quit", () => {}).mock;
  const relaunchApp = test.mock.fn(async () => true);

  const window = zorbel.createRootWindow({ relaunchApp });
  const page = (window as unknown as BrowserWindow).webContents;
  test.after(() => window.isDestroyed() || window.destroy());

  async function finishDocument(): Promise<void> {
    await settle();
    page.emit("dom-ready");
    page.loads.at(-1)!.resolve(undefined);
    await settle();
  }

  async function finishLoad(): Promise<void> {
    await finishDocument();
    page.ipc.emit("root-window/renderer-ready", {});
    await settle();
  }

  return {
    ...zorbel,
    window,
    page,
    looks: nativeWindow(window).looks,
    quit,
    relaunch: relaunchApp.mock,
    countLogged: (text: string) => log.filter((line) => line.includes(text)).length,
    readStoredState: () => zorbel.desktopStore.get(zorbel.rootWindowStateAtom),
    setServers: (...servers: Server[]) =>
      zorbel.desktopStore.set(zorbel.rootStateAtom, { ...zorbel.INITIAL_STATE, servers }),
    finishDocument,
    finishLoad,
    async show(): Promise<void> {
      await Promise.all([zorbel.showRootWindow(), finishLoad()]);
    },
    async advanceTime(milliseconds: number): Promise<void> {
      await settle();
      test.mock.timers.tick(milliseconds);
      await settle();
    },
  };
}

export type TestRootWindow = Awaited<ReturnType<typeof createTestRootWindow>>;
