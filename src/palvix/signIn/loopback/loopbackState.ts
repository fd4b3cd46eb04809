import { createHash, generateKeyPairSync, sign } from "node:crypto";

const UUID_PATTERN = "[0-9a-f]{8}-[0-9a-f]{4}-[1-5][0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}";
const WINDOWS_APP_AUTH_LOOPBACK_STATE_PATTERN = new RegExp(
  `^(${UUID_PATTERN})\\.win\\.([1-9]\\d{0,4})\\.([A-Za-z0-9_-]{43})$`,
);

/** An OAuth `state` of this form tells the service's callback page where the loopback server listens. */
export interface LoopbackState {
  readonly nonce: string;
  readonly port: number;
  readonly keyFingerprint: string;
}

function isWindowsAppAuthLoopbackPort(port: number): boolean {
  return port >= 1024 && port <= 65_535;
}

export function parseWindowsAppAuthLoopbackState(state: string): LoopbackState | undefined {
  const [, nonce, port, keyFingerprint] = WINDOWS_APP_AUTH_LOOPBACK_STATE_PATTERN.exec(state) ?? [];
  if (!nonce || !keyFingerprint || !isWindowsAppAuthLoopbackPort(Number(port))) return undefined;
  return { nonce, port: Number(port), keyFingerprint };
}

export function formatLoopbackState({ nonce, port, keyFingerprint }: LoopbackState): string {
  const state = `${nonce}.win.${port}.${keyFingerprint}`;
  if (!parseWindowsAppAuthLoopbackState(state)) throw new Error("Invalid Windows app-auth loopback binding.");
  return state;
}

/** Proves to the callback page that the answer comes from the process that made the state. */
export interface LoopbackProofKey {
  readonly publicKeyBase64Url: string;
  readonly keyFingerprint: string;
  signState(state: string): string;
}

export function createLoopbackProofKey(): LoopbackProofKey {
  const { publicKey, privateKey } = generateKeyPairSync("ec", { namedCurve: "P-256" });
  const publicKeyDer = publicKey.export({ type: "spki", format: "der" });
  return {
    publicKeyBase64Url: publicKeyDer.toString("base64url"),
    keyFingerprint: createHash("sha256").update(publicKeyDer).digest("base64url"),
    // Web Crypto, which the page verifies with, expects the IEEE P1363 form and not DER.
    signState: (state) =>
      sign("sha256", Buffer.from(state), { key: privateKey, dsaEncoding: "ieee-p1363" }).toString(
        "base64url",
      ),
  };
}
