import { after } from "node:test";
import { PALVIX_CLIENT_ID } from "../src/palvixProtocol/clientRegistration.shared.ts";
import { DEVELOPMENT_ROOT } from "../src/palvixProtocol/serviceHostNames.shared.ts";
import { createSecret } from "./authority/secrets.ts";
import type { SignedInAccount } from "./scriptedSignIn.ts";
import { startService } from "./service.ts";
import { API_PATHS } from "./sites.ts";

export const ROOT = DEVELOPMENT_ROOT;
export const ORIGIN = `https://${ROOT}`;

type Fields = Record<string, string>;

export const authorize = ({ accessToken, userHash }: SignedInAccount): Fields => ({
  authorization: `Bearer ${accessToken}`,
  "x-user": userHash,
});

/** Starts a service for the service's own tests, and returns functions that call its endpoints. */
export async function startTestClient(options?: Parameters<typeof startService>[0]) {
  const service = await startService(options);
  after(() => service.stop());

  /** Sends a POST if there is a body. `outcome` is the status, followed by the error key if there is one. */
  async function call(url: string, body?: object, headers: Fields = {}) {
    const response = await service.handle(
      new Request(new URL(url, ORIGIN), {
        method: body ? "POST" : "GET",
        headers: { "content-type": "application/json", ...headers },
        body: JSON.stringify(body),
      }),
    );
    const answer = (await response.json()) as { data?: Fields; errors?: { key: string }[] };
    return {
      outcome: [response.status, answer.errors?.[0]?.key].join(" ").trim(),
      data: answer.data ?? (answer as Fields),
      cookies: response.headers.getSetCookie(),
    };
  }

  return {
    service,
    call,
    refresh: ({ refreshToken: refresh_token, userHash }: SignedInAccount, headers?: Fields) =>
      call(
        API_PATHS.refresh,
        { client_id: PALVIX_CLIENT_ID, grant_type: "refresh_token", refresh_token },
        { "x-user": userHash, ...headers },
      ),
    bootstrap: (account: SignedInAccount, headers?: Fields) =>
      call(`${API_PATHS.bootstrap}?client_id=${PALVIX_CLIENT_ID}`, undefined, {
        ...authorize(account),
        ...headers,
      }),
    logOut: (
      { refreshToken: refresh_token, userHash: user_hash }: SignedInAccount,
      request_id = createSecret(),
    ) => call(API_PATHS.logout, { request_id, refresh_token, user_hash }),
  };
}
