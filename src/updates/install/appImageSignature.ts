/*
 * Decides whether a downloaded Linux AppImage may be installed, by an Ed25519 signature over its
 * version and SHA-512 hash. Staging picks the AppImage from the downloaded files, fetches its
 * detached signature from the update feed, and checks both against the pinned key. The record it
 * returns keeps path, signature and version together, so the check can be repeated later without
 * the network, even on a copy at another path. The fetch and the check report failure as null and
 * false, and their callers turn that into exceptions.
 */
import { createHash, createPublicKey, verify } from "node:crypto";
import { createReadStream } from "node:fs";
import path from "node:path";
import { net } from "electron";
import canonicalVersion from "semver/functions/valid.js";
import { discardBody } from "../../lang/discardBody.ts";
import { withAbortDeadline } from "../../lang/withAbortDeadline.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { readBoundedTextResponse } from "../../palvix/api/responseBodies.ts";
import { LINUX_UPDATE_PUBLIC_KEY_PEM, UPDATE_FEED_URL } from "../updateBuildSettings.ts";

const logger = createLogger("updates/linuxAppImage");

/** The first line of the signed message. scripts/package/signAppImage.ts uses the same text. */
const SIGNED_MESSAGE_LABEL = "zorbel-linux-update-v1";
const MAX_SIGNATURE_BYTES = 512;
const SIGNATURE_FETCH_TIMEOUT_MS = 30_000;

export interface VerifiedAppImage {
  readonly artifactPath: string;
  readonly signatureBase64: string;
  readonly version: string;
}

/** Fetches the signature of the downloaded AppImage. Throws unless it matches the pinned key. */
export async function verifyStagedAppImage(
  downloadedFiles: readonly string[],
  signal: AbortSignal,
  version: string,
): Promise<VerifiedAppImage> {
  const artifactPath = downloadedFiles.find((file) => file.endsWith(".AppImage"));
  if (!artifactPath) throw new Error("Update download did not produce an AppImage");
  // The feed chose the name. Encoded, it cannot be read as another scheme, a query or a fragment.
  const artifactUrl = new URL(encodeURIComponent(path.basename(artifactPath)), UPDATE_FEED_URL);
  // Fetched before the file is hashed, so a missing signature is refused without reading the whole
  // image.
  const signatureBase64 = await fetchLinuxUpdateSignature(artifactUrl.href, signal);
  if (!signatureBase64) throw new Error("Update signature is missing or malformed");
  const appImage = { artifactPath, signatureBase64, version };
  await assertPinnedAppImageSignature(appImage);
  return appImage;
}

export async function assertPinnedAppImageSignature(appImage: VerifiedAppImage): Promise<void> {
  if (!(await verifyLinuxUpdateSignature(appImage))) {
    throw new Error("Update signature did not match the pinned Zorbel key");
  }
  logger.info("Linux update signature verified", { version: appImage.version });
}

/** The signature covers the version too, so an old release cannot pass for a new one. Never throws. */
export async function verifyLinuxUpdateSignature({
  artifactPath,
  signatureBase64,
  version,
  publicKeyPem = LINUX_UPDATE_PUBLIC_KEY_PEM,
}: VerifiedAppImage & { readonly publicKeyPem?: string | null }): Promise<boolean> {
  // Without a pinned key nothing passes. The version must already be in canonical form: "v1.2.3"
  // normalises to "1.2.3", which differs, so it is refused.
  if (!publicKeyPem || canonicalVersion(version) !== version) return false;
  try {
    const hash = createHash("sha512");
    // Streamed, so the image is never held in memory whole. An unreadable file throws here and
    // counts as a mismatch.
    for await (const chunk of createReadStream(artifactPath)) hash.update(chunk);
    const key = createPublicKey(publicKeyPem);
    if (key.asymmetricKeyType !== "ed25519") {
      logger.error("Pinned Linux update key is not an ed25519 key");
      return false;
    }
    const message = [SIGNED_MESSAGE_LABEL, version, hash.digest("base64")].join("\n");
    // The algorithm is null because Ed25519 fixes its own hash.
    return verify(null, Buffer.from(message), key, Buffer.from(signatureBase64, "base64"));
  } catch (error) {
    logger.error("Linux update signature verification failed", error);
    return false;
  }
}

/** Resolves to the signature in Base64, or to null. Never rejects. */
export async function fetchLinuxUpdateSignature(
  artifactUrl: string,
  ownerSignal: AbortSignal,
): Promise<string | null> {
  return withAbortDeadline(SIGNATURE_FETCH_TIMEOUT_MS, async (deadline) => {
    const signal = AbortSignal.any([ownerSignal, deadline]);
    try {
      const response = await net.fetch(`${artifactUrl}.sig.v1`, {
        cache: "no-store",
        credentials: "omit",
        signal,
      });
      if (!response.ok) {
        discardBody(response);
        return null;
      }
      const createOversizeError = () => new Error(`The signature exceeds ${MAX_SIGNATURE_BYTES} bytes`);
      const signature = (
        await readBoundedTextResponse(response, MAX_SIGNATURE_BYTES, createOversizeError)
      ).trim();
      // An empty body, inner whitespace or an HTML page gives null. Only the alphabet is checked
      // here, so badly padded text still reaches the verification.
      return /^[A-Za-z0-9+/=]+$/.test(signature) ? signature : null;
    } catch (error) {
      // An abort by the owner or the deadline is expected, so it is not logged.
      if (!signal.aborted) logger.warn("Failed to fetch the Linux update signature", error);
      return null;
    }
  });
}
