/*
 * Keeps in module variables what an application tells the desktop about its badge, dock, jump
 * list, protocol links and login items, and answers later queries from that record.
 * `systemIntegration` is the application's half and writes the record. `systemIntegrationControls`
 * is the desktop's half: it reads what was asked and chooses the answers given. Both share one
 * state for the life of the process, so a control has to be set before the call whose answer it
 * should decide.
 */
import type { App, LoginItemSettings, NativeImage } from "electron";
import { quit } from "./appQuit.ts";
import { readPackageInformation } from "./paths.ts";
import { requireNotReady } from "./readiness.ts";
import { unbuilt } from "./unbuilt.ts";

/** What the application asked of the desktop around it; nothing of it leaves the process. */
const asked = {
  badgeCount: 0,
  dockBadge: "",
  dockBounces: [] as ("critical" | "informational")[],
  dockIcon: undefined as NativeImage | string | undefined,
  appUserModelId: "",
  toastActivatorCLSID: "",
  desktopName: undefined as string | undefined,
  hardwareAcceleration: true,
  jumpList: undefined as Parameters<App["setJumpList"]>[0] | undefined,
};

/**
 * Changed in place from both halves; `getLoginItemSettings` returns a shallow copy, so assigning
 * to a field of the result does not reach this record.
 */
const loginItems: LoginItemSettings = {
  openAtLogin: false,
  wasOpenedAtLogin: false,
  status: "not-registered",
  executableWillLaunchAtLogin: false,
  launchItems: [],
};

/** A machine without a desktop confirms no link registration, so the application must have another way. */
let confirmsProtocolClients = false;
/**
 * Gains entries only while `confirmsProtocolClients` is true, so with the initial false a
 * registration returns false and the later query does too.
 */
const protocolClients = new Set<string>();

let jumpListResult: ReturnType<App["setJumpList"]> = "ok";
let applicationsFolder: ApplicationsFolder = { inside: true };
let translatedFromX64 = false;

const dock = {
  bounce(type: "critical" | "informational" = "informational") {
    // `push` returns the new length, which serves as the request's number: 1 for the first bounce,
    // 2 for the second.
    return asked.dockBounces.push(type);
  },
  setBadge(text: string) {
    asked.dockBadge = text;
  },
  getBadge: () => asked.dockBadge,
  setIcon(image: NativeImage | string) {
    asked.dockIcon = image;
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
  // A getter, so the platform is looked up at each access; spreading this object would freeze the
  // value found at that moment.
  get dock() {
    return process.platform === "darwin" ? dock : undefined;
  },
  get badgeCount() {
    return asked.badgeCount;
  },
  set badgeCount(count: number) {
    asked.badgeCount = count;
  },
  getBadgeCount: () => asked.badgeCount,
  setBadgeCount(count = 0) {
    asked.badgeCount = count;
    // The count is recorded on every platform; only the return value differs.
    return process.platform !== "win32";
  },

  setDesktopName(name: string) {
    requireNotReady("app.setDesktopName()");
    asked.desktopName = name;
  },
  disableHardwareAcceleration() {
    requireNotReady("app.disableHardwareAcceleration()");
    asked.hardwareAcceleration = false;
  },
  isHardwareAccelerationEnabled: () => asked.hardwareAcceleration,

  setAppUserModelId(id: string) {
    asked.appUserModelId = id;
  },
  get toastActivatorCLSID() {
    return asked.toastActivatorCLSID;
  },
  setToastActivatorCLSID(id: string) {
    if (!/^\{?[\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12}\}?$/i.test(id)) throw new Error("Invalid CLSID format");
    // An id without the opening brace is wrapped, so the getter gives back the braced form.
    asked.toastActivatorCLSID = id.startsWith("{") ? id : `{${id}}`;
  },
  setJumpList(categories: Parameters<App["setJumpList"]>[0]) {
    asked.jumpList = categories;
    return jumpListResult;
  },

  setAsDefaultProtocolClient(protocol: string) {
    if (confirmsProtocolClients) protocolClients.add(protocol);
    return confirmsProtocolClients;
  },
  isDefaultProtocolClient: (protocol: string) => protocolClients.has(protocol),
  removeAsDefaultProtocolClient: (protocol: string) => protocolClients.delete(protocol),

  getLoginItemSettings: (): LoginItemSettings => ({ ...loginItems }),
  // An omitted `openAtLogin` counts as false, so calling with an empty object switches the login
  // start off.
  setLoginItemSettings({ openAtLogin = false, enabled = true }: Parameters<App["setLoginItemSettings"]>[0]) {
    if (process.platform === "linux") return;
    loginItems.openAtLogin = openAtLogin;
    loginItems.executableWillLaunchAtLogin = openAtLogin && enabled && process.platform === "win32";
    loginItems.status = openAtLogin ? "enabled" : "not-registered";
  },

  isInApplicationsFolder: () => applicationsFolder.inside,
  /** The hand says whether the move would work; the handler may still refuse. */
  moveToApplicationsFolder({ conflictHandler }: Parameters<App["moveToApplicationsFolder"]>[0] = {}) {
    const { conflict, failure } = applicationsFolder;
    // Without a handler a conflict does not stop the move. A refusal returns before any state
    // changes, and the application keeps running.
    if (conflict && conflictHandler && !conflictHandler(conflict)) return false;
    // Checked after the conflict, so a refused conflict returns false even when `failure` is set.
    if (failure) throw new Error(failure);
    // Replaces the whole state, which also drops `conflict` and `failure`. It comes before
    // `quit()`, so code that runs while quitting already sees the new location.
    applicationsFolder = { inside: true };
    // The copy takes over, and that one is the system's to start.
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
  /** Why a move would fail. */
  readonly failure?: string;
}

export const systemIntegrationControls = {
  // The spread is shallow: `dockBounces` is still the live array. An icon given as a path stays a
  // string, an image object becomes "image", and no icon stays undefined.
  readAsked: () => ({
    ...asked,
    desktopName: asked.desktopName ?? readPackageInformation().desktopName,
    dockIcon: typeof asked.dockIcon === "string" ? asked.dockIcon : asked.dockIcon && "image",
  }),
  setJumpListResult(result: ReturnType<App["setJumpList"]>) {
    jumpListResult = result;
  },
  /** With false, registrations made so far are lost as well. */
  confirmProtocolClients(confirm: boolean) {
    confirmsProtocolClients = confirm;
    if (!confirm) protocolClients.clear();
  },
  setLoginItems(settings: Partial<LoginItemSettings>) {
    // Merges without the platform check of `setLoginItemSettings`, so it takes effect on Linux
    // too.
    Object.assign(loginItems, settings);
  },
  setApplicationsFolder(state: ApplicationsFolder) {
    applicationsFolder = state;
  },
  /** Where the application believes that it was started from. */
  setExecutablePath(path: string) {
    process.execPath = path;
  },
  setArm64Translation(translated: boolean) {
    translatedFromX64 = translated;
  },
};
