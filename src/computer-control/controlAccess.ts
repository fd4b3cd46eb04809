/*
 * Turns computer control on, either at a hosted page's request or by the user's own choice in the
 * app. Both ways end in the same step, which obtains the system permissions and then changes the
 * setting; a page must also get the user's consent if the setting is off. They share a flag that
 * keeps them from running together, and a page's attempts are held apart by a cooldown. Since
 * dialogs can stay open for long, whether the app is closing is checked again after each one.
 */
import type { BrowserWindow, WebContents } from "electron";
import { t } from "../i18n/translate.shared.ts";
import { isTerminalActionActive } from "../lifecycle/terminalAction.ts";
import { askToAllowComputerControl } from "../rootWindow/messageBoxes.ts";
import { getLiveRootWindow } from "../rootWindow/rootWindow.ts";
import { revealWindow } from "../rootWindow/visibility.ts";
import { setIsComputerControlEnabled } from "../state/settings/settings.shared.ts";
import { isAtomPolicyLocked } from "../store/atomSync.shared.ts";
import { isActiveWorkspaceTabContents } from "../workspaceContents/workspaceContents.ts";
import { describeMissingPermissions, requestComputerControlPermissions } from "./controlPermissions.ts";
import type { ControlSession } from "./controlSession.ts";

const COMPUTER_CONTROL_ACCESS_PROMPT_COOLDOWN_MS = 15_000;

/**
 * `error` is a translated text for the user. `canceled` stands for a refusal, but also for a
 * missing window or a requester that is no longer the active tab. A failure with neither means
 * that the app began to close meanwhile.
 */
export interface AccessOutcome {
  readonly success: boolean;
  readonly canceled?: boolean;
  readonly error?: string;
}

const fail = (error: string): AccessOutcome => ({ success: false, error });

/** The two ways to turn computer control on. Only one of them runs at a time. */
export function createControlAccess(session: ControlSession) {
  // A time on the `performance.now()` clock, which changes to the system time do not affect. Zero
  // means no cooldown.
  let computerControlAccessPromptCooldownUntil = 0;
  let nativeControlSetupPending = false;
  let computerControlAccessRequest: Promise<AccessOutcome> | undefined;

  const isClosing = () => session.isComputerControlShutdownPending || isTerminalActionActive();
  /** An administrator has decided, so there is nothing to ask the user. */
  const isLockedOff = () => isAtomPolicyLocked("isComputerControlEnabled") && !session.isEnabled();

  // Does not look at the flag itself, so callers check it first, with no wait in between. The flag
  // is cleared even if a dialog throws; left set, it would block both ways for good.
  async function runSetup<Result>(setUp: () => Promise<Result>): Promise<Result> {
    nativeControlSetupPending = true;
    try {
      return await setUp();
    } finally {
      nativeControlSetupPending = false;
    }
  }

  async function askForPermissionsAndEnable(window: BrowserWindow): Promise<AccessOutcome> {
    const isGranted = await requestComputerControlPermissions(window);
    if (isClosing()) return { success: false };
    if (!isGranted) return fail(describeMissingPermissions());
    // Only reached with all permissions granted, so a refusal leaves the setting as it was.
    setIsComputerControlEnabled(true);
    return { success: true };
  }

  async function askUser(requester: WebContents): Promise<AccessOutcome> {
    const window = getLiveRootWindow();
    const confirmComputerControl = (parent: BrowserWindow) => {
      if (!isActiveWorkspaceTabContents(requester)) return false;
      revealWindow(parent);
      return askToAllowComputerControl(parent);
    };
    // If the setting is already on, only permissions can be lacking, and the user is not asked for
    // consent again.
    if (!window || !(session.isEnabled() || (await confirmComputerControl(window))))
      return { success: false, canceled: true };
    return isClosing() ? { success: false } : askForPermissionsAndEnable(window);
  }

  async function runAccessRequest(requester: WebContents): Promise<AccessOutcome> {
    if (isClosing()) return fail(t("computerControl.accessError.closing"));
    // Comes before the cooldown, so a page whose access already works gets its success at any
    // time.
    if (session.isReady()) return { success: true };
    if (isLockedOff()) return fail(t("computerControl.actionFailed"));
    if (performance.now() < computerControlAccessPromptCooldownUntil)
      return fail(t("computerControl.accessError.cooldown"));
    // Checked before the cooldown starts: a request refused because of the other way costs the
    // page no waiting time.
    if (nativeControlSetupPending) return fail(t("computerControl.accessError.inProgress"));
    // Set before the dialog opens, so the 15 s count from there. A refusal or an error leaves it
    // running, and only success resets it.
    computerControlAccessPromptCooldownUntil = performance.now() + COMPUTER_CONTROL_ACCESS_PROMPT_COOLDOWN_MS;
    const outcome = await runSetup(() => askUser(requester));
    if (outcome.success) computerControlAccessPromptCooldownUntil = 0;
    return outcome;
  }

  return {
    /** Handles a hosted page's request. Concurrent requests share one dialog. */
    request(requester: WebContents): Promise<AccessOutcome> {
      // A second page that asks while the dialog is open gets the answer given to the first.
      // Clearing the promise in `finally` lets a later request start anew, also after an error.
      computerControlAccessRequest ??= runAccessRequest(requester).finally(() => {
        computerControlAccessRequest = undefined;
      });
      return computerControlAccessRequest;
    },

    /** For the tray and the toolbar's menu, where choosing the item is the consent. */
    async enableComputerControl(): Promise<boolean> {
      const window = getLiveRootWindow();
      // Refusals are a plain false here, and the page's cooldown neither applies nor changes.
      if (nativeControlSetupPending || isClosing() || isLockedOff() || !window) return false;
      revealWindow(window);
      return (await runSetup(() => askForPermissionsAndEnable(window))).success;
    },
  };
}
