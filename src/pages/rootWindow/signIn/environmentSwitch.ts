/*
 * Moves the page to another root domain, from the typed text to the stored setting. `switchTo`
 * normalizes the text, asks for confirmation if there is something to sign out, and hands over to
 * `changeRootDomain`; progress and errors go into `state`. The domain is stored only after the
 * main process has signed out, so a failed sign-out leaves the old domain in force.
 */
import { t } from "../../../i18n/translate.shared.ts";
import { createLogger } from "../../../logging/logger.shared.ts";
import { normalizePalvixRootDomain } from "../../../servers/serviceHosts.shared.ts";
import { PALVIX_LOGOUT_ALL, PALVIX_SET_ROOT_DOMAIN } from "../../../store/actions.shared.ts";
import { dispatchLocal } from "../../../store/pageStore.shared.ts";
import { getState, select } from "../../../store/store.shared.ts";
import { invokeMain } from "../../kit/invokeMain.ts";
import { pageDispatch } from "../pageDispatch.ts";
import { closeWorkspacesFor } from "./accountCommands.ts";
import { createScreenState } from "./screenState.ts";
import { describeError } from "./signInErrorTexts.ts";
import { type SignInFlow, selectRootDomain } from "./signInFlow.ts";

const logger = createLogger("ui/LoginView");

interface EnvironmentState {
  readonly isOpen?: boolean;
  readonly isSwitching?: boolean;
  readonly domainField: string;
  readonly domainError?: string;
}

/**
 * Turns the exception for invalid text into `undefined`, which `switchTo` shows as an error at the
 * field.
 */
export function tryNormalizeRootDomain(text: string): string | undefined {
  try {
    return normalizePalvixRootDomain(text);
  } catch {
    return undefined;
  }
}

/** Changes the root domain that sign-ins go to. Accounts belong to one domain, so all are signed out. */
export class EnvironmentSwitch {
  readonly state = createScreenState<EnvironmentState>({ domainField: select(selectRootDomain) });
  readonly #signIn: SignInFlow;

  constructor(signIn: SignInFlow) {
    this.#signIn = signIn;
  }

  async switchTo(text: string): Promise<void> {
    // A running switch, a pending sign-in or a loading account state makes the call end without a
    // message.
    if (this.state.get().isSwitching || this.#signIn.isPending || getState().palvix.isLoading) return;
    const domain = tryNormalizeRootDomain(text);
    if (!domain) {
      this.state.update({ domainError: t("login.error.invalidEnvironmentDomain") });
      return;
    }
    // Happens for each valid domain, even if it is the current one or the user then declines.
    this.#signIn.dropRetry();
    this.state.update({ isSwitching: true });
    try {
      // The current domain needs no sign-out. The field still takes the normalized spelling, and
      // the form closes.
      if (domain !== select(selectRootDomain)) {
        // Declining leaves the form open with its text, while `finally` still clears
        // `isSwitching`.
        if (!(await confirmSwitch())) return;
        await changeRootDomain(domain);
      }
      this.state.update({ domainField: domain, domainError: undefined, isOpen: false });
    } catch (error) {
      logger.error("Failed to switch the environment domain:", error);
      this.state.update({ domainError: describeError(error, "login.error.environmentSwitchFailed") });
    } finally {
      this.state.update({ isSwitching: false });
    }
  }
}

async function confirmSwitch(): Promise<boolean> {
  const { servers, palvix } = getState();
  // Workspaces count as well as accounts, since some can be left over without a signed-in account.
  if (servers.length === 0 && palvix.accounts.length === 0) return true;
  try {
    return (await invokeMain("palvix/confirm-sign-out", { scope: "all" })).confirmed;
  } catch (error) {
    logger.error("Failed to confirm environment switch:", error);
    return false;
  }
}

async function changeRootDomain(domain: string): Promise<void> {
  // Compared again, because the domain may have changed while the confirmation was open.
  if (domain === select(selectRootDomain)) return;
  await closeWorkspacesFor(null, async () => {
    const { success } = await invokeMain("palvix/logout-all");
    // The error passes through `closeWorkspacesFor`, which brings the workspaces back, to the
    // `catch` in `switchTo`. The new domain is then not dispatched.
    if (!success) throw new Error(t("login.error.environmentSwitchFailed"));
    // The main process does not send the sign-out back to the page that asked for it.
    dispatchLocal({ type: PALVIX_LOGOUT_ALL });
  });
  pageDispatch({ type: PALVIX_SET_ROOT_DOMAIN, payload: { domain } });
}
