import type { ComponentProps } from "react";
import { joinClassNames } from "../../kit/classNames.ts";

interface ChromeButtonProps extends ComponentProps<"button"> {
  readonly label: string;
  readonly hint?: string;
  readonly isCurrent?: boolean;
  readonly active?: boolean;
  readonly opensMenu?: boolean;
  readonly tone?: "default" | "success" | "danger";
}

/** An icon button of the chrome bar. */
export function ChromeButton(props: ChromeButtonProps) {
  const {
    label,
    hint,
    isCurrent = false,
    active = isCurrent,
    opensMenu,
    tone = "default",
    className,
    ...attributes
  } = props;
  return (
    <button
      type="button"
      className={joinClassNames("chrome-button", className)}
      data-active={active}
      data-tone={tone}
      aria-label={label}
      aria-current={isCurrent ? "page" : undefined}
      aria-haspopup={opensMenu ? "menu" : undefined}
      title={hint ? `${label}\n${hint}` : label}
      {...attributes}
    />
  );
}
