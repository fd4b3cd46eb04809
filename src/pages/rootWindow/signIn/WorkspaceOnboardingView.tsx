/*
 * Lets a signed-in account without a workspace create one, check again for one, open its settings
 * or sign out. A WorkspaceSetup object holds the logic; the view turns its state into flags and
 * sends the clicks back to it. Creating a workspace and opening the settings both lead to a hosted
 * page, and once that is ready the screen's own content is hidden while the bar with the back
 * button stays. The footer finds the account's email address in the list of known accounts.
 */
import { type ReactNode, useEffect, useId, useState } from "react";
import { type TextKey, t } from "../../../i18n/translate.shared.ts";
import { findAccount } from "../../../store/accounts/accountList.shared.ts";
import { Button } from "../../kit/Button.tsx";
import { PeopleIcon, PlusIcon, ReloadIcon, SignOutIcon, UserEditIcon } from "../../kit/icons.tsx";
import { invokeMain } from "../../kit/invokeMain.ts";
import { useAtomValue } from "../../kit/useAtomValue.ts";
import { useIsOnline } from "../../kit/useIsOnline.ts";
import { selectWorkspace } from "../pageDispatch.ts";
import { TopBarMenu } from "../tabBar/TopBarMenu.tsx";
import { useRootStateSelector } from "../useStore.ts";
import { workspaceSync } from "../workspaceSync/accountServices.ts";
import { useAccountActions } from "./accountCommands.ts";
import {
  AuthChromeBar,
  AuthLayout,
  AuthScreen,
  BackButton,
  StatusNotice,
  WelcomeTitle,
} from "./authFrame.tsx";
import { useKnownAccounts } from "./knownAccounts.ts";
import { returnServerIdAtom } from "./signInTargets.ts";
import { useFocusReturn } from "./useFocusReturn.ts";
import { type SetupState, WorkspaceSetup } from "./workspaceSetup.ts";
import "./workspaceSetup.css";

/** The screen for an account that has no workspace. Needs a new instance for each account. */
export function WorkspaceOnboardingView() {
  const userHash = useRootStateSelector(({ palvix }) => palvix.userHash ?? "");
  // The setup keeps the hash from the first render, and a later change would not reach it. This is
  // why an instance cannot be reused for another account.
  const [setup] = useState(() => new WorkspaceSetup(userHash, workspaceSync.syncWorkspaces));
  const state = useAtomValue(setup.state.atom);
  const returnServerId = useAtomValue(returnServerIdAtom);
  const isOnline = useIsOnline();
  const titleId = useId();

  // The lane tells which of the two hosted-page buttons shows the busy state; both are disabled
  // meanwhile.
  const { hostedStatus, lane } = state;
  // In this state the back button closes the hosted page. Otherwise it leads to the previous
  // workspace, if there is one.
  const isHostedReady = hostedStatus === "ready";
  const isHostedActive = isHostedReady || hostedStatus === "loading";
  // The two flags overlap only in "loading". In "starting" the buttons are blocked but the
  // periodic check goes on; in "ready" the check is off and the buttons are hidden, not busy.
  const isHostedBusy = hostedStatus === "starting" || hostedStatus === "loading";
  const isChecking = state.workspaceCheck === "checking";
  // Being offline blocks the set-up buttons, but the back button and signing out stay available.
  const isDisabled = isHostedBusy || !isOnline;

  useEffect(() => setup.show(), [setup]);
  // Nothing is checked while a hosted page is loading or open. When it closes or fails, the flag
  // changes and the effect starts the periodic check again.
  useEffect(() => (isHostedActive ? undefined : setup.checkPeriodically()), [setup, isHostedActive]);
  useEffect(() => {
    // A failure only loses the head start.
    if (isOnline) invokeMain("palvix/prewarm-workspace-onboarding").catch(() => {});
  }, [isOnline]);
  // In these states the button just pressed is disabled or hidden, and so loses the focus.
  useFocusReturn(isHostedBusy || isHostedReady || isChecking);

  return (
    <AuthScreen className="workspace-setup">
      <AuthChromeBar>
        {isHostedReady && (
          <BackButton label={t("workspace.setup.back")} onClick={() => setup.closeHostedPage()} />
        )}
        {!isHostedReady && returnServerId && (
          <BackButton label={t("login.backToWorkspace")} onClick={() => selectWorkspace(returnServerId)} />
        )}
        {/* The user may have hidden the only workspace. Windows has no menu bar from which to restore it. */}
        {desktopProcess.platform === "win32" && (
          <div className="setup-menu">
            <TopBarMenu />
          </div>
        )}
      </AuthChromeBar>
      {/* The main process lays the hosted page's view over this area. */}
      <AuthLayout hidden={isHostedReady}>
        <section aria-labelledby={titleId}>
          <SetupMark />
          <WelcomeTitle id={titleId}>{t("workspace.setup.title")}</WelcomeTitle>
          <p className="setup-subtitle">{t("workspace.setup.subtitle")}</p>
          {!isOnline && (
            <StatusNotice tone="warning" role="status">
              {t("error.offline")}
            </StatusNotice>
          )}
          <div className="setup-actions">
            <SetupButton
              icon={<PlusIcon />}
              label="workspace.setup.create"
              busyLabel="workspace.setup.preparing"
              isBusy={isHostedBusy && lane === "create-workspace"}
              disabled={isDisabled}
              onClick={() => setup.openHostedPage("create-workspace")}
            />
            <SetupButton
              icon={<ReloadIcon />}
              busyIcon={<ReloadIcon />}
              label="workspace.setup.checkAgain"
              busyLabel="workspace.setup.checking"
              isBusy={isChecking}
              disabled={isDisabled || isChecking}
              onClick={() => setup.refresh()}
            />
          </div>
          <p className="setup-status">
            <output>{isOnline && getStatusText(state)}</output>{" "}
            {isOnline && hostedStatus === "failed" && !desktopProcess.mas && (
              <Button size="sm" variant="link" onClick={() => setup.continueInBrowser()}>
                {t(
                  state.didFallBackToBrowser
                    ? "workspace.setup.reopenBrowser"
                    : "workspace.setup.openInBrowser",
                )}
              </Button>
            )}
          </p>
        </section>
        <AccountFooter userHash={userHash}>
          <SetupButton
            icon={<UserEditIcon />}
            label="workspace.setup.accountSettings"
            busyLabel="workspace.setup.opening"
            isBusy={isHostedBusy && lane === "account-settings"}
            disabled={isDisabled}
            onClick={() => setup.openHostedPage("account-settings")}
          />
        </AccountFooter>
      </AuthLayout>
    </AuthScreen>
  );
}

/**
 * A failed hosted page takes precedence over a failed check, because its text belongs to the
 * browser button shown beside it. The empty string leaves the output element in place, so that a
 * later text is announced as a change.
 */
function getStatusText({ hostedStatus, didFallBackToBrowser, workspaceCheck }: SetupState): string {
  if (hostedStatus === "failed") {
    return t(didFallBackToBrowser ? "workspace.setup.browserHandoff" : "workspace.setup.retryHint");
  }
  return workspaceCheck === "failed" ? t("workspace.setup.checkFailed") : "";
}

function SetupMark() {
  return (
    <svg className="setup-mark" aria-hidden="true" viewBox="0 0 96 96">
      <circle className="setup-mark-halo" cx="48" cy="48" r="35" />
      <rect className="setup-mark-tile" x="25" y="24" width="46" height="48" rx="15" />
      <foreignObject x="33" y="33" width="30" height="30">
        <PeopleIcon />
      </foreignObject>
      <circle className="setup-mark-dot" cx="69" cy="66" r="4" />
    </svg>
  );
}

interface SetupButtonProps {
  readonly icon: ReactNode;
  /**
   * Without it, a spinner is shown while busy.
   */
  readonly busyIcon?: ReactNode;
  /**
   * A translation key, not finished text: the button translates it when it renders.
   */
  readonly label: TextKey;
  readonly busyLabel: TextKey;
  readonly isBusy: boolean;
  readonly disabled: boolean;
  onClick(): void;
}

/**
 * The remaining attributes, disabled and onClick, go to the button unchanged. Being busy does not
 * disable it, so the caller has to pass both.
 */
function SetupButton({ icon, busyIcon, label, busyLabel, isBusy, ...attributes }: SetupButtonProps) {
  return (
    <Button size="sm" variant="ghost" aria-busy={isBusy} {...attributes}>
      {isBusy ? (busyIcon ?? <span className="spinner" />) : icon}
      {t(isBusy ? busyLabel : label)}
    </Button>
  );
}

function AccountFooter({ userHash, children }: { readonly userHash: string; readonly children: ReactNode }) {
  const accounts = useKnownAccounts();
  const { handleLogoutAll, handleDisconnectAccount } = useAccountActions(accounts);
  // If no account matches the hash, a sole known account is taken to be the one meant. With two or
  // more the choice would be a guess, so no email is shown.
  const email = findAccount(accounts, userHash)?.email || (accounts.length === 1 && accounts[0]!.email);
  // Decides what signing out does: with accounts A and B known and A on screen, only A is
  // disconnected; with A alone, the general logout runs. The accessible label changes along with
  // it.
  const hasOtherAccounts = accounts.some((account) => account.userHash !== userHash);
  return (
    <footer className="setup-footer">
      {email && (
        <span className="setup-account" title={email}>
          <span className="setup-avatar" aria-hidden="true">
            {Array.from(email)[0]!.toUpperCase()}
          </span>
          <span>{email}</span>
        </span>
      )}
      {children}
      <Button
        size="sm"
        variant="ghost"
        aria-label={t(hasOtherAccounts ? "workspace.setup.signOutAccount" : "workspace.setup.signOut")}
        onClick={() => (hasOtherAccounts ? handleDisconnectAccount(userHash) : handleLogoutAll())}
      >
        <SignOutIcon />
        {t("workspace.setup.signOut")}
      </Button>
    </footer>
  );
}
