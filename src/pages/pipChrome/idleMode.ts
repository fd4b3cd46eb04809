const PIP_IDLE_DELAY_MS = 1800;

interface IdleMode {
  /** Shows the controls until the pointer has been still for a while. */
  activate(): void;
}

/** Fades the controls while the pointer is still or outside the window. */
export function createIdleMode(toolbar: HTMLElement): IdleMode {
  const root = document.documentElement;
  let timer: ReturnType<typeof setTimeout> | undefined;

  function setActive(isActive: boolean): void {
    root.dataset.desktopPipActive = String(isActive);
    root.classList.toggle("__desktop-pip-idle", !isActive);
  }

  function idleAfter(milliseconds: number): void {
    clearTimeout(timer);
    timer = setTimeout(() => {
      // A button that was clicked with the mouse keeps the focus, but is not `:focus-visible`.
      if (!toolbar.querySelector(":focus-visible")) setActive(false);
    }, milliseconds);
  }

  function activate(): void {
    setActive(true);
    idleAfter(PIP_IDLE_DELAY_MS);
  }

  const idleLater = () => idleAfter(PIP_IDLE_DELAY_MS);
  window.addEventListener("pointermove", activate, { passive: true });
  window.addEventListener("mousedown", activate, { capture: true });
  window.addEventListener("focus", activate);
  window.addEventListener("blur", idleLater);
  root.addEventListener("pointerenter", activate);
  root.addEventListener("pointerleave", () => idleAfter(0));
  toolbar.addEventListener("focusin", activate);
  toolbar.addEventListener("focusout", idleLater);
  activate();
  return { activate };
}
