/*
 * Checks the two directions of a workspace switch. A selection that comes from the main process
 * changes the view atom and sends nothing, while `selectWorkspace` changes the atom and sends one
 * message.
 */
import assert from "node:assert/strict";
import { test } from "node:test";

const sent: string[] = [];
// Must be in place before the modules load, so the test imports them dynamically. Static imports
// would run before this line.
Object.assign(globalThis, {
  desktopIpc: {
    on: () => () => {},
    invoke: async () => undefined,
    send: (channel: string) => sent.push(channel),
  },
});

test("follows the main process's selection without writing it back", async () => {
  const { applyActionToCurrentView, selectWorkspace } = await import("./pageDispatch.ts");
  const { currentViewAtom } = await import("../../state/settings/currentView.shared.ts");
  const { SIDE_BAR_SERVER_SELECTED } = await import("../../store/actions.shared.ts");
  const { desktopStore } = await import("../../store/store.shared.ts");

  for (const payload of ["one", ""]) applyActionToCurrentView({ type: SIDE_BAR_SERVER_SELECTED, payload });
  assert.deepEqual([desktopStore.get(currentViewAtom), sent], [{ url: "one" }, []]);
  selectWorkspace("two");
  assert.deepEqual(
    [desktopStore.get(currentViewAtom), sent],
    [{ url: "two" }, ["atom-state/currentView/set"]],
  );
});
