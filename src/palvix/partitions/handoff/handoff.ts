import { randomUUID } from "node:crypto";
import type { Session } from "electron";
import { sleep } from "../../../lang/time.shared.ts";
import { isRetryableWorkspaceHandoffTransportError } from "./handoffErrors.ts";
import { WORKSPACE_HANDOFF_EXCHANGE_PATH } from "./handoffPaths.ts";
import {
  type HandoffAnswer,
  type HandoffRequest,
  requestWorkspaceHandoffWithRetry,
  WORKSPACE_HANDOFF_TRANSPORT_RETRY_DELAYS_MS,
} from "./handoffRequest.ts";
import { installWorkspaceRefreshTokenFromResponse } from "./refreshCookie.ts";

/*
 * A handoff turns an account's access token, which stays in the main process, into a browser session in a
 * partition. The token mints a one-time code, and exchanging the code yields the session's refresh cookie.
 */

const WORKSPACE_HANDOFF_CODE_PATTERN = /^[A-Za-z0-9_-]{32,}$/;

interface HandoffSource {
  readonly accessToken: string;
  readonly mintPath: string;
  readonly mintBody: object;
  readonly userHash: string;
}

function readHandoffCode({ payload }: HandoffAnswer): string | undefined {
  const code = payload.data?.code;
  return typeof code === "string" && WORKSPACE_HANDOFF_CODE_PATTERN.test(code) ? code : undefined;
}

/** Resolves when both requests have succeeded, even if the response held no token to install. */
export async function mintAndExchangeHandoff(
  session: Session,
  targetOrigin: string,
  { accessToken, mintPath, mintBody, userHash }: HandoffSource,
  { sendsCookies }: { readonly sendsCookies: boolean },
): Promise<void> {
  const mint: HandoffRequest = {
    url: new URL(mintPath, targetOrigin).href,
    headers: { Authorization: `Bearer ${accessToken}`, "x-user": userHash },
    body: mintBody,
    sendsCookies: false,
    userHash,
  };
  const code = await requestWorkspaceHandoffWithRetry(session, mint, readHandoffCode);

  const exchange: HandoffRequest = {
    url: new URL(WORKSPACE_HANDOFF_EXCHANGE_PATH, targetOrigin).href,
    headers: {},
    // Every attempt sends the same nonce, so that the service can tell a retry from a stolen code.
    body: { code, exchange_nonce: randomUUID().replaceAll("-", "") },
    sendsCookies,
    userHash,
  };
  const readSetCookies = ({ response }: HandoffAnswer) => response.headers.getSetCookie();
  const setCookies = await requestWorkspaceHandoffWithRetry(session, exchange, readSetCookies);
  await installWorkspaceRefreshTokenFromResponse(session, targetOrigin, setCookies, userHash);
}

/** Runs `handoff` until `isComplete`, starting over after a timeout or a dropped connection. */
export async function runHandoffWithTransportRetry(
  handoff: () => Promise<void>,
  isComplete: () => Promise<boolean>,
  incompleteMessage: string,
): Promise<void> {
  for (let run = 0; ; run += 1) {
    try {
      await handoff();
      if (await isComplete()) return;
      throw new Error(incompleteMessage);
    } catch (error) {
      if (await isComplete()) return;
      const delayMs = WORKSPACE_HANDOFF_TRANSPORT_RETRY_DELAYS_MS[run];
      if (delayMs === undefined || !isRetryableWorkspaceHandoffTransportError(error)) throw error;
      await sleep(delayMs);
    }
  }
}
