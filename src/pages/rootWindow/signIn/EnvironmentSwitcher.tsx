/*
 * Shows the root domain in use on a button that opens a small form for switching to another one or
 * back to production. The open flag, the typed text and the error live in the EnvironmentSwitch
 * passed in, while the current domain comes from the root state. Typing clears the error;
 * submitting and resetting both go through one function, which waits for the switch and then gives
 * focus back to the button if the panel has closed.
 */
import { type SubmitEvent, useEffect, useId, useRef } from "react";
import { t } from "../../../i18n/translate.shared.ts";
import { PRODUCTION_ROOT } from "../../../palvixProtocol/serviceHostNames.shared.ts";
import { Button } from "../../kit/Button.tsx";
import { ChevronDownIcon } from "../../kit/icons.tsx";
import { useAtomValue } from "../../kit/useAtomValue.ts";
import { useRootStateSelector } from "../useStore.ts";
import { type EnvironmentSwitch, tryNormalizeRootDomain } from "./environmentSwitch.ts";
import { selectRootDomain } from "./signInFlow.ts";

interface EnvironmentSwitcherProps {
  /**
   * Owned by the parent, which reads the same state to block sign-in during a switch.
   */
  readonly environment: EnvironmentSwitch;
  readonly isBusy: boolean;
}

export function EnvironmentSwitcher({ environment, isBusy }: EnvironmentSwitcherProps) {
  const { isOpen = false, domainField, domainError } = useAtomValue(environment.state.atom);
  const currentDomain = useRootStateSelector(selectRootDomain);
  // An effect below depends on this function, so it must stay the same between renders: a new one
  // would overwrite what the user is typing.
  const { update } = environment.state;
  const id = useId();
  const trigger = useRef<HTMLButtonElement>(null);
  const panel = useRef<HTMLDivElement>(null);

  // Fills the field at the start and again after the current domain changes, replacing an entry
  // that was not applied.
  useEffect(() => update({ domainField: currentDomain }), [update, currentDomain]);
  // In a small window the panel, or its error, opens below the visible area.
  useEffect(() => {
    if (isOpen || domainError) panel.current?.scrollIntoView({ block: "nearest" });
  }, [isOpen, domainError]);

  // An invalid entry counts as a change, so that applying it can say what is wrong.
  const typedDomain = domainField.trim().toLowerCase();
  // Comparing the normalized entry means that another spelling of the current domain leaves
  // nothing to apply. The fallback to the typed text serves entries that cannot be normalized.
  const canApply = !isBusy && (tryNormalizeRootDomain(domainField) ?? typedDomain) !== currentDomain;
  const switchTo = async (domain: string) => {
    // The state is read afresh after this wait, because isOpen from the render dates from before
    // the switch.
    await environment.switchTo(domain);
    // The focused control has gone with the panel. The trigger is enabled again by the next frame.
    if (!environment.state.get().isOpen) requestAnimationFrame(() => trigger.current?.focus());
  };
  const submit = (event: SubmitEvent) => {
    // The browser would otherwise submit the form itself and load a new page.
    event.preventDefault();
    if (canApply) void switchTo(domainField);
  };

  return (
    <div className="auth-environment">
      <button
        ref={trigger}
        type="button"
        className="auth-environment-trigger"
        aria-label={t("login.environment.toggleWithDomain", { domain: currentDomain })}
        aria-expanded={isOpen}
        aria-controls={`${id}panel`}
        disabled={isBusy}
        onClick={() => update({ isOpen: !isOpen })}
      >
        <span>{currentDomain}</span>
        <ChevronDownIcon />
      </button>
      <div ref={panel} id={`${id}panel`} className="auth-environment-panel" hidden={!isOpen}>
        <form onSubmit={submit}>
          <label htmlFor={`${id}field`}>{t("login.environment.domain")}</label>
          <input
            id={`${id}field`}
            value={domainField}
            placeholder={PRODUCTION_ROOT}
            disabled={isBusy}
            aria-invalid={domainError !== undefined}
            aria-describedby={domainError && `${id}error`}
            inputMode="url"
            autoCapitalize="none"
            autoComplete="off"
            autoCorrect="off"
            spellCheck={false}
            onChange={({ target }) => update({ domainField: target.value, domainError: undefined })}
          />
          <Button type="submit" disabled={!canApply}>
            {t("login.environment.apply")}
          </Button>
          {(currentDomain !== PRODUCTION_ROOT || typedDomain !== PRODUCTION_ROOT) && (
            <Button variant="secondary" disabled={isBusy} onClick={() => switchTo(PRODUCTION_ROOT)}>
              {t("login.environment.reset")}
            </Button>
          )}
        </form>
        {domainError && (
          <p id={`${id}error`} role="alert">
            {domainError}
          </p>
        )}
      </div>
    </div>
  );
}
