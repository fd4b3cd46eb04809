/*
 * Plays the service's part when an integration is connected. begin records an attempt and returns
 * a URL for the browser; the first visit to it sends the browser on to the application with a code
 * and a handoff. redeem checks these together with a verifier, and from then on the same URL shows
 * the consent page. The code ties the three steps together through a map held in memory.
 */
import { createHash, randomBytes } from "node:crypto";
import { DESKTOP_APP_AUTH_HANDLER } from "../../src/palvixProtocol/appLinks.shared.ts";
import { DEVELOPMENT_ROOT } from "../../src/palvixProtocol/serviceHostNames.shared.ts";
import { createPlainPage, redirectTo } from "./plainPage.ts";

export const CALLBACK_BINDING_PATH = "/api/v1/oauth/callback-binding";

const PROVIDER = "google-calendar";

interface Attempt {
  /**
   * The SHA-256 digest of the verifier in base64url, which redeem computes again to compare.
   */
  readonly challenge: string;
  /** False if the browser returns by an app link. */
  readonly port: number | false;
  /**
   * begin does not return it, so the application learns it only through the browser's visit.
   */
  readonly handoff: string;
  isRedeemed: boolean;
}

/**
 * 36 bytes give exactly 48 base64url characters, all of which can stand in a URL unescaped.
 */
const createSecret = () => randomBytes(36).toString("base64url");

function createConsentPage(): Response {
  const answer = (id: string, label: string, status: string) =>
    `<a id="${id}" href="${DESKTOP_APP_AUTH_HANDLER}integration-complete#provider=${PROVIDER}&status=${status}">${label}</a>`;
  const answers = [answer("allow", "Allow", "success"), answer("deny", "Cancel", "cancelled")];
  return createPlainPage("Let Palvix read your calendar?", answers.join(" · "));
}

/** The service's side of connecting an integration: it binds the browser to the page that asked. */
export function createIntegrationBinding() {
  const attempts = new Map<string, Attempt>();

  return {
    async begin(request: Request): Promise<Response> {
      const { challenge, port } = (await request.json()) as Attempt;
      const code = createSecret();
      // Only the challenge and the port come from the request; the rest is set here.
      attempts.set(code, { challenge, port, handoff: createSecret(), isRedeemed: false });
      return Response.json({
        url: `https://${DEVELOPMENT_ROOT}${CALLBACK_BINDING_PATH}?app_auth=1&code=${code}`,
      });
    },

    /** Sends the browser back to the application, or to the provider once the handoff is redeemed. */
    visit({ searchParams }: URL): Response {
      const code = searchParams.get("code") ?? "";
      const attempt = attempts.get(code);
      if (!attempt) return createPlainPage("This link has expired", "Start again in Zorbel.", 404);
      if (attempt.isRedeemed) return createConsentPage();
      const fields = new URLSearchParams({ code, handoff: attempt.handoff });
      // A local server receives the fields in the query, because browsers do not send a fragment
      // over HTTP. The app link carries them after "#".
      return redirectTo(
        attempt.port
          ? `http://127.0.0.1:${attempt.port}/integration-bootstrap?${fields}`
          : `${DESKTOP_APP_AUTH_HANDLER}integration-bootstrap#${fields}`,
      );
    },

    async redeem(request: Request): Promise<Response> {
      const { code = "", handoff, verifier = "" } = (await request.json()) as Record<string, string>;
      const attempt = attempts.get(code);
      const challenge = createHash("sha256").update(verifier).digest("base64url");
      // An unknown code, a repeated redemption, a wrong handoff and a wrong verifier all get the
      // same 403.
      if (!attempt || attempt.isRedeemed || attempt.handoff !== handoff || attempt.challenge !== challenge) {
        return new Response(null, { status: 403 });
      }
      // From here on visit leads to the consent page, and another redeem of this code is refused.
      attempt.isRedeemed = true;
      return new Response(null, { status: 204 });
    },
  };
}
