/*
 * Checks which dialog is open after sequences of actions, using the real store and the wired
 * mirror. Each test passes `run` a list of steps, and each step pairs an act with the dialog
 * expected afterwards. The order of the steps is the point of most tests, since a waiting update
 * offer depends on what was opened and closed before it.
 */
import assert from "node:assert/strict";
import { afterEach, beforeEach, test } from "node:test";
import { claimTerminalAction, releaseTerminalAction } from "../../lifecycle/terminalAction.ts";
import {
  screenSharingIncludeSystemAudioAtom,
  screenSharingSourceKindAtom,
} from "../../state/live/screenSourcePresets.shared.ts";
import { setNewUpdateVersion } from "../../state/live/updateStatus.shared.ts";
import * as actions from "../../store/actions.shared.ts";
import { desktopStore, internalDispatch, listen, markStoreReady } from "../../store/store.shared.ts";
import {
  clearCacheTargetWebContentsIdAtom,
  type OpenDialogKey,
  openDialogAtom,
  setOpenDialog,
} from "./openDialog.shared.ts";
import { closeDialogForCall, wireOpenDialogMirror } from "./openDialogMirror.ts";

markStoreReady();

/**
 * The second element is the dialog that must be open once the act has settled, or null for none.
 */
type Step = [act: () => void, openDialog: OpenDialogKey | null];

/**
 * Returns a function instead of dispatching, so that a step can be listed before it runs.
 */
const send = (type: string, payload?: unknown) => () => internalDispatch({ type, payload });

const openAbout = send(actions.MENU_BAR_ABOUT_CLICKED);
const closeAbout = send(actions.ABOUT_DIALOG_DISMISSED);
const requestSource = send(actions.WORKSPACE_VIEW_SCREEN_SHARING_SOURCE_REQUESTED, {
  kind: "window",
  includeSystemAudio: true,
});

/**
 * The version is stored first, because the mirror ignores the action while there is no offer in
 * the store.
 */
function offerUpdate(): void {
  setNewUpdateVersion("9.0.0");
  send(actions.UPDATES_NEW_VERSION_AVAILABLE, "9.0.0")();
}

async function run(...steps: Step[]): Promise<void> {
  for (const [index, [act, expected]] of steps.entries()) {
    act();
    // A waiting offer is presented in a microtask after the last dialog closes. Awaiting a
    // resolved promise lets that microtask run before the check.
    await Promise.resolve();
    assert.equal(desktopStore.get(openDialogAtom), expected, `step ${index + 1}`);
  }
}

let unwire = () => {};
// Wires the mirror afresh, since a started drain lasts as long as its wiring and would block the
// dialogs of later tests.
beforeEach(() => {
  unwire = wireOpenDialogMirror();
});
afterEach(() => {
  // Comes first, so that the mirror doesn't react to the resets below.
  unwire();
  setOpenDialog(null);
  setNewUpdateVersion(null);
});

// Dismissing About while another dialog is open changes nothing, whereas the action for an
// unavailable overlay closes whichever dialog is open.
test("a newer dialog replaces the open one, and only its own dismissal closes it", () =>
  run(
    [openAbout, "about"],
    [send(actions.EXTERNAL_MEETING_SETTINGS_DIALOG_OPENED), "external-meeting-settings"],
    [closeAbout, "external-meeting-settings"],
    [send(actions.EXTERNAL_MEETING_SETTINGS_DIALOG_DISMISSED), null],
    [openAbout, "about"],
    [send(actions.OVERLAY_DIALOG_UNAVAILABLE), null],
  ));

test("Force Reload opens only for a valid page id, and forgets it on close", async () => {
  // Zero, a negative number, a fraction, a string and a missing id each fail the check for a
  // positive safe integer.
  for (const id of [0, -1, 1.5, "7", undefined]) await run([send(actions.CLEAR_CACHE_TRIGGERED, id), null]);
  await run([send(actions.CLEAR_CACHE_TRIGGERED, 7), "clear-cache"]);
  assert.equal(desktopStore.get(clearCacheTargetWebContentsIdAtom), 7);
  await run([send(actions.CLEAR_CACHE_DIALOG_KEEP_LOGIN_DATA_CLICKED, 7), null]);
  assert.equal(desktopStore.get(clearCacheTargetWebContentsIdAtom), null);
});

// The first step has no stored version, so nothing opens. The offer then waits behind About twice:
// once because it arrived later, once because About replaced it. After its own dismissal it no
// longer returns.
test("an update offer waits for the open dialog, and returns after one that replaced it", () =>
  run(
    [send(actions.UPDATES_NEW_VERSION_AVAILABLE), null],
    [openAbout, "about"],
    [offerUpdate, "about"],
    [closeAbout, "update"],
    [openAbout, "about"],
    [closeAbout, "update"],
    [send(actions.UPDATE_DIALOG_DISMISSED), null],
    [openAbout, "about"],
    [closeAbout, null],
  ));

test("a call postpones the update offer, also one that waits, and closes any other dialog", async (t) => {
  const closed: string[] = [];
  // Selects actions by the wording of their type, so the list also shows any unexpected dismissal
  // and the order of them all.
  const isClosing = ({ type }: actions.DesktopAction) => /dismissed|later/.test(type);
  t.after(listen(isClosing, ({ type }) => closed.push(type)));

  const postponed = [actions.UPDATE_DIALOG_REMIND_UPDATE_LATER_CLICKED, actions.UPDATE_DIALOG_DISMISSED];
  // The first call finds no dialog and no waiting offer, so it adds nothing to `closed`.
  await run([closeDialogForCall, null], [openAbout, "about"], [closeDialogForCall, null]);
  // `splice(0)` returns the entries and empties the list, so the next check starts from nothing.
  assert.deepEqual(closed.splice(0), [actions.ABOUT_DIALOG_DISMISSED]);
  await run([offerUpdate, "update"], [closeDialogForCall, null]);
  assert.deepEqual(closed.splice(0), postponed);
  // Either order ends with About open and the offer waiting. The offer must be postponed before
  // About is dismissed, or it would open in About's place.
  for (const [first, second] of [
    [openAbout, offerUpdate],
    [offerUpdate, openAbout],
  ] as const) {
    first();
    await run([second, "about"], [closeDialogForCall, null]);
    assert.deepEqual(closed.splice(0), [...postponed, actions.ABOUT_DIALOG_DISMISSED]);
  }
  // The offer that the user has closed stays closed.
  await run([openAbout, "about"], [closeDialogForCall, null]);
  assert.deepEqual(closed, [actions.ABOUT_DIALOG_DISMISSED]);
});

test("an offer that is withdrawn or installed closes, and does not return", async () => {
  // The two endings reach the mirror by different routes: a cleared version through the atom's
  // subscription, a settled install through an action.
  for (const end of [() => setNewUpdateVersion(null), send(actions.UPDATES_INSTALL_REQUEST_SETTLED)]) {
    await run([offerUpdate, "update"], [end, null]);
    // Here the offer ends while it waits behind About, so About stays open and nothing follows it.
    await run([offerUpdate, "update"], [openAbout, "about"], [end, "about"], [closeAbout, null]);
  }
});

// The request's payload fills the picker's atoms. A dismissal of the picker must not close About
// after About has replaced it.
test("the picker opens as requested, and closes when the user picks or dismisses it", async () => {
  await run([requestSource, "screen-sharing"]);
  assert.equal(desktopStore.get(screenSharingSourceKindAtom), "window");
  assert.equal(desktopStore.get(screenSharingIncludeSystemAudioAtom), true);
  await run(
    [openAbout, "about"],
    [send(actions.SCREEN_SHARING_DIALOG_DISMISSED), "about"],
    [requestSource, "screen-sharing"],
    [send(actions.SCREEN_SHARING_DIALOG_DISMISSED), null],
    [requestSource, "screen-sharing"],
    [send(actions.WORKSPACE_VIEW_SCREEN_SHARING_SOURCE_RESPONDED, { sourceId: "screen:1" }), null],
  );
});

// The drain both closes About and bars new dialogs, so the waiting offer is held back although its
// turn has come, and About can't open again.
test("the quit drain closes the dialog for good, and no waiting offer takes its place", () =>
  run(
    [openAbout, "about"],
    [offerUpdate, "about"],
    [send(actions.APP_TERMINAL_DRAIN_STARTED), null],
    [openAbout, null],
  ));

// The offer keeps waiting when About closes during the relaunch. Releasing the action presents
// nothing by itself; the offer opens when the next dialog closes.
test("an offer that waits during a failed relaunch is presented after the next dialog", () =>
  run(
    [openAbout, "about"],
    [offerUpdate, "about"],
    [() => claimTerminalAction("relaunch"), "about"],
    [closeAbout, null],
    [() => releaseTerminalAction("relaunch"), null],
    [openAbout, "about"],
    [closeAbout, "update"],
  ));

// The claim on quit is held to the end, so tests that need to open dialogs belong above this one.
test("during a terminal action the open dialog stays, but no other opens", () =>
  run(
    [openAbout, "about"],
    [() => claimTerminalAction("quit"), "about"],
    [requestSource, "about"],
    [closeAbout, null],
    [offerUpdate, null],
  ));
