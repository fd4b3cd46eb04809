/*
 * Runs the page's side of a calendar connection. It gets a challenge from the desktop application,
 * trades it at the service for a URL, and has the application open that URL. Each return of the
 * browser arrives as a deep link, whose host decides whether to redeem a code or to finish.
 */
import type { DesktopApi } from "../desktopApi.ts";
import { BEGIN_INTEGRATION_PATH, REDEEM_INTEGRATION_PATH } from "./addresses.ts";
import type { Report } from "./controls.ts";

let stopListening: (() => void) | undefined;

async function post(path: string, body: object): Promise<Response> {
  const response = await fetch(path, { method: "POST", body: JSON.stringify(body) });
  if (!response.ok) throw new Error(`The service answered ${response.status}`);
  return response;
}

/**
 * Connects a calendar through the system browser. The browser returns twice: first with a handoff code, which
 * this page redeems to prove that both belong to one user, and then with the provider's verdict.
 */
export async function connectIntegration(
  desktop: DesktopApi,
  wayBack: "loopback" | "link",
  report: Report,
): Promise<void> {
  const challenge = await desktop.prepareIntegrationOAuth();
  if (!challenge) return report("Refused");
  // Stays `false` for the way back by link, and JSON keeps it, so the service receives `port:
  // false`.
  const port = wayBack === "loopback" && (await desktop.getIntegrationOAuthLoopbackPort());
  const { url } = await (await post(BEGIN_INTEGRATION_PATH, { challenge, port })).json();

  async function openBrowser(waitingFor: string): Promise<void> {
    report(waitingFor);
    if (!(await desktop.startIntegrationOAuth(url))) report("The browser was not opened");
  }

  async function follow(link: string, verifier: string | undefined): Promise<void> {
    const { host, hash } = new URL(link);
    // `#a=1&b=2` becomes `{ a: "1", b: "2" }`.
    const fields = Object.fromEntries(new URLSearchParams(hash.slice(1)));
    if (host === "integration-bootstrap") {
      await post(REDEEM_INTEGRATION_PATH, { ...fields, verifier });
      return openBrowser("Waiting for consent in the browser…");
    }
    await desktop.cancelIntegrationOAuth();
    report(`${fields.provider}: ${fields.status}`);
  }

  // Without this, an earlier attempt's listener would handle the same link too.
  stopListening?.();
  stopListening = desktop.onIntegrationOAuthDeepLink((link, verifier) => {
    follow(link, verifier).catch((error) => report(`Failed: ${error}`));
  });
  // Comes after the subscription, so that no return is missed.
  await openBrowser("Waiting for the browser…");
}
