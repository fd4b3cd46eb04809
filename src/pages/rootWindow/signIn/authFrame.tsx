/*
 * Wraps plain HTML tags in small React components with a fixed class each, and combines some of
 * them into a scrolling screen, a title that takes the focus, and a notice with a tone. Other
 * properties pass through to the element, so callers set handlers and attributes directly. The
 * screen also reflects whether the side bar occupies the left edge.
 */
import { type ComponentProps, createElement } from "react";
import { joinClassNames } from "../../kit/classNames.ts";
import { ArrowLeftIcon } from "../../kit/icons.tsx";
import { useSideBarVisibility } from "../sideBar/useSideBarVisibility.ts";
import { ToolbarActionButton } from "../ToolbarActionButton.tsx";
import "./authFrame.css";

/* The elements that the sign-in and the set-up screen are built from. */

function styled<Tag extends "main" | "div" | "header" | "h1" | "span" | "button">(
  tag: Tag,
  ownClass: string,
) {
  // `className` follows the spread, so a caller's class is joined to `ownClass` and does not
  // replace it. A `ref` must come through in `props`, as `WelcomeTitle` relies on it.
  return (props: ComponentProps<Tag>) =>
    createElement(tag, { ...props, className: joinClassNames(ownClass, props.className) });
}

/**
 * These are created once, when the module loads. Calling `styled` during a render would give React
 * a new component type each time, and it would mount the element again.
 */
export const AuthChromeBar = styled("div", "auth-chrome-bar");
export const AuthLayout = styled("div", "auth-layout");
export const AuthPanel = styled("div", "auth-panel");
export const BrandHeader = styled("div", "auth-brand-header");
export const LogoWrap = styled("div", "auth-logo-wrap");
export const WelcomeHeader = styled("header", "auth-welcome-header");
export const ProviderActions = styled("div", "auth-provider-actions");
export const SocialProviderActions = styled("div", "auth-social-actions");
export const AuthDivider = styled("div", "auth-divider");
export const ProviderButtonFrame = styled("button", "auth-provider-button");
export const ProviderIcon = styled("span", "auth-provider-icon");
export const ProviderSpinner = styled("span", "auth-provider-spinner");
export const ProviderLabel = styled("span", "auth-provider-label");

const Screen = styled("main", "auth-screen");
const Notice = styled("div", "auth-notice");
const Title = styled("h1", "auth-welcome-title");

export function AuthScreen({ children, ...attributes }: ComponentProps<"main">) {
  const { isOccupyingLeftEdge } = useSideBarVisibility();
  // `attributes` comes last, so a caller can override `data-rail`. `children` is taken out to go
  // into the scrolling element.
  return (
    <Screen data-rail={isOccupyingLeftEdge ? "beside" : "none"} {...attributes}>
      <div className="auth-scroll">{children}</div>
    </Screen>
  );
}

/**
 * React passes `null` when the element goes away. The function keeps its identity between renders,
 * so a new render does not call it again and pull the focus back to the title.
 */
const takeFocus = (title: HTMLElement | null) => title?.focus({ preventScroll: true });

/** Takes the focus, so that screen readers say which screen has replaced the workspace. */
export function WelcomeTitle(attributes: ComponentProps<"h1">) {
  // A heading cannot take the focus by default. `-1` lets a script focus it without adding it to
  // the tab order.
  return <Title ref={takeFocus} tabIndex={-1} {...attributes} />;
}

interface StatusNoticeProps extends ComponentProps<"div"> {
  readonly tone: "warning" | "danger";
  readonly role: "status" | "alert";
}

export function StatusNotice({ tone, ...attributes }: StatusNoticeProps) {
  // `tone` is taken out of the attributes, so it reaches the element only as `data-tone`.
  return <Notice data-tone={tone} {...attributes} />;
}

export function BackButton({ label, onClick }: { readonly label: string; onClick(): void }) {
  // The button shows just an icon, so `label` serves as both its accessible name and its tooltip.
  return (
    <ToolbarActionButton className="auth-back" aria-label={label} title={label} onClick={onClick}>
      <ArrowLeftIcon />
    </ToolbarActionButton>
  );
}
