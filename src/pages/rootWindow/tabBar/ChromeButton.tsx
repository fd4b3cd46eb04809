import type { MouseEvent, ReactNode } from "react";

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
    <button
      type="button"
      className="chrome-button"
      data-tone={tone}
      aria-label={label}
      aria-current={isCurrent ? "page" : undefined}
      aria-haspopup={opensMenu ? "menu" : undefined}
      title={hint ? `${label}\n${hint}` : label}
      onClick={onClick}
    >
      {children}
    </button>
  );
}
