/*
 * Reads a native menu through the automation interface as one flat list, so that tests can await
 * and pick an item by id at any depth.
 */
import type { MenuEntry, MenuOwner } from "../../runtime/shell/menus/menuControls.ts";
import type { Application } from "./application.ts";

/**
 * Puts a parent before its items: A holding B and C becomes A, B, C.
 */
const flatten = (entries: readonly MenuEntry[]): MenuEntry[] =>
  entries.flatMap((entry) => [entry, ...flatten(entry.items)]);

/** Drives a native menu by item id. */
export function createMenuDriver(application: Application, owner: MenuOwner) {
  const list = async () => flatten(await application.automation.menus.read(owner));

  function waitForItem(id: string, expected: Partial<MenuEntry>): Promise<MenuEntry> {
    // `id` is spread last, so `expected` can't replace it. Values are compared by identity.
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

/** Picks from the application menu as on Windows, which has no menu bar: with a button of the root page. */
export async function pickFromMenuButton(application: Application, id: string): Promise<void> {
  const menu = createMenuDriver(application, "open");
  await (await application.page("index.html")).click('button[aria-label="Settings and more"]');
  // This entry is found by its label and picked by its path. The item is then awaited in whichever
  // menu is open.
  const { path } = await application.waitFor("the button's menu", async () =>
    (await menu.list()).find(({ label }) => label === "All App Menus…"),
  );
  await application.automation.menus.pick("open", path);
  await menu.pick(id);
}
