import type { ReactNode } from "react";
import type { Provider } from "./signInFlow.ts";

interface ProviderButtonProps {
  readonly provider: Provider;
  readonly label: string;
  readonly pendingLabel: string;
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
    <button
      type="button"
      className="auth-provider-button"
      data-provider={provider}
      data-icon-only={iconOnly}
      aria-busy={pending}
      aria-label={text}
      title={iconOnly ? text : undefined}
      disabled={disabled}
      onClick={() => onSelect(provider)}
    >
      {pending ? (
        <span className="auth-provider-spinner spinner" />
      ) : (
        <span className="auth-provider-icon">{mark}</span>
      )}
      {!iconOnly && <span>{text}</span>}
    </button>
  );
}
