/*
 * Renders a button whose variant and size become data attributes for the styles to select.
 */
import type { ComponentProps } from "react";
import { joinClassNames } from "./classNames.ts";

interface ButtonProps extends ComponentProps<"button"> {
  readonly variant?: "primary" | "secondary" | "ghost" | "danger" | "link";
  readonly size?: "sm" | "md" | "icon";
}

/**
 * The remaining attributes come last, so a caller can replace the default type with "submit".
 */
export function Button({ variant = "primary", size = "md", className, ...attributes }: ButtonProps) {
  return (
    <button
      type="button"
      className={joinClassNames("button", className)}
      data-variant={variant}
      data-size={size}
      {...attributes}
    />
  );
}
