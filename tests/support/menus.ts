import type { MenuEntry, MenuOwner } from "../../runtime/shell/menus/menuControls.ts";
import type { Application } from "./application.ts";

const flatten = (entries: readonly MenuEntry[]): MenuEntry[] =>
  entries.flatMap((entry) => [entry, ...flatten(entry.items)]);

/** Drives a native menu by item id. */
export function createMenuDriver(application: Application, owner: MenuOwner) {
  const list = async () => flatten(await application.automation.menus.read(owner));

  function waitForItem(id: string, expected: Partial<MenuEntry>): Promise<MenuEntry> {
    const matches = (entry: MenuEntry) =>
      Object.entries({ ...expected, id }).every(([name, value]) => entry[name as "id"] === value);
    return application.waitFor(`the menu item ${id} ${JSON.stringify(expected)}`, async () =>
      (await list()).find(matches),
    );
  }

  return {
    list,
    waitForItem,
    async pick(id: string): Promise<void> {
      await waitForItem(id, { enabled: true });
      await application.automation.menus.pick(owner, id);
    },
  };
}
