/*
 * Defines the playground's controls for trying out the desktop application's bridge, grouped into
 * sections. Small factories wrap each bridge call in a control and turn its answer into a short
 * text, and the longer flows have functions of their own above the table. Almost all go through
 * `control`, which handles a missing bridge; filling the cache needs none and so stands apart.
 */
import type { DesktopApi } from "../desktopApi.ts";
import { navigate } from "../router.ts";
import { connectIntegration } from "./connectIntegration.ts";
import { type Control, type Report, type Section, showResult } from "./controls.ts";

/* Controls that call the desktop application's bridge. */

const BOOT_RETRY_ID = "zorbel-boot-retry";
/**
 * Checking and filling must use the same name, or the state shown would be that of another cache.
 */
const CACHE_NAME = "playground";

function control(
  id: string,
  label: string,
  expected: string,
  run: (desktop: DesktopApi, report: Report) => unknown,
): Control {
  // Looks for the bridge at each run and not when the table is built, so the controls can be
  // listed in an ordinary browser too.
  return { id, label, expected, run: (report) => (window.Zorbel ? run(window.Zorbel, report) : "No bridge") };
}

/** For members that return nothing. */
const sender = (id: string, label: string, expected: string, send: (desktop: DesktopApi) => unknown) =>
  control(id, label, expected, async (desktop) => {
    // "Sent" means only that the call came back without an error. Waiting also covers members that
    // return a promise, whose rejection would keep "Sent" from being returned.
    await send(desktop);
    return "Sent";
  });

/** For members that answer whether they did what was asked. */
const request = (
  id: string,
  label: string,
  expected: string,
  ask: (desktop: DesktopApi) => Promise<boolean>,
) => control(id, label, expected, async (desktop) => ((await ask(desktop)) ? "Done" : "Refused"));

/**
 * Navigation has to finish first, because the address handed over is read from `location`
 * afterwards and must be that of the live meeting.
 */
async function handOverMeeting(desktop: DesktopApi): Promise<boolean> {
  await navigate("/meetings/weekly-round/live");
  return desktop.moveLiveSessionToTab(location.href);
}

/**
 * Goes through the steps of an outgoing call in order: get an intent, bind it to a meeting, open
 * the tab. If either of the first two is refused, no tab opens and the control shows "Refused".
 */
async function startCall(desktop: DesktopApi): Promise<boolean> {
  const intentId = await desktop.prepareOutgoingCall("voice");
  if (!intentId || !(await desktop.bindOutgoingCall(intentId, "quick-call"))) return false;
  // The hash in this path must be the one that the intent was bound to, here "quick-call".
  await desktop.openUrlInNewTab(`${location.origin}/meetings/quick-call/live?prejoin=skip&call=voice`);
  return true;
}

/**
 * The nonce from the first step is the key to the second. A false answer ends it there, without
 * calling `completePopupRetirement`.
 */
async function retirePopups(desktop: DesktopApi): Promise<boolean> {
  const nonce = await desktop.beginPopupRetirement();
  return nonce !== false && desktop.completePopupRetirement(nonce);
}

async function askForControl(desktop: DesktopApi): Promise<string> {
  // The default applies only when the answer has no `error`, so a refusal without a reason still
  // shows a text.
  const { success, error = "Refused" } = await desktop.requestComputerControlAccess();
  return success ? "Allowed" : error;
}

/** Only for commands that work without the native agent-desktop program. */
const agentCommand = (id: string, label: string, expected: string, command: object) =>
  control(id, label, expected, async (desktop) => {
    const { error, width, height } = await desktop.requestComputerControl(command);
    // An error comes first, then a size if there is one: a width of 1280 and a height of 800 read
    // "1280 × 800 pixels". A command without a size, such as waiting, gives "Done".
    return error ?? (width ? `${width} × ${height} pixels` : "Done");
  });

/**
 * Changes the page itself as well as telling the desktop application, so that both show the same
 * scheme.
 */
function switchScheme(desktop: DesktopApi, scheme: "light" | "dark"): void {
  document.documentElement.style.colorScheme = scheme;
  desktop.setColorScheme(scheme);
}

export async function showCacheState(): Promise<void> {
  // The id must match the control in the last section, since the result is shown by id. Being
  // exported, this can also show the state without anyone clicking.
  showResult("fill-cache", (await caches.has(CACHE_NAME)) ? "The cache is filled" : "The cache is empty");
}

async function fillCache(): Promise<void> {
  // Storing under the same URL replaces the entry, so filling twice leaves a single one.
  await (await caches.open(CACHE_NAME)).put("/stale.js", new Response("stale"));
  await showCacheState();
}

/**
 * The ids should stay unique, because results are assigned to controls by id. `expected` tells the
 * user what to look for and is not checked by code here, whereas the text that `run` returns is
 * what the bridge answered.
 */
export const BRIDGE_SECTIONS: readonly Section[] = [
  {
    title: "Meetings",
    controls: [
      request("hand-over", "Enter a live meeting", "From Home, it moves to its own tab", handOverMeeting),
      request("start-call", "Start a call", "A tab for the call, on one click", startCall),
      request("capture-settings", "Microphone settings", "The settings of macOS or Windows", (desktop) =>
        desktop.openCapturePermissionSettings("microphone"),
      ),
    ],
  },
  {
    title: "Integrations",
    controls: [
      control(
        "connect-loopback",
        "Connect over loopback",
        "The browser asks for consent",
        (desktop, report) => connectIntegration(desktop, "loopback", report),
      ),
      control("connect-link", "Connect by link", "The same, returning by an app link", (desktop, report) =>
        connectIntegration(desktop, "link", report),
      ),
      request("retire-popups", "Give up", "Ends the attempt; closes blank and sign-in windows", retirePopups),
    ],
  },
  {
    title: "The window around the page",
    controls: [
      request("copy", "Copy a text", "“Copied in the playground” is in the clipboard", (desktop) =>
        desktop.writeTextToClipboard("Copied in the playground"),
      ),
      sender("bridge-tab", "Ask for a tab", "A tab", (desktop) =>
        desktop.openUrlInNewTab(`${location.origin}/documents`),
      ),
      control("foreground", "Is this workspace in front?", "Also from a background tab", async (desktop) =>
        (await desktop.isWorkspaceForeground()) ? "In front" : "Not in front",
      ),
      sender("badge-count", "Badge of 42", "In the side bar", (desktop) => desktop.setBadge(42)),
      sender("badge-dot", "Badge without a number", "In the side bar", (desktop) => desktop.setBadge("•")),
      sender("badge-none", "No badge", "In the side bar", (desktop) => desktop.setBadge()),
      sender(
        "signed-out",
        "Report signed out",
        "The session is restored, or the side bar shows a mark if you have left",
        (desktop) => desktop.setUserLoggedIn(false),
      ),
      sender("signed-in", "Report signed in", "The mark goes", (desktop) => desktop.setUserLoggedIn(true)),
      sender("scheme-dark", "Dark", "The window and its boundary line follow", (desktop) =>
        switchScheme(desktop, "dark"),
      ),
      sender("scheme-light", "Light", "The window and its boundary line follow", (desktop) =>
        switchScheme(desktop, "light"),
      ),
    ],
  },
  {
    title: "Computer control",
    controls: [
      control(
        "control-access",
        "Ask for control",
        "A consent dialog; Cancel blocks it for 15 seconds",
        askForControl,
      ),
      agentCommand("control-screenshot", "Take a screenshot", "A bar with Stop, for 20 seconds", {
        action: "screenshot",
      }),
      agentCommand("control-wait", "Work for 5 seconds", "Fails after Stop or a tab switch", {
        action: "wait",
        duration: 5,
      }),
      request(
        "control-off",
        "Turn control off",
        "The bar goes and commands are refused",
        async (desktop) => (await desktop.turnOffComputerControl()).success,
      ),
    ],
  },
  {
    title: "A failed start",
    controls: [
      { id: "fill-cache", label: "Fill the cache", expected: "Survives an ordinary reload", run: fillCache },
      // The bridge takes the click by the button's id, so the handler runs only where there is no bridge.
      control(
        BOOT_RETRY_ID,
        "Try again",
        "Empties the cache and reloads, at most every 30 seconds",
        () => {},
      ),
    ],
  },
];
