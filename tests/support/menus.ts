import type { MenuEntry, MenuOwner } from "../../runtime/shell/menuControls.ts";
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

/** Returns the first window, and a wait for some of its fields to have the given values. */
export function watchRootWindow(application: Application) {
  const readWindow = async () => (await application.automation.windows.list())[0]!;
  const waitForWindow = (expected: Partial<Awaited<ReturnType<typeof readWindow>>>) =>
    application.waitFor(`the window to be ${JSON.stringify(expected)}`, async () => {
      const window = await readWindow();
      return Object.entries(expected).every(([name, value]) => window[name as "id"] === value);
    });
  return { readWindow, waitForWindow };
}
