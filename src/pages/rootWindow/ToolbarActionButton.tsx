import type { ComponentProps } from "react";
import { joinClassNames } from "../kit/classNames.ts";

interface ToolbarActionButtonProps extends ComponentProps<"button"> {
  readonly active?: boolean;
  readonly tone?: "default" | "success" | "danger";
}

/** An icon button of the chrome bar. It has no text, so give it an `aria-label` and a `title`. */
export function ToolbarActionButton(props: ToolbarActionButtonProps) {
  const { active = false, tone = "default", className, ...attributes } = props;
  return (
    <button
      type="button"
      className={joinClassNames("chrome-button", className)}
      data-active={active}
      data-tone={tone}
      {...attributes}
    />
  );
}
