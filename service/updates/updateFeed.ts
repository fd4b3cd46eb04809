import { createHash, generateKeyPairSync, type KeyObject, sign } from "node:crypto";
import build from "../../electron-builder.json" with { type: "json" };

const FEED_URL = new URL(build.publish.url);

export const UPDATE_FEED_HOST = FEED_URL.hostname;

/** Returns the URL path of a file in the feed. */
export const getFeedPath = (name: string) => `${FEED_URL.pathname}/${name}`;

export interface Release {
  readonly version: string;
  /** The content of every platform's artefact. Defaults to a shell script that does nothing. */
  readonly content?: string;
  readonly flaw?: "wrong checksum" | "wrong signature" | "missing signature" | "broken download";
  /** Holds each download halfway until this promise resolves. */
  readonly heldUntil?: Promise<void>;
}

/** The update feed, in the layout that electron-builder publishes, plus the AppImage's signature. */
export interface UpdateFeed {
  /** The key that a build must pin in order to accept this feed's AppImages, in PEM format. */
  readonly publicKey: string;
  /** Replaces the published release. */
  publish(release: Release): void;
  /** The number of downloads that are being held, and whose client is still connected. */
  countHeldDownloads(): number;
  serve(request: Request): Response;
}

/** The artefact's name for each platform's metadata file. */
const listArtefacts = (version: string) => ({
  "latest.yml": `Zorbel-Setup-${version}.exe`,
  "latest-mac.yml": `Zorbel-${version}-mac.zip`,
  "latest-linux.yml": `Zorbel-${version}.AppImage`,
});

const digest = (bytes: Buffer | string) => createHash("sha512").update(bytes).digest("base64");

function signAppImage(version: string, bytes: Buffer, key: KeyObject): string {
  return sign(null, Buffer.from(`zorbel-linux-update-v1\n${version}\n${digest(bytes)}`), key).toString(
    "base64",
  );
}

/** Until a release is published, the feed announces a version that is older than any build. */
export function createUpdateFeed(): UpdateFeed {
  const { publicKey, privateKey } = generateKeyPairSync("ed25519");
  const files = new Map<string, () => Response>();
  const heldDownloads = new Set<object>();

  function sendArtefact(bytes: Buffer, { flaw, heldUntil }: Release): Response {
    const half = Math.floor(bytes.length / 2);
    const download = {};
    let sent = 0;
    const body = new ReadableStream<Uint8Array>({
      async pull(stream) {
        if (sent < half) {
          // A held download trickles, because the client reports progress only when data arrives.
          if (heldUntil) await new Promise((resolve) => setTimeout(resolve, 100));
          const end = heldUntil ? Math.min(half, sent + Math.ceil(half / 15)) : half;
          stream.enqueue(bytes.subarray(sent, end));
          sent = end;
          return;
        }
        heldDownloads.add(download);
        await heldUntil;
        if (!heldDownloads.delete(download)) return;
        if (flaw === "broken download") throw new Error("The download was broken off");
        stream.enqueue(bytes.subarray(half));
        stream.close();
      },
      cancel: () => void heldDownloads.delete(download),
    });
    return new Response(body, { headers: { "content-length": String(bytes.length) } });
  }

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
    countHeldDownloads: () => heldDownloads.size,
    serve: ({ url }) => files.get(new URL(url).pathname)?.() ?? new Response(null, { status: 404 }),
  };
}
