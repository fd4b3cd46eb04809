import { isRecent } from "../../lang/time.shared.ts";
import {
  getAppUserModelId,
  runWindowsSystemTool,
  WINDOWS_POWERSHELL_QUERY_TIMEOUT_MS,
} from "../windowsSystem.ts";
import { runWindowsHelper, type WindowsHelperAnswer } from "./windowsHelper.ts";

const FOCUS_ASSIST_ALARMS_ONLY = 2;
/** `QUNS_RUNNING_D3D_FULL_SCREEN` and `QUNS_PRESENTATION_MODE`. */
const CALL_QUIET_NOTIFICATION_STATES = [3, 4];
const QUIET_STATE_MAX_AGE_MS = 30_000;

const TOAST_POLICY_KEY = "HKCU\\Software\\Policies\\Microsoft\\Windows\\CurrentVersion\\PushNotifications";
const TOAST_POLICY_VALUE = "NoToastApplicationNotification";
const TOAST_POLICY_IS_ON = new RegExp(`${TOAST_POLICY_VALUE}\\s+REG_DWORD\\s+0x0*1\\b`, "i");
const TOAST_POLICY_MAX_BYTES = 65_536;

interface WindowsNotificationState {
  /** True if calls must not ring: a full-screen game, presentation mode, or Focus Assist on alarms only. */
  readonly isQuietForCalls: boolean;
  readonly areToastsBlocked: boolean;
}

let quietForCalls: { readonly value: boolean; readonly readAt: number } | undefined;
let readInFlight: Promise<WindowsNotificationState | undefined> | undefined;
let toastPolicy: Promise<boolean> | undefined;
let toastsBlocked = false;

function readToastPolicyOnce(): Promise<boolean> {
  toastPolicy ??= readToastPolicy().catch(() => false);
  return toastPolicy;
}

/** Also rejects if the policy is not set, because reg.exe fails on a missing value. */
async function readToastPolicy(): Promise<boolean> {
  const output = await runWindowsSystemTool(
    "reg.exe",
    ["query", TOAST_POLICY_KEY, "/v", TOAST_POLICY_VALUE],
    {
      maxBuffer: TOAST_POLICY_MAX_BYTES,
      timeout: WINDOWS_POWERSHELL_QUERY_TIMEOUT_MS,
    },
  );
  return TOAST_POLICY_IS_ON.test(output);
}

function getNotificationStateCommand(): string[] {
  if (process.windowsStore) return ["notification-state"];
  return ["notification-state", getAppUserModelId()];
}

async function queryWindowsNotificationState(): Promise<WindowsNotificationState | undefined> {
  const [answer, isBlockedByPolicy] = await Promise.all([
    runWindowsHelper(getNotificationStateCommand()),
    readToastPolicyOnce(),
  ]);
  if (!answer) return isBlockedByPolicy ? { isQuietForCalls: false, areToastsBlocked: true } : undefined;
  const isQuietForCalls = isQuiet(answer);
  quietForCalls = { value: isQuietForCalls, readAt: Date.now() };
  return {
    isQuietForCalls,
    areToastsBlocked:
      isBlockedByPolicy || answer.toastsEnabled === false || answer.appToastsEnabled === false,
  };
}

function isQuiet({ focusAssist, quns }: WindowsHelperAnswer): boolean {
  return focusAssist === FOCUS_ASSIST_ALARMS_ONLY || CALL_QUIET_NOTIFICATION_STATES.includes(Number(quns));
}

export function readWindowsNotificationState(): Promise<WindowsNotificationState | undefined> {
  if (process.platform !== "win32") return Promise.resolve(undefined);
  readInFlight ??= queryWindowsNotificationState().finally(() => {
    readInFlight = undefined;
  });
  return readInFlight;
}

/** Returns the cached value, or undefined if there is none newer than `QUIET_STATE_MAX_AGE_MS`. */
export function getRecentOsQuietForCalls(): boolean | undefined {
  return quietForCalls && isRecent(quietForCalls.readAt, QUIET_STATE_MAX_AGE_MS)
    ? quietForCalls.value
    : undefined;
}

export async function isOsQuietForCalls(): Promise<boolean> {
  return getRecentOsQuietForCalls() ?? (await readWindowsNotificationState())?.isQuietForCalls ?? false;
}

export function areOsToastsBlocked(): boolean {
  return toastsBlocked;
}

export async function refreshOsToastPermission(): Promise<void> {
  const state = await readWindowsNotificationState();
  if (state) toastsBlocked = state.areToastsBlocked;
}
