/*
 * Hides the first two workspaces of a signed-in win32 application from the sidebar, then brings
 * them back through the restore items of a menu. The application is started once for the whole
 * module and handed on to testMenuItems, so both uses share one sign-in and one sidebar.
 */
import { test } from "node:test";
import { WORKSPACE_SERVERS } from "../service/workspaces.ts";
import { getServerId } from "../src/servers/serverIdentity.shared.ts";
import { openAccountScreens } from "./support/accounts/accountScreens.ts";
import { pickFromTopBarMenu } from "./support/accounts/accounts.ts";
import { testMenuItems } from "./support/menuItems.ts";
import { pickFromMenuButton } from "./support/menus.ts";
import { startSignedIn } from "./support/signedIn.ts";
import { createUser } from "./support/user.ts";

const servers = WORKSPACE_SERVERS.slice(0, 2);
const application = await startSignedIn({ platform: "win32" }, servers);

test("hidden workspaces can be restored although none is left", async () => {
  const { pickFromMenuOf, shownPage } = createUser(application);
  await (await shownPage(servers[0]!.workspaceName!)).waitFor(
    "document.documentElement.dataset.zorbelAppRendered",
  );
  for (const { workspaceName } of servers.toReversed())
    await pickFromMenuOf(`.workspace-button[title^="${workspaceName}"]`, "Hide from Sidebar");
  const { clickButton, waitForText } = await openAccountScreens(application);
  await waitForText("No workspaces yet");
  await pickFromTopBarMenu(application, "Add Another Account");
  await waitForText("Welcome to Zorbel");
  await clickButton("Back");
  await waitForText("No workspaces yet");
  // The restore items are found by server id. Waiting for the workspace's page proves that the
  // page is shown again, not just the button.
  for (const server of servers) {
    await pickFromMenuButton(application, `restore:${getServerId(server)}`);
    await shownPage(server.workspaceName!);
  }
});

testMenuItems(application, "win32");
