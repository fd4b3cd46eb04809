import { generateKeyPairSync } from "node:crypto";
import { calculateJwkThumbprint, errors, type JWK, type JWTPayload, jwtVerify, SignJWT } from "jose";
import { PALVIX_CLIENT_ID } from "../../src/palvixProtocol/clientRegistration.shared.ts";
import { Refusal } from "./refusal.ts";

export interface SigningKey {
  readonly kid: string;
  readonly privateKey: JWK;
  /** False for a key that the service accepts but leaves out of its key set. */
  readonly isPublished: boolean;
}

export type TokenKind = "access" | "native" | "browser";

const ALGORITHM = "ES256";

const REFRESH_KEYS = { invalid: "REFRESH_TOKEN_INVALID", expired: "REFRESH_TOKEN_EXPIRED" };
const KINDS = {
  access: { use: "access", delivery: undefined, invalid: "UNAUTHORIZED", expired: "ACCESS_TOKEN_EXPIRED" },
  native: { use: "refresh", delivery: "native_bearer", ...REFRESH_KEYS },
  browser: { use: "refresh", delivery: "browser_cookie", ...REFRESH_KEYS },
};

const createPrivateKey = (): JWK =>
  generateKeyPairSync("ec", { namedCurve: "P-256" }).privateKey.export({ format: "jwk" });

const toPublicKey = ({ kty, crv, x, y }: JWK): JWK => ({ kty, crv, x, y });

/** Signs and verifies all the service's tokens. */
export class TokenSigner {
  /** While true, tokens name the current key but are signed with another one. */
  isSigningWrongly = false;
  readonly #keys: SigningKey[];
  readonly #now: () => number;

  constructor(keys: SigningKey[], now: () => number) {
    this.#keys = keys;
    this.#now = now;
  }

  /** Signs with a new key from now on. Tokens of the earlier keys stay valid. */
  async rotateKey({ isPublished = true } = {}): Promise<void> {
    const privateKey = createPrivateKey();
    this.#keys.push({ kid: await calculateJwkThumbprint(privateKey), privateKey, isPublished });
  }

  getKeySet(): { keys: JWK[] } {
    const keys = this.#keys
      .filter(({ isPublished }) => isPublished)
      .map(({ kid, privateKey }) => ({ ...toPublicKey(privateKey), alg: ALGORITHM, use: "sig", kid }));
    return { keys };
  }

  /** `claims` is loosely typed because the `jti` of a refresh token is an object. */
  sign(kind: TokenKind, root: string, lifetimeSeconds: number, claims: object): Promise<string> {
    const { kid, privateKey } = this.#keys.at(-1)!;
    const iat = Math.floor(this.#now() / 1000);
    return new SignJWT({
      iss: `https://${root}`,
      client_id: PALVIX_CLIENT_ID,
      token_use: KINDS[kind].use,
      refresh_delivery: KINDS[kind].delivery,
      iat,
      exp: iat + lifetimeSeconds,
      ...claims,
    })
      .setProtectedHeader({ alg: ALGORITHM, typ: "JWT", kid })
      .sign(this.isSigningWrongly ? createPrivateKey() : privateKey);
  }

  /** Returns the claims of an unexpired token of this kind and environment, and refuses anything else. */
  async verify<Claims>(kind: TokenKind, root: string, token: string): Promise<Claims> {
    const { use, delivery, invalid, expired } = KINDS[kind];
    let claims: JWTPayload;
    try {
      const findKey = ({ kid }: { kid?: string }) =>
        toPublicKey(this.#keys.find((key) => key.kid === kid)?.privateKey ?? {});
      ({ payload: claims } = await jwtVerify(token, findKey, {
        algorithms: [ALGORITHM],
        issuer: `https://${root}`,
        currentDate: new Date(this.#now()),
      }));
    } catch (error) {
      if (error instanceof errors.JWTExpired) throw new Refusal(401, expired, "The token has expired");
      throw new Refusal(401, invalid, "The token was not signed by this authority");
    }
    if (claims.client_id !== PALVIX_CLIENT_ID)
      throw new Refusal(401, invalid, "The token was issued to another client");
    if (claims.token_use !== use || claims.refresh_delivery !== delivery)
      throw new Refusal(401, invalid, "The token was issued for another use");
    return claims as Claims;
  }
}
