/*
 * Takes the call reports of server tabs over IPC, keeps them in a `LiveCalls`, and tells the
 * platform's controls when the latest call changes. The controls are created on the first change,
 * and later changes wait for the same promise, so none is handled before creation has finished.
 * The returned function undoes the setup, even if the controls are still loading.
 */
import type { WebContents } from "electron";
import { handle, mainFrameOnly } from "../../ipc/handle.ts";
import type { Undo } from "../../lang/undo.shared.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { getLiveRootWindow } from "../../rootWindow/rootWindow.ts";
import { isServerTabContents } from "../../workspaceContents/workspaceContents.ts";
import { sanitizeActiveCall } from "./activeCall.ts";
import type { IslandWindowListeners } from "./islandWindow.ts";
import { LiveCalls } from "./liveCalls.ts";

const logger = createLogger("call-island");

interface CallControls {
  /** Call when the latest call has changed. */
  callChanged(isOtherCall: boolean): void;
  tearDown(): void;
}

async function createControls(calls: LiveCalls): Promise<CallControls | undefined> {
  if (process.platform === "darwin") {
    // Imported here so that this module loads the macOS code on macOS alone, and not before a call
    // is reported.
    const [{ CallIsland }, { IslandWindow }, { createNotchFinder }] = await Promise.all([
      import("./callIsland.ts"),
      import("./islandWindow.ts"),
      import("../../platform/nativeHelpers/notchProbe.ts"),
    ]);
    const createWindow = (listeners: IslandWindowListeners) => new IslandWindow(listeners);
    return new CallIsland({ calls, notch: createNotchFinder(), createWindow });
  }
  const { ThumbnailButtons } = await import("./thumbnailButtons.ts");
  const rootWindow = getLiveRootWindow();
  return rootWindow && new ThumbnailButtons(calls, rootWindow);
}

/** Lets the user control a call outside its page: around the notch on macOS, in the taskbar on Windows. */
export function setupCallIsland(): Undo {
  if (process.platform !== "darwin" && process.platform !== "win32") return () => {};
  let isTornDown = false;
  let controls: CallControls | undefined;
  let creation: Promise<void> | undefined;

  /** Loads the controls with the first call. */
  async function create(): Promise<void> {
    const created = await createControls(calls);
    // The teardown can run while the imports are pending. It finds `controls` undefined then, so
    // controls that arrive late must be torn down here.
    if (isTornDown) created?.tearDown();
    else controls = created;
  }

  const calls = new LiveCalls((isOtherCall) => {
    creation ??= create();
    creation
      .then(() => controls?.callChanged(isOtherCall))
      .catch((error) => logger.warn("Failed to show the controls of a call", error));
  });

  function handleSetCall(page: WebContents, report: object | null): boolean {
    if (!isServerTabContents(page)) return false;
    if (!report) {
      calls.end(page);
      return true;
    }
    const state = sanitizeActiveCall(report);
    if (state) calls.set(page, state);
    // A report that yields no state is answered as not accepted, and leaves the page's earlier
    // state in place.
    return state !== undefined;
  }

  const removeHandler = handle(
    "call-island/set-call",
    (page, report) => ({ accepted: handleSetCall(page, report) }),
    mainFrameOnly,
  );
  return () => {
    isTornDown = true;
    removeHandler();
    // Doesn't invoke the change listener, so the controls have to be torn down separately.
    calls.clear();
    controls?.tearDown();
    // A change that is still waiting for `creation` finds no controls here and does nothing.
    controls = undefined;
  };
}
