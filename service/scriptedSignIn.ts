import { randomUUID } from "node:crypto";
import { APP_HANDLER, CALLBACK_PAGE, type SignInParameters } from "./authority/appSignIn.ts";
import type { TokenAnswer } from "./authority/nativeSessions.ts";
import { createSecret, sha256 } from "./authority/secrets.ts";
import { API_PATHS, type Site } from "./sites.ts";
import { findUser } from "./users.ts";

/** An account's tokens, in the form in which the application stores them. */
export interface SignedInAccount {
  readonly userHash: string;
  readonly email: string;
  readonly accessToken: string;
  readonly refreshToken: string;
  readonly expiresAt: number;
}

/** Returns the parameters of a new sign-in, and its exchange request except for the code. */
export function createSignInAttempt(state: string = randomUUID()) {
  const exchange = {
    app_handler: APP_HANDLER,
    code_verifier: createSecret(),
    exchange_nonce: createSecret(),
    refresh_delivery_verifier: createSecret(),
    state,
  };
  const parameters: SignInParameters = {
    app: "true",
    app_handler: APP_HANDLER,
    redirectURL: CALLBACK_PAGE,
    guest: "false",
    state,
    app_pkce: "1",
    code_challenge: sha256(exchange.code_verifier),
    code_challenge_method: "S256",
    refresh_delivery_challenge: sha256(exchange.refresh_delivery_verifier),
    refresh_delivery_challenge_method: "S256",
  };
  return { parameters, exchange };
}

/** Submits the account chooser and returns the code in the callback link. */
export async function chooseAccount(
  send: Site,
  root: string,
  parameters: SignInParameters,
  [account = "", ...linked]: readonly string[],
): Promise<string> {
  const body = new URLSearchParams({ account });
  for (const userHash of linked) body.append("linked", userHash);
  const url = `https://${root}${CALLBACK_PAGE}?${new URLSearchParams(parameters)}`;
  const page = await (await send(new Request(url, { method: "POST", body }))).text();
  const code = /app_auth_code=([\w-]+)/.exec(page)?.[1];
  if (!code) throw new Error(`The service has no account "${account}"`);
  return code;
}

/** Signs in through the same page and endpoint as the application. Further hashes are linked accounts. */
export async function signInByScript(
  send: Site,
  root: string,
  userHashes: readonly string[],
): Promise<SignedInAccount> {
  const { parameters, exchange } = createSignInAttempt();
  const code = await chooseAccount(send, root, parameters, userHashes);
  const response = await send(
    new Request(`https://${root}${API_PATHS.exchange}`, {
      method: "POST",
      headers: { "content-type": "application/json" },
      body: JSON.stringify({ ...exchange, code }),
    }),
  );
  const { data } = (await response.json()) as { data: TokenAnswer };
  return {
    userHash: data.user_hash,
    email: findUser(data.user_hash)!.email,
    accessToken: data.access_token,
    refreshToken: data.refresh_token,
    expiresAt: Date.now() + data.expires_in * 1000,
  };
}
