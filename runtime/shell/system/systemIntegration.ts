/*
 * Simulates the parts of Electron's `app` that touch the desktop: dock, badge, jump list, protocol
 * handlers, login items and the macOS applications folder. Calls on `systemIntegration` store what
 * the application asked for, and `systemIntegrationControls` reads that record back or sets the
 * outcome that later calls report. Both sides share the variables of this module, so a control
 * takes effect on the next call.
 */
import type { App, LoginItemSettings, NativeImage } from "electron";
import { quit } from "../application/appQuit.ts";
import { readPackageInformation } from "../application/paths.ts";
import { requireNotReady } from "../application/readiness.ts";
import { unbuilt } from "../unbuilt.ts";

/** Records the application's desktop integration calls. None of them reaches the real OS. */
const requested = {
  badgeCount: 0,
  dockBadge: "",
  dockBounces: [] as ("critical" | "informational")[],
  dockIcon: undefined as NativeImage | string | undefined,
  appUserModelId: "",
  toastActivatorCLSID: "",
  desktopName: undefined as string | undefined,
  hardwareAcceleration: true,
  jumpList: undefined as Parameters<App["setJumpList"]>[0] | undefined,
  loginItemArguments: [] as string[],
};

/**
 * Read when an item is registered, so a change does not alter the status of an existing login
 * item.
 */
let statusOfNewLoginItem: LoginItemSettings["status"] = "enabled";

const loginItems: LoginItemSettings = {
  openAtLogin: false,
  wasOpenedAtLogin: false,
  status: "not-registered",
  executableWillLaunchAtLogin: false,
  launchItems: [],
};

/** Protocol registration fails by default, as on a machine with no desktop environment. */
let confirmsProtocolClients = false;
/**
 * Stays empty while `confirmsProtocolClients` is false, since nothing is added then and switching
 * it off clears the set.
 */
const protocolClients = new Set<string>();

let jumpListResult: ReturnType<App["setJumpList"]> = "ok";
let applicationsFolder: ApplicationsFolder = { inside: true };
let translatedFromX64 = false;

/**
 * Resolved on each read: a name set by the application comes first, then the one in the package
 * information.
 */
const getDesktopName = () => requested.desktopName ?? readPackageInformation().desktopName ?? "";

const dock = {
  bounce(type: "critical" | "informational" = "informational") {
    // The new length of the list serves as the request id, so the first bounce returns 1 and the
    // second 2.
    return requested.dockBounces.push(type);
  },
  setBadge(text: string) {
    requested.dockBadge = text;
  },
  getBadge: () => requested.dockBadge,
  setIcon(image: NativeImage | string) {
    requested.dockIcon = image;
  },
  ...unbuilt("app.dock", [
    "cancelBounce",
    "downloadFinished",
    "getMenu",
    "hide",
    "isVisible",
    "setMenu",
    "show",
  ]),
};

export const systemIntegration = {
  get dock() {
    // Undefined on other platforms, as in Electron, so callers there need `app.dock?.`.
    return process.platform === "darwin" ? dock : undefined;
  },
  get badgeCount() {
    return requested.badgeCount;
  },
  set badgeCount(count: number) {
    requested.badgeCount = count;
  },
  getBadgeCount: () => requested.badgeCount,
  setBadgeCount(count = 0) {
    requested.badgeCount = count;
    // The count is recorded on Windows too, although the call reports failure there.
    return process.platform !== "win32";
  },

  setDesktopName(name: string) {
    requireNotReady("app.setDesktopName()");
    requested.desktopName = name;
  },
  disableHardwareAcceleration() {
    requireNotReady("app.disableHardwareAcceleration()");
    requested.hardwareAcceleration = false;
  },
  isHardwareAccelerationEnabled: () => requested.hardwareAcceleration,

  setAppUserModelId(id: string) {
    requested.appUserModelId = id;
  },
  get toastActivatorCLSID() {
    return requested.toastActivatorCLSID;
  },
  setToastActivatorCLSID(id: string) {
    if (!/^\{?[\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12}\}?$/i.test(id)) throw new Error("Invalid CLSID format");
    // An id given without braces gets them here, so both spellings read back the same.
    requested.toastActivatorCLSID = id.startsWith("{") ? id : `{${id}}`;
  },
  setJumpList(categories: Parameters<App["setJumpList"]>[0]) {
    requested.jumpList = categories;
    return jumpListResult;
  },

  setAsDefaultProtocolClient(protocol: string) {
    if (confirmsProtocolClients) protocolClients.add(protocol);
    return confirmsProtocolClients;
  },
  isDefaultProtocolClient: (protocol: string) => protocolClients.has(protocol),
  removeAsDefaultProtocolClient: (protocol: string) => protocolClients.delete(protocol),

  /** On Windows, `openAtLogin` is true only if `args` are the ones that were registered. */
  getLoginItemSettings({ args = [] }: { args?: string[] } = {}): LoginItemSettings {
    // After registering with `["--hidden"]`, a Windows query without `args` compares "" with
    // "--hidden" and reports `openAtLogin` as false. The other fields are returned as stored.
    const isSameCommand = process.platform !== "win32" || args.join() === requested.loginItemArguments.join();
    return { ...loginItems, openAtLogin: loginItems.openAtLogin && isSameCommand };
  },
  setLoginItemSettings(settings: Parameters<App["setLoginItemSettings"]>[0]) {
    const { openAtLogin = false, enabled = true, args = [] } = settings;
    // On Linux the call changes nothing, so queries keep returning the earlier state.
    if (process.platform === "linux") return;
    loginItems.openAtLogin = openAtLogin;
    // On Windows, `enabled: false` keeps the item registered, with `openAtLogin` true, but this
    // becomes false.
    loginItems.executableWillLaunchAtLogin = openAtLogin && enabled && process.platform === "win32";
    loginItems.status = openAtLogin ? statusOfNewLoginItem : "not-registered";
    requested.loginItemArguments = args;
  },

  isInApplicationsFolder: () => applicationsFolder.inside,
  /** The `setApplicationsFolder` control decides the outcome, but `conflictHandler` can still cancel. */
  moveToApplicationsFolder({ conflictHandler }: Parameters<App["moveToApplicationsFolder"]>[0] = {}) {
    const { conflict, failure } = applicationsFolder;
    // The handler is asked before the failure is considered, so a cancelled move returns false and
    // neither throws nor quits. Without a handler, a conflict does not stop the move.
    if (conflict && conflictHandler && !conflictHandler(conflict)) return false;
    if (failure) throw new Error(failure);
    // Replacing the whole state also drops `conflict`, so a later move meets no conflict.
    applicationsFolder = { inside: true };
    // On macOS the moved copy is launched next. The stand-in only quits.
    quit();
    return true;
  },
  get runningUnderARM64Translation() {
    return translatedFromX64;
  },
};

interface ApplicationsFolder {
  readonly inside: boolean;
  readonly conflict?: "exists" | "existsAndRunning";
  /** The error message that a move throws. */
  readonly failure?: string;
}

export const systemIntegrationControls = {
  // The later keys override the spread ones. An icon given as a path is returned as it is, an
  // image object becomes the word "image", and an unset icon stays undefined.
  readRequested: () => ({
    ...requested,
    desktopName: getDesktopName(),
    dockIcon: typeof requested.dockIcon === "string" ? requested.dockIcon : requested.dockIcon && "image",
  }),
  setJumpListResult(result: ReturnType<App["setJumpList"]>) {
    jumpListResult = result;
  },
  /** Sets whether `setAsDefaultProtocolClient` succeeds. False also clears existing registrations. */
  confirmProtocolClients(confirm: boolean) {
    confirmsProtocolClients = confirm;
    if (!confirm) protocolClients.clear();
  },
  setLoginItems(settings: Partial<LoginItemSettings>) {
    // Merges only the given fields and derives nothing from them: setting `openAtLogin` here
    // leaves `status` as it was. Unlike `setLoginItemSettings`, it also works on Linux.
    Object.assign(loginItems, settings);
  },
  /** Sets the status that macOS gives a login item when it is registered. */
  setStatusOfNewLoginItem(status: LoginItemSettings["status"]) {
    statusOfNewLoginItem = status;
  },
  setApplicationsFolder(state: ApplicationsFolder) {
    applicationsFolder = state;
  },
  /** Overrides `process.execPath` to simulate a different install location. */
  setExecutablePath(path: string) {
    // This changes the real property for the whole process, and nothing here restores it.
    process.execPath = path;
  },
  setArm64Translation(translated: boolean) {
    translatedFromX64 = translated;
  },
};
