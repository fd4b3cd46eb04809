import type { ReactNode } from "react";
import { joinClassNames } from "../../kit/classNames.ts";
import { ArrowLeftIcon } from "../../kit/icons.tsx";
import { useSideBarVisibility } from "../sideBar/useSideBarVisibility.ts";
import { ChromeButton } from "../tabBar/ChromeButton.tsx";
import "./authFrame.css";

/* What the sign-in and the set-up screen have in common. */

interface AuthScreenProps {
  readonly className?: string;
  readonly children: ReactNode;
}

export function AuthScreen({ className, children }: AuthScreenProps) {
  const { isOccupyingLeftEdge } = useSideBarVisibility();
  return (
    <main
      className={joinClassNames("auth-screen", className)}
      data-rail={isOccupyingLeftEdge ? "beside" : "none"}
    >
      <div className="auth-scroll">{children}</div>
    </main>
  );
}

interface StatusNoticeProps {
  readonly tone: "warning" | "danger";
  readonly role: "status" | "alert";
  readonly children: ReactNode;
}

/** Notices are at the end of the sign-in screen, which may be out of view in a small window. */
const scrollIntoView = (notice: HTMLElement | null) => notice?.scrollIntoView({ block: "nearest" });

export function StatusNotice({ tone, role, children }: StatusNoticeProps) {
  return (
    <div ref={scrollIntoView} className="auth-notice" data-tone={tone} role={role}>
      {children}
    </div>
  );
}

export function BackButton({ label, onClick }: { readonly label: string; onClick(): void }) {
  return (
    <ChromeButton className="auth-back" label={label} onClick={onClick}>
      <ArrowLeftIcon />
    </ChromeButton>
  );
}
