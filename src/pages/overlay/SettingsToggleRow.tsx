/*
 * Renders a labelled switch with an optional hint, passing selection, disabling and changes
 * through to React Aria.
 */
import { SwitchButton, SwitchField, type SwitchFieldProps, Text } from "react-aria-components";

/**
 * `children` and `className` are omitted because the row sets both itself.
 */
interface SettingsToggleRowProps extends Omit<SwitchFieldProps, "children" | "className"> {
  readonly label: string;
  readonly hint?: string;
}

export function SettingsToggleRow({ label, hint, ...toggle }: SettingsToggleRowProps) {
  return (
    <SwitchField {...toggle} className="setting">
      <SwitchButton className="setting-button">
        <span className="setting-label" title={label}>
          {label}
        </span>
        <span className="switch" />
      </SwitchButton>
      {hint && (
        <Text slot="description" className="quiet">
          {hint}
        </Text>
      )}
    </SwitchField>
  );
}
