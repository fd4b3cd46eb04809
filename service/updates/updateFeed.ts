import { createHash, generateKeyPairSync } from "node:crypto";
import { setTimeout as wait } from "node:timers/promises";
import build from "../../electron-builder.json" with { type: "json" };
import { signAppImage } from "../../scripts/package/signAppImage.ts";

const FEED_URL = new URL(build.publish.url);
const SLOW_BYTE_INTERVAL_MS = 100;

export const UPDATE_FEED_HOST = FEED_URL.hostname;

/** Returns the URL path of a file in the feed. */
export const getFeedPath = (name: string) => `${FEED_URL.pathname}/${name}`;

export interface Release {
  readonly version: string;
  /** The content of every platform's artefact. Defaults to a shell script that does nothing. */
  readonly content?: string;
  readonly flaw?: "wrong checksum" | "wrong signature" | "missing signature" | "broken download";
  /** Sends the second half of each download one byte at a time. */
  readonly isSlow?: boolean;
}

/** The update feed, in the layout that electron-builder publishes, plus the AppImage's signature. */
export interface UpdateFeed {
  /** The key that a build must pin in order to accept this feed's AppImages, in PEM format. */
  readonly publicKey: string;
  /** Replaces the published release. */
  publish(release: Release): void;
  /** The number of downloads that are still being sent. */
  countOpenDownloads(): number;
  serve(request: Request): Response;
}

/** The artefact's name for each platform's metadata file. */
const listArtefacts = (version: string) => ({
  "latest.yml": `Zorbel-Setup-${version}.exe`,
  "latest-mac.yml": `Zorbel-${version}-mac.zip`,
  "latest-linux.yml": `Zorbel-${version}.AppImage`,
});

const digest = (bytes: Buffer | string) => createHash("sha512").update(bytes).digest("base64");

/** Until a release is published, the feed announces a version that is older than any build. */
export function createUpdateFeed(): UpdateFeed {
  const { publicKey, privateKey } = generateKeyPairSync("ed25519");
  const files = new Map<string, () => Response>();
  let openDownloads = 0;

  async function* readArtefact(bytes: Buffer, { flaw, isSlow }: Release) {
    openDownloads += 1;
    try {
      let sent = Math.floor(bytes.length / 2);
      yield bytes.subarray(0, sent);
      if (flaw === "broken download") throw new Error("The download was broken off");
      for (; isSlow && sent < bytes.length; sent += 1) {
        await wait(SLOW_BYTE_INTERVAL_MS, undefined, { ref: false });
        yield bytes.subarray(sent, sent + 1);
      }
      yield bytes.subarray(sent);
    } finally {
      openDownloads -= 1;
    }
  }

  const sendArtefact = (bytes: Buffer, release: Release) =>
    new Response(ReadableStream.from(readArtefact(bytes, release)), {
      headers: { "content-length": String(bytes.length) },
    });

  function publish(release: Release): void {
    const { version, content = `#!/bin/sh\n# Zorbel ${version}\n`, flaw } = release;
    const bytes = Buffer.from(content);
    const sha512 = digest(flaw === "wrong checksum" ? "another file" : bytes);
    const artefacts = listArtefacts(version);
    files.clear();
    for (const [metadataName, url] of Object.entries(artefacts)) {
      // JSON is valid YAML.
      const metadata = { version, files: [{ url, sha512, size: bytes.length }] };
      files.set(getFeedPath(metadataName), () => Response.json(metadata));
      files.set(getFeedPath(url), () => sendArtefact(bytes, release));
    }
    if (flaw === "missing signature") return;
    const key = flaw === "wrong signature" ? generateKeyPairSync("ed25519").privateKey : privateKey;
    const signature = `${signAppImage(version, bytes, key)}\n`;
    files.set(getFeedPath(`${artefacts["latest-linux.yml"]}.sig.v1`), () => new Response(signature));
  }

  publish({ version: "0.0.1" });
  return {
    publicKey: publicKey.export({ type: "spki", format: "pem" }).toString(),
    publish,
    countOpenDownloads: () => openDownloads,
    serve: ({ url }) => files.get(new URL(url).pathname)?.() ?? new Response(null, { status: 404 }),
  };
}
