/*
 * Signs a text of version and SHA-512 digest rather than the file itself, so a signature fits one
 * version only.
 */
import { createHash, type KeyObject, sign } from "node:crypto";

/** Returns the content of "<AppImage>.sig.v1". src/updates/install/appImageSignature.ts verifies it. */
export function signAppImage(version: string, bytes: Buffer, privateKey: KeyObject): string {
  const digest = createHash("sha512").update(bytes).digest("base64");
  // Ed25519 takes no separate digest algorithm, hence null.
  return sign(null, Buffer.from(`zorbel-linux-update-v1\n${version}\n${digest}`), privateKey).toString(
    "base64",
  );
}
