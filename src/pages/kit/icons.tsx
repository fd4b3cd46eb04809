/*
 * Draws the pages' line icons as inline SVG. Each icon passes only its shapes to `Icon`, which
 * supplies the shared 20 by 20 coordinate system and stroke style. Shapes inherit that style
 * unless they set an attribute of their own, as the dots and the filled home icon do.
 */
import type { ReactNode } from "react";

/**
 * The SVG is hidden from assistive technology, so a button that shows only an icon needs its own
 * label. It takes its colour from the surrounding text and has no width or height attribute, which
 * leaves the size to the style sheet.
 */
function Icon({ children }: { readonly children: ReactNode }) {
  return (
    <svg
      aria-hidden="true"
      className="icon"
      viewBox="0 0 20 20"
      fill="none"
      stroke="currentColor"
      strokeWidth="1.5"
      strokeLinecap="round"
      strokeLinejoin="round"
    >
      {children}
    </svg>
  );
}

/**
 * Both strokes run from 4.5 to 15.5, which centres the plus on 10.
 */
export const PlusIcon = () => (
  <Icon>
    <path d="M10 4.5v11M4.5 10h11" />
  </Icon>
);

export const CloseIcon = () => (
  <Icon>
    <path d="m6 6 8 8M14 6l-8 8" />
  </Icon>
);

/**
 * The path's own `fill` overrides the "none" inherited from `Icon`. The outline is the same in
 * both states, so switching between them does not move the icon.
 */
export const HomeIcon = ({ isFilled = false }: { readonly isFilled?: boolean }) => (
  <Icon>
    <path
      d="m3.5 9 6.5-5.5L16.5 9v6.5a1 1 0 0 1-1 1H12v-4H8v4H4.5a1 1 0 0 1-1-1Z"
      fill={isFilled ? "currentColor" : "none"}
    />
  </Icon>
);

export const SideBarIcon = () => (
  <Icon>
    <rect x="3" y="4" width="14" height="12" rx="2.5" />
    <path d="M7.5 4v12" />
  </Icon>
);

export const ReloadIcon = () => (
  <Icon>
    <path d="M15.8 8.5A6 6 0 1 0 16 10.5M16 5v3.5h-3.5" />
  </Icon>
);

/**
 * The second half is the first one turned by 180 degrees around the centre at 10, 10. Change both
 * together.
 */
export const LinkIcon = () => (
  <Icon>
    <path d="M8.5 11.5a3 3 0 0 0 4.2 0l2.4-2.4a3 3 0 0 0-4.2-4.2l-.9.9M11.5 8.5a3 3 0 0 0-4.2 0l-2.4 2.4a3 3 0 0 0 4.2 4.2l.9-.9" />
  </Icon>
);

export const CheckIcon = () => (
  <Icon>
    <path d="m4.5 10.5 3.5 3.5 7.5-8" />
  </Icon>
);

export const ChevronDownIcon = () => (
  <Icon>
    <path d="m6 8 4 4 4-4" />
  </Icon>
);

/**
 * Each `h.01` is a line of almost no length, which the round caps turn into a dot as wide as the
 * stroke, here 2.2 units.
 */
export const MoreIcon = () => (
  <Icon>
    <path d="M4.5 10h.01M10 10h.01M15.5 10h.01" strokeWidth="2.2" />
  </Icon>
);

/**
 * The half circle of radius 5.25 starts at y 9.5 and so reaches down to 14.75, where the stand
 * begins.
 */
export const MicrophoneIcon = () => (
  <Icon>
    <rect x="7.5" y="2.75" width="5" height="9" rx="2.5" />
    <path d="M4.75 9.5a5.25 5.25 0 0 0 10.5 0M10 14.75v2.5" />
  </Icon>
);

/**
 * The dots sit at half the height of their boxes: 3.5 + 2.75 = 6.25 and 11 + 2.75 = 13.75.
 */
export const ServerIcon = () => (
  <Icon>
    <rect x="3" y="3.5" width="14" height="5.5" rx="1.75" />
    <rect x="3" y="11" width="14" height="5.5" rx="1.75" />
    <path d="M6 6.25h.01M6 13.75h.01" strokeWidth="1.6" />
  </Icon>
);

export const ArrowLeftIcon = () => (
  <Icon>
    <path d="M15.5 10h-11M9 5.5 4.5 10 9 14.5" />
  </Icon>
);

export const EnvelopeIcon = () => (
  <Icon>
    <rect x="2.75" y="4.5" width="14.5" height="11" rx="2.25" />
    <path d="m3.5 6.5 5.6 4a1.5 1.5 0 0 0 1.8 0l5.6-4" />
  </Icon>
);

export const PeopleIcon = () => (
  <Icon>
    <circle cx="7.75" cy="7" r="2.75" />
    <path d="M2.5 16a5.25 4.25 0 0 1 10.5 0M12.75 4.4a2.75 2.75 0 0 1 0 5.2M14.75 12.3A4.3 4.3 0 0 1 17.5 16" />
  </Icon>
);

export const UserEditIcon = () => (
  <Icon>
    <circle cx="8.5" cy="6.25" r="3" />
    <path d="M3 16.5c0-2.8 2.4-4.5 5.5-4.5M11 17l.5-2.4 3.7-3.7a1.34 1.34 0 0 1 1.9 1.9l-3.7 3.7Z" />
  </Icon>
);

export const SignOutIcon = () => (
  <Icon>
    <path d="M8 3.75H5.5a2 2 0 0 0-2 2v8.5a2 2 0 0 0 2 2H8M8.5 10h8M13.5 6.75 16.75 10l-3.25 3.25" />
  </Icon>
);

/**
 * The stand starts at 13.25, the lower edge of the screen (3.75 + 9.5).
 */
export const ScreenIcon = () => (
  <Icon>
    <rect x="2.75" y="3.75" width="14.5" height="9.5" rx="1.75" />
    <path d="M7 16.5h6M10 13.25v3.25" />
  </Icon>
);

export const WindowIcon = () => (
  <Icon>
    <rect x="2.75" y="4" width="14.5" height="12" rx="2" />
    <path d="M2.75 7.75h14.5M5.5 5.9h.01M7.75 5.9h.01" />
  </Icon>
);

/**
 * The shackle's legs end at y 9, the top edge of the body, so a change to one must follow in the
 * other.
 */
export const LockIcon = () => (
  <Icon>
    <rect x="4.5" y="9" width="11" height="7.75" rx="1.75" />
    <path d="M7 9V6.5a3 3 0 0 1 6 0V9" />
  </Icon>
);

export const WarningIcon = () => (
  <Icon>
    <path d="M10 3.5 17.25 16H2.75ZM10 8.25v3.5M10 13.9h.01" />
  </Icon>
);

/** The Zorbel logo, a bowl above a bar, as on the app icon. */
export const ZorbelMark = () => (
  <svg aria-hidden="true" className="brand-mark" viewBox="0 0 64 64">
    <rect width="64" height="64" rx="14.4" fill="#ff006b" />
    <path d="M12 18h40a20 20 0 0 1-40 0ZM12 42h40v4H12Z" fill="#ffffff" />
  </svg>
);
