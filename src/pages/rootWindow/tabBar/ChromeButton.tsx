import type { MouseEvent, ReactNode } from "react";
import { ToolbarActionButton } from "../ToolbarActionButton.tsx";

interface ChromeButtonProps {
  readonly label: string;
  readonly hint?: string;
  readonly isCurrent?: boolean;
  readonly opensMenu?: boolean;
  readonly tone?: "success" | "danger";
  onClick(event: MouseEvent<HTMLButtonElement>): void;
  readonly children: ReactNode;
}

export function ChromeButton(props: ChromeButtonProps) {
  const { label, hint, isCurrent, opensMenu, tone, onClick, children } = props;
  return (
    <ToolbarActionButton
      active={isCurrent}
      tone={tone}
      aria-label={label}
      aria-current={isCurrent ? "page" : undefined}
      aria-haspopup={opensMenu ? "menu" : undefined}
      title={hint ? `${label}\n${hint}` : label}
      onClick={onClick}
    >
      {children}
    </ToolbarActionButton>
  );
}
