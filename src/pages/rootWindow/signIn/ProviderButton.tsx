/*
 * Renders the sign-in button of one provider. While pending, a spinner takes the place of the mark
 * and the pending text that of the label; an icon-only button carries its text in the accessible
 * name and the tooltip instead of showing it.
 */
import type { ReactNode } from "react";
import { ProviderButtonFrame, ProviderIcon, ProviderLabel, ProviderSpinner } from "./authFrame.tsx";
import type { Provider } from "./signInFlow.ts";

interface ProviderButtonProps {
  readonly provider: Provider;
  readonly label: string;
  readonly pendingLabel: string;
  /**
   * Changes the looks only. The caller must set disabled as well to keep a pending button from
   * being clicked.
   */
  readonly pending: boolean;
  readonly disabled: boolean;
  readonly iconOnly?: boolean;
  readonly mark: ReactNode;
  onSelect(provider: Provider): void;
}

export function ProviderButton(props: ProviderButtonProps) {
  const { provider, label, pendingLabel, pending, disabled, iconOnly = false, mark, onSelect } = props;
  const text = pending ? pendingLabel : label;
  return (
    <ProviderButtonFrame
      type="button"
      data-provider={provider}
      data-icon-only={iconOnly}
      aria-busy={pending}
      aria-label={text}
      title={iconOnly ? text : undefined}
      disabled={disabled}
      onClick={() => onSelect(provider)}
    >
      {pending ? (
        <ProviderSpinner className="spinner" />
      ) : (
        <ProviderIcon data-provider={provider}>{mark}</ProviderIcon>
      )}
      {!iconOnly && <ProviderLabel>{text}</ProviderLabel>}
    </ProviderButtonFrame>
  );
}
