import type { User } from "../../../service/users.ts";
import type { Application } from "../application.ts";
import { createPage, type Page } from "../page.ts";

type Account = Pick<User, "userHash">;

/** How the service's last page says that the callback ended. See service/pages/account/returnToApp.ts. */
export type CallbackOutcome =
  "accepted" | "in-flight" | "app-link" | "refused" | "unreachable" | "unverified";

export type ProviderError = "access_denied" | "oauth_provider_error" | "oauth_link_requires_signin";

export interface BrowserSignIn {
  /** Defaults to the next URL that the application opens. */
  readonly url?: string;
  /** Further accounts that share the session. */
  readonly linked?: readonly Account[];
}

/** Picks an account on one of the service's sign-in pages, in the browser or in a window of the application. */
export async function chooseAccount(
  page: Page,
  user: Account,
  linked: readonly Account[] = [],
): Promise<void> {
  if (linked.length > 0) await page.click("summary");
  for (const { userHash } of linked) await page.click(`input[name=linked][value="${userHash}"]`);
  await page.click(`button[name=account][value="${user.userHash}"]`);
}

/** Returns a driver for the user's browser. It keeps working when the application is restarted. */
export function createSystemBrowser(application: Application) {
  let seen = { by: application.automation, count: 0 };

  /** Waits until the application has opened a URL that this driver has not seen, and returns the newest. */
  async function nextUrl(): Promise<string> {
    const { automation } = application;
    const seenCount = seen.by === automation ? seen.count : 0;
    const urls = await application.waitFor("the application to open a URL in the browser", async () => {
      const opened = await automation.systemShell.readOpenedUrls();
      return opened.length > seenCount && opened;
    });
    seen = { by: automation, count: urls.length };
    return urls.at(-1)!;
  }

  /** Shows `url`, or else the next URL that the application opens, and returns the browser's page. */
  async function open(url?: string): Promise<Page> {
    const id = await application.automation.systemBrowser.open(url ?? (await nextUrl()));
    return createPage(id, application.automation, application.waitFor);
  }

  const close = () => application.automation.systemBrowser.close();

  async function finish(page: Page): Promise<CallbackOutcome> {
    const outcome = await page.waitFor<CallbackOutcome>("document.body?.dataset.outcome");
    if (outcome === "app-link") {
      const link = await page.evaluate<string>("document.querySelector('a').href");
      await application.waitFor("the link to reach the application", async () =>
        (await application.automation.systemBrowser.readLinksToApplication()).includes(link),
      );
    }
    await close();
    return outcome;
  }

  return {
    nextUrl,
    open,
    close,
    /** Chooses the account, waits for the callback to be delivered, and closes the browser. */
    async signIn(user: Account, { url, linked }: BrowserSignIn = {}): Promise<CallbackOutcome> {
      const page = await open(url);
      await chooseAccount(page, user, linked);
      return finish(page);
    },
    /** Like `signIn`, but the callback carries an error. "access_denied" is the user's Cancel. */
    async fail(error: ProviderError, { url }: Pick<BrowserSignIn, "url"> = {}): Promise<CallbackOutcome> {
      const page = await open(url);
      if (error !== "access_denied") await page.click("summary");
      await page.click(`button[name=error][value=${error}]`);
      return finish(page);
    },
  };
}
