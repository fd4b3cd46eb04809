/*
 * Builds the `app` object by joining the shared emitter, the member table below, the system
 * integration members and a list of names without an implementation here. Many calls pass straight
 * to sibling modules, which own the state for quitting, visibility, paths and readiness, so the
 * only state kept here is the user agent override.
 */
import type { EventEmitter } from "node:events";
import type { App, Menu as ElectronMenu } from "electron";
import { runSettings } from "../../settings.ts";
import { Menu } from "../menus/menu.ts";
import { withMembers } from "../shellEvents.ts";
import { systemIntegration } from "../system/systemIntegration.ts";
import { unbuilt } from "../unbuilt.ts";
import { openWindows } from "../windows/desktop.ts";
import { appEvents } from "./appEvents.ts";
import {
  activateApplication,
  isApplicationActive,
  isApplicationHidden,
  mayTakeFocus,
  setApplicationHidden,
} from "./applicationVisibility.ts";
import { exit, quit } from "./appQuit.ts";
import { relaunch } from "./appRelaunch.ts";
import { commandLine } from "./commandLine.ts";
import { gpuFeatureStatus } from "./gpu.ts";
import { getAppMetrics } from "./metrics.ts";
import { getName, getPath, readPackageInformation, setName, setPath } from "./paths.ts";
import { isReady, whenReady } from "./readiness.ts";
import {
  hasSingleInstanceLock,
  releaseSingleInstanceLock,
  requestSingleInstanceLock,
} from "./singleInstance.ts";
import { defaultUserAgent } from "./userAgent.ts";

/**
 * Undefined until the application assigns `userAgentFallback`; until then each read asks
 * `defaultUserAgent()` again. An assigned empty string is kept, because `??` replaces only null
 * and undefined.
 */
let userAgent: string | undefined;

const members = {
  commandLine,
  getName,
  setName,
  get name() {
    return getName();
  },
  set name(name: string) {
    setName(name);
  },
  getVersion: () => readPackageInformation().version ?? "",
  get isPackaged() {
    return runSettings().packaged;
  },
  get userAgentFallback() {
    return userAgent ?? defaultUserAgent();
  },
  set userAgentFallback(value: string) {
    userAgent = value;
  },

  getAppPath: () => runSettings().appPath,
  getPath: getPath as App["getPath"],
  setPath,

  // Empty before 'ready'. Afterwards a `lang` switch wins: with `--lang=de` and the languages
  // `["en-US"]` this gives "de", while `getSystemLocale` still gives "en-US". It has to be `||`
  // rather than `??`, since a missing switch reads as an empty string.
  getLocale: () => (isReady() ? commandLine.getSwitchValue("lang") || runSettings().languages[0]! : ""),
  getSystemLocale: () => runSettings().languages[0]!,
  // A copy, so that a caller who sorts or edits the list leaves the settings alone.
  getPreferredSystemLanguages: () => [...runSettings().languages],

  get applicationMenu() {
    return Menu.getApplicationMenu() as ElectronMenu | null;
  },
  set applicationMenu(menu: ElectronMenu | null) {
    Menu.setApplicationMenu(menu as Menu | null);
  },

  /** Focuses the first window that is visible and not minimised. */
  focus({ steal = false } = {}) {
    // Stealing also unhides a hidden application and marks it active. On other platforms `steal`
    // changes nothing and `mayTakeFocus` decides.
    if (steal && process.platform === "darwin") activateApplication();
    else if (!mayTakeFocus()) return;
    openWindows()
      .find((window) => window.isShown())
      ?.focus();
  },

  hide: () => setApplicationHidden(true),
  // Does not activate by itself: `hide()` made the application inactive, and `show()` leaves it
  // so. `isHidden()` turns false only in a later task.
  show: () => setApplicationHidden(false),
  isHidden: isApplicationHidden,
  isActive: isApplicationActive,

  isReady,
  whenReady,
  quit,
  exit,
  relaunch,
  requestSingleInstanceLock,
  releaseSingleInstanceLock,
  hasSingleInstanceLock,

  // A snapshot, because `setGpuStatus` changes the shared object in place.
  getGPUFeatureStatus: () => ({ ...gpuFeatureStatus }),
  getGPUInfo: async () => ({ gpuDevice: [] }),
  getAppMetrics,
};

const notBuilt = unbuilt("app", [
  "addRecentDocument",
  "clearRecentDocuments",
  "configureHostResolver",
  "configureWebAuthn",
  "disableDomainBlockingFor3DAPIs",
  "enableSandbox",
  "getAccessibilitySupportFeatures",
  "getApplicationInfoForProtocol",
  "getApplicationNameForProtocol",
  "getCurrentActivityType",
  "getFileIcon",
  "getJumpListSettings",
  "getLocaleCountryCode",
  "getRecentDocuments",
  "importCertificate",
  "invalidateCurrentActivity",
  "isAccessibilitySupportEnabled",
  "isEmojiPanelSupported",
  "isSecureKeyboardEntryEnabled",
  "resignCurrentActivity",
  "resolveProxy",
  "setAboutPanelOptions",
  "setAccessibilitySupportEnabled",
  "setAccessibilitySupportFeatures",
  "setActivationPolicy",
  "setAppLogsPath",
  "setClientCertRequestPasswordHandler",
  "setProxy",
  "setSecureKeyboardEntryEnabled",
  "setUserActivity",
  "setUserTasks",
  "showAboutPanel",
  "showEmojiPanel",
  "startAccessingSecurityScopedResource",
  "startAppShimServer",
  "stopAppShimServer",
  "updateCurrentActivity",
]);

/**
 * `satisfies` has the compiler compare the members with Electron's typing while `app` keeps its
 * own inferred type.
 */
export const app = withMembers(appEvents, members, systemIntegration, notBuilt) satisfies Omit<
  App,
  keyof EventEmitter | "accessibilitySupportEnabled"
>;
