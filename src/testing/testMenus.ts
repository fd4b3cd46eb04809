import type { TestContext } from "node:test";
import type { MenuEntry, MenuOwner } from "../../runtime/shell/menus/menuControls.ts";
import type { ExternalMeetingState } from "../state/live/meetingState.shared.ts";
import { controls, createTestRootWindow } from "./testRootWindow.ts";

export const WORKSPACE = { id: "larkspur", url: "https://larkspur.palvix.test/", workspaceName: "Larkspur" };

const flatten = (entries: readonly MenuEntry[]): MenuEntry[] =>
  entries.flatMap((entry) => (entry.items.length > 0 ? flatten(entry.items) : entry));

/** Drives one native menu by item id. */
export function driveMenu(getOwner: () => MenuOwner) {
  const list = () => flatten(controls.menus.read(getOwner())).filter(({ id }) => id);
  return {
    list,
    item: (id: string) => list().find((entry) => entry.id === id),
    listEnabled: () => list().flatMap(({ id, enabled }) => (enabled ? id : [])),
    pick: (id: string) => controls.menus.pick(getOwner(), id),
    readIdentity: () => controls.menus.readIdentity(getOwner()),
  };
}

/** Shows a test root window with one workspace selected, and loads the state that the menus read. */
export async function showWindowForMenus(test: TestContext, platform: NodeJS.Platform) {
  const root = await createTestRootWindow(test, platform, platform === "darwin" ? "15.0" : undefined);
  const { load } = root;
  const zorbel = {
    ...root,
    ...(await load<typeof import("../state/live/meetingState.shared.ts")>(
      "../state/live/meetingState.shared.ts",
    )),
    ...(await load<typeof import("../state/live/updateStatus.shared.ts")>(
      "../state/live/updateStatus.shared.ts",
    )),
    ...(await load<typeof import("../store/atomSync.shared.ts")>("../store/atomSync.shared.ts")),
    ...(await load<typeof import("../rootWindow/overlay/openDialog.shared.ts")>(
      "../rootWindow/overlay/openDialog.shared.ts",
    )),
  };
  await root.show();
  root.setServers(WORKSPACE);
  root.desktopStore.set(root.currentViewAtom, { url: WORKSPACE.id });
  const dispatched: string[] = [];
  root.subscribeBeforeDispatch(({ type }) => dispatched.push(type));
  return {
    ...zorbel,
    takeDispatched: () => dispatched.splice(0),
    setMeeting: (changes: Partial<ExternalMeetingState>) =>
      zorbel.setExternalMeeting({ ...root.desktopStore.get(zorbel.externalMeetingAtom), ...changes }),
  };
}
