/*
 * Wraps the toolbar button so that one label serves as accessible name and tooltip; the caller's
 * remaining attributes are spread last and override the derived ones, as `TopBarMenu` does with
 * `active`.
 */
import type { ComponentProps } from "react";
import { ToolbarActionButton } from "../ToolbarActionButton.tsx";

interface ChromeButtonProps extends ComponentProps<typeof ToolbarActionButton> {
  readonly label: string;
  readonly hint?: string;
  readonly isCurrent?: boolean;
  readonly opensMenu?: boolean;
}

export function ChromeButton(props: ChromeButtonProps) {
  const { label, hint, isCurrent, opensMenu, ...attributes } = props;
  return (
    <ToolbarActionButton
      active={isCurrent}
      aria-label={label}
      aria-current={isCurrent ? "page" : undefined}
      aria-haspopup={opensMenu ? "menu" : undefined}
      title={hint ? `${label}\n${hint}` : label}
      {...attributes}
    />
  );
}
