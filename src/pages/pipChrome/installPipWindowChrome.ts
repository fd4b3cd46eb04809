/*
 * Sets up the controls of a picture-in-picture window once per page and connects them to the
 * desktop bridge. The elements are created first, since the idle mode needs the toolbar, and the
 * gestures and buttons in turn need its `activate` to keep the controls visible during use. The
 * layout button asks the hosted application first, then the desktop, and falls back to the
 * window's measured size if no layout is reported.
 */
import {
  getOtherPipLayout,
  getPipLayout,
  type PipChromeOptions,
  type PipLayout,
} from "../../calls/pictureInPicture/pipProtocol.shared.ts";
import { addChromeElements } from "./chromeElements.ts";
import { callDesktop } from "./desktopPip.ts";
import { createIdleMode } from "./idleMode.ts";
import { enableWindowDrag, enableWindowResize } from "./windowGestures.ts";

/** The hosted application may arrange its own content for a layout, and resize the window itself. */
interface OpenerWindow extends Window {
  /**
   * A truthy result means that the application has taken over the switch.
   */
  readonly __desktopPipLayoutSelection?: { toggleLayout?(request: { nextLayout: PipLayout }): unknown };
}

declare global {
  interface Window {
    __desktopPipChromeInstalled?: boolean;
  }
}

const readLayout = () => getPipLayout({ width: innerWidth, height: innerHeight });

/** Returns false if the document has no head or body yet. */
export function installPipWindowChrome(options: PipChromeOptions): boolean {
  // A repeated call reports success without adding a second set of elements and listeners.
  if (window.__desktopPipChromeInstalled) return true;
  // Checked before the flag is set, so that a call made too early can be repeated.
  if (!document.head || !document.body) return false;
  window.__desktopPipChromeInstalled = true;
  document.documentElement.dataset.desktopPip = "true";
  document.documentElement.classList.toggle("__desktop-pip-opaque", options.isOpaque);
  const { toolbar, buttons, resizeGrip } = addChromeElements(options);
  const { activate } = createIdleMode(toolbar);
  enableWindowDrag(activate);
  enableWindowResize(resizeGrip, activate);

  buttons.minimize?.addEventListener("click", (event) => {
    event.stopPropagation();
    activate();
    void callDesktop("minimize PiP window", (desktop) => desktop.minimize?.());
  });
  buttons.expand.addEventListener("click", (event) => {
    event.stopPropagation();
    // Runs if the expand call throws or rejects: the opener gets the focus and this window closes.
    const leave = () => {
      window.opener?.focus();
      window.close();
    };
    void callDesktop("expand PiP window", (desktop) => desktop.expand?.(), leave);
  });
  manageLayout(buttons.layout, options.labels, activate);
  return true;
}

function manageLayout(
  button: HTMLButtonElement,
  labels: PipChromeOptions["labels"],
  activate: () => void,
): void {
  // The last known layout. A click asks for the opposite of it, so each path that learns of a new
  // layout has to go through `setLayoutButtonState`.
  let layout = readLayout();

  function setLayoutButtonState(next: PipLayout): void {
    layout = next;
    // The label names what a click will do, not the current state: in the horizontal layout it
    // offers the vertical one.
    const label = layout === "horizontal" ? labels.switchToVertical : labels.switchToHorizontal;
    button.dataset.layout = layout;
    button.ariaLabel = label;
    button.title = label;
  }

  button.addEventListener("click", async (event) => {
    event.stopPropagation();
    activate();
    const nextLayout = getOtherPipLayout(layout);
    // Once the application has switched, the desktop must not be asked as well, or the layout
    // would be toggled twice.
    if (requestAppLayoutToggle(nextLayout)) return setLayoutButtonState(nextLayout);
    const reply = await callDesktop("toggle PiP layout", (desktop) => desktop.toggleLayout?.());
    setLayoutButtonState(reply?.layout ?? readLayout());
  });
  window.addEventListener("resize", () => setLayoutButtonState(readLayout()));
  setLayoutButtonState(layout);
  // The measured layout serves until the desktop answers, and is measured again if it gives none.
  void callDesktop("read PiP layout", (desktop) => desktop.getState?.()).then((state) =>
    setLayoutButtonState(state?.layout ?? readLayout()),
  );
}

/** Returns true if the hosted application has switched the layout itself. */
function requestAppLayoutToggle(nextLayout: PipLayout): boolean {
  try {
    const opener: OpenerWindow | null = window.opener;
    if (opener?.__desktopPipLayoutSelection?.toggleLayout?.({ nextLayout })) return true;
  } catch {
    // The opener has navigated to another origin, or its own code has failed.
  }
  const controls = [...document.querySelectorAll<HTMLElement>(`[data-pip-layout-toggle="${nextLayout}"]`)];
  // An element that is not rendered, for example under `display: none`, has a width and height of
  // 0 and is passed over.
  const control = controls.find(({ offsetWidth, offsetHeight }) => offsetWidth > 0 && offsetHeight > 0);
  control?.click();
  return control !== undefined;
}
