/*
 * Launches the application with a workspace link before anyone has signed in, signs in through the
 * system browser helper, and checks that the link's page is shown and stays last among the
 * window's pages.
 */
import { test } from "node:test";
import { startService } from "../service/service.ts";
import { MARA } from "../service/users.ts";
import { WORKSPACES, workspaceUrl } from "../service/workspaces.ts";
import { PRODUCTION_ROOT } from "../src/palvixProtocol/serviceHostNames.shared.ts";
import { createSystemBrowser } from "./support/accounts/systemBrowser.ts";
import { startApplication } from "./support/application.ts";

test("a link that starts the application waits for the sign-in, then opens in its workspace", async (t) => {
  const service = await startService();
  t.after(() => service.stop());
  const link = `${workspaceUrl(WORKSPACES[1]!, PRODUCTION_ROOT)}documents/tide-gauge`;
  await using application = await startApplication({ network: service.network, arguments: [link] });
  // The sign-in must not begin before this line appears; otherwise it could finish before the link
  // was handled, and nothing would have waited.
  await application.waitForOutput(/Showing sign-in for a workspace this install does not hold/);

  await (await application.page("index.html")).click("button[data-provider=google]");
  await createSystemBrowser(application).signIn(MARA);
  const page = await application.shownPage({ url: link });
  await page.waitFor("document.documentElement.dataset.zorbelAppRendered");
  await application.waitFor("the link's tab to stay in front", async () => {
    const [window] = await application.automation.windows.list();
    return window?.pages.at(-1)?.id === page.id;
  });
});
