/*
 * Shows the sign-in screen and connects it to two objects: a SignInFlow, which handles the sign-in
 * attempt, and an EnvironmentSwitch built on that same flow. Their state, the root state and the
 * online status are reduced to a few flags, which decide what is enabled and which notices appear.
 * Clicks and the Escape key go back to the flow as calls, and its changed state renders the screen
 * again.
 */
import { useEffect, useState } from "react";
import { t } from "../../../i18n/translate.shared.ts";
import { Button } from "../../kit/Button.tsx";
import { EnvelopeIcon, ZorbelMark } from "../../kit/icons.tsx";
import { useAtomValue } from "../../kit/useAtomValue.ts";
import { useIsOnline } from "../../kit/useIsOnline.ts";
import { listenToWindow } from "../../kit/windowEvents.ts";
import { useRootStateSelector } from "../useStore.ts";
import { completeLogin } from "../workspaceSync/accountServices.ts";
import {
  AuthChromeBar,
  AuthDivider,
  AuthLayout,
  AuthPanel,
  AuthScreen,
  BackButton,
  BrandHeader,
  LogoWrap,
  ProviderActions,
  SocialProviderActions,
  StatusNotice,
  WelcomeHeader,
  WelcomeTitle,
} from "./authFrame.tsx";
import { EnvironmentSwitcher } from "./EnvironmentSwitcher.tsx";
import { EnvironmentSwitch } from "./environmentSwitch.ts";
import { ProviderButton } from "./ProviderButton.tsx";
import { AppleMark, GoogleMark, MicrosoftMark } from "./providerMarks.tsx";
import { type Provider, SignInFlow, type SignInState } from "./signInFlow.ts";
import {
  accountWithoutWorkspaceAtom,
  getReconnectName,
  reconnectTargetAtom,
  returnServerIdAtom,
} from "./signInTargets.ts";
import { useFocusReturn } from "./useFocusReturn.ts";
import "./loginView.css";

/**
 * The keys must cover each Provider value, because renderProvider looks the mark up by it.
 */
const MARKS = {
  zorbel: <EnvelopeIcon />,
  apple: <AppleMark />,
  google: <GoogleMark />,
  microsoft: <MicrosoftMark />,
};

const COPY_RESULT_TEXTS = {
  copied: "login.pending.linkCopied",
  unavailable: "login.pending.linkUnavailable",
} as const;

export function LoginView() {
  // The initializer runs once per mounted screen. Creating the flow directly in the render would
  // replace it, and lose the running attempt, at each state change.
  const [flow] = useState(() => new SignInFlow(completeLogin));
  const [environment] = useState(() => new EnvironmentSwitch(flow));
  const state = useAtomValue(flow.state.atom);
  const { isSwitching = false } = useAtomValue(environment.state.atom);
  const isLoading = useRootStateSelector(({ palvix }) => palvix.isLoading);
  const returnServerId = useAtomValue(returnServerIdAtom);
  // Leads back to the set-up screen, but only if there is no workspace to return to, which takes
  // precedence.
  const accountWithoutWorkspace = useAtomValue(accountWithoutWorkspaceAtom);
  const isOnline = useIsOnline();

  const isPending = state.pendingProvider !== undefined;
  // Blocks the provider buttons and the environment switcher alike, so that neither a second
  // attempt nor a change of domain can start while one of these is going on.
  const isBusy = isLoading || isPending || isSwitching;
  // On macOS the sign-in starts in a system sheet or an app window, and may never reach the browser.
  const showHandoff = isPending && (state.handoffNoticeReceived || desktopProcess.platform !== "darwin");
  // A stall is reported only together with the handoff notice. On macOS, before that notice has
  // been received, the button simply keeps its spinner.
  const isStalled = showHandoff && state.isStalled === true;

  // The short arrow form passes on what show returns, so a function returned from it runs as the
  // cleanup when the screen goes away.
  useEffect(() => flow.show(), [flow]);
  // While busy, the control that was just pressed is disabled and cannot keep the focus.
  useFocusReturn(isBusy);
  useEffect(() => {
    if (!isPending) return;
    return listenToWindow("keydown", ({ key, isComposing }) => {
      // During text composition Escape belongs to the input method, so it must not cancel the
      // sign-in.
      if (key === "Escape" && !isComposing) void flow.cancel();
    });
  }, [isPending, flow]);

  // Called as a function and not used as a component: a component defined here would be a new type
  // at each render, and its buttons would be remounted. A stalled attempt loses its spinner, but
  // the buttons stay disabled as long as it is pending. The click reads isSwitching from the store
  // again, since the disabled flag is only as fresh as the last render.
  const renderProvider = (provider: Provider) => (
    <ProviderButton
      provider={provider}
      label={t(`login.provider.${provider}`)}
      pendingLabel={t(`login.pending.${provider}`)}
      pending={provider === state.pendingProvider && !isStalled}
      disabled={isBusy || !isOnline}
      iconOnly={provider !== "zorbel"}
      mark={MARKS[provider]}
      onSelect={() => environment.state.get().isSwitching || flow.start(provider)}
    />
  );

  return (
    <AuthScreen>
      <AuthChromeBar>
        {returnServerId && (
          <BackButton label={t("login.backToWorkspace")} onClick={() => flow.goBackTo(returnServerId)} />
        )}
        {!returnServerId && accountWithoutWorkspace && (
          <BackButton label={t("workspace.setup.back")} onClick={() => flow.goBackToSetup()} />
        )}
      </AuthChromeBar>
      <AuthLayout>
        <AuthPanel>
          <BrandHeader>
            <LogoWrap>
              <ZorbelMark />
            </LogoWrap>
          </BrandHeader>
          <WelcomeHeader>
            <WelcomeTitle>{t("login.title")}</WelcomeTitle>
          </WelcomeHeader>
          <Notices state={state} isOnline={isOnline} />
          {showHandoff && <HandoffNotice isStalled={isStalled} copyResult={state.copyResult} />}
          <ProviderActions data-has-pending={isPending}>
            {renderProvider("zorbel")}
            <AuthDivider>{t("login.divider")}</AuthDivider>
            <SocialProviderActions>
              {renderProvider("apple")}
              {renderProvider("google")}
              {renderProvider("microsoft")}
            </SocialProviderActions>
          </ProviderActions>
          {isPending && <PendingActions flow={flow} showHandoff={showHandoff} isStalled={isStalled} />}
          <EnvironmentSwitcher environment={environment} isBusy={isBusy} />
        </AuthPanel>
      </AuthLayout>
    </AuthScreen>
  );
}

/**
 * Several notices can show at once, for instance offline together with an error. Errors and
 * mismatches use the alert role, which screen readers announce at once, while the other two wait
 * as status messages.
 */
function Notices({ state, isOnline }: { readonly state: SignInState; readonly isOnline: boolean }) {
  const reconnectTarget = useAtomValue(reconnectTargetAtom);
  return (
    <>
      {reconnectTarget && (
        <StatusNotice tone="warning" role="status">
          {t("login.reconnectWorkspace", { workspace: getReconnectName(reconnectTarget) })}
        </StatusNotice>
      )}
      {!isOnline && (
        <StatusNotice tone="warning" role="status">
          {t("error.offline")}
        </StatusNotice>
      )}
      {state.shownError && (
        <StatusNotice tone="danger" role="alert">
          {state.shownError}
        </StatusNotice>
      )}
      {state.mismatchText && (
        <StatusNotice tone="warning" role="alert">
          {state.mismatchText}
        </StatusNotice>
      )}
    </>
  );
}

/**
 * The stalled text replaces the handoff text, whereas the result of copying the link is added
 * after either of them.
 */
function HandoffNotice({ isStalled, copyResult }: Pick<SignInState, "isStalled" | "copyResult">) {
  return (
    <StatusNotice tone="warning" role="status">
      {t(isStalled ? "login.pending.stalled" : "login.pending.browserHandoff")}
      {copyResult && <strong> {t(COPY_RESULT_TEXTS[copyResult])}</strong>}
    </StatusNotice>
  );
}

interface PendingActionsProps {
  readonly flow: SignInFlow;
  /**
   * On macOS this stays false until the flow has received its handoff notice.
   */
  readonly showHandoff: boolean;
  readonly isStalled: boolean;
}

/**
 * Cancel is there for each pending attempt, the browser actions only after a handoff. Once
 * stalled, the same restart call is offered as a primary "try again" button.
 */
function PendingActions({ flow, showHandoff, isStalled }: PendingActionsProps) {
  return (
    <div className="auth-pending-actions">
      {showHandoff && (
        <>
          <Button size="sm" variant={isStalled ? "primary" : "link"} onClick={() => flow.restart()}>
            {t(isStalled ? "login.pending.tryAgain" : "login.pending.openBrowserAgain")}
          </Button>
          <Button size="sm" variant="link" onClick={() => flow.copyLink()}>
            {t("login.pending.copyLink")}
          </Button>
        </>
      )}
      <Button size="sm" variant="link" onClick={() => flow.cancel()}>
        {t("common.cancel")}
      </Button>
    </div>
  );
}
