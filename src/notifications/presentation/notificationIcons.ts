/*
 * Turns the icon that a notification names, either a data URI or an https URL of its workspace,
 * into a small NativeImage. Data URIs are decoded at once, while URLs pass a host check, a cache
 * of promises and a capped number of concurrent downloads. Both paths end in the same decoder,
 * which bounds byte size and dimensions. The cache, the in-flight counter and the session variable
 * live in the closure of one resolver, so they last as long as it does. A failed download becomes
 * undefined rather than a rejection.
 */
import { BlockList, isIP, isIPv4 } from "node:net";
import { type NativeImage, nativeImage, type Session, session } from "electron";
import { createConcurrencyLimiter } from "../../lang/concurrency.shared.ts";
import { getErrorMessage } from "../../lang/errors.shared.ts";
import { setWithLimit } from "../../lang/setWithLimit.shared.ts";
import { MS_PER_MINUTE } from "../../lang/time.shared.ts";
import { tryParseUrl } from "../../lang/urls.shared.ts";
import { waitAtMost } from "../../lang/waitAtMost.ts";
import { withAbortDeadline } from "../../lang/withAbortDeadline.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { readBodyBytes } from "../../palvix/api/responseBodies.ts";
import { getMatchingServerUrl } from "../../servers/workspaceUrls.shared.ts";
import { isNotificationIconWithinLimit } from "../notificationLimits.shared.ts";
import { type ImageSize, readEncodedImageSize } from "./encodedImageSize.ts";

const logger = createLogger("notifications/iconCache");

const ICON_CACHE_MAX = 32;
const ICON_CACHE_TTL_MS = 15 * MS_PER_MINUTE;
/** A notification is shown without its icon rather than later than this. */
const ICON_PRESENTATION_WAIT_MS = 250;
const ICON_FETCH_TIMEOUT_MS = 5000;
const ICON_MAX_BYTES = 2 * 1024 * 1024;
const ICON_MAX_SOURCE_DIMENSION = 2048;
const ICON_RENDER_DIMENSION = 128;
const MAX_CONCURRENT_ICON_FETCHES = 4;
/**
 * Counts running and waiting fetches together: with 4 running, at most 12 wait, and the next one
 * fails at once.
 */
const MAX_ICON_FETCHES_IN_FLIGHT = 16;
const ICON_FETCH_PARTITION = "palvix-notification-icons";
const ICON_BUSY_MESSAGE = "Too many notification icon fetches";

const IMAGE_DATA_URI = /^data:image\/(?:png|jpe?g);base64,([a-z0-9+/=\s]*)$/i;

const privateAddresses = new BlockList();
for (const [network, prefix] of [
  ["0.0.0.0", 8],
  ["10.0.0.0", 8],
  ["100.64.0.0", 10],
  ["127.0.0.0", 8],
  ["169.254.0.0", 16],
  ["172.16.0.0", 12],
  ["192.168.0.0", 16],
  ["224.0.0.0", 3],
] as const) {
  privateAddresses.addSubnet(network, prefix);
}

/** The icon will not become usable soon, so it is not fetched again while its cache entry lives. */
class IconRejectedError extends Error {}

function isWithinSourceLimit({ width, height }: ImageSize): boolean {
  return [width, height].every((length) => length >= 1 && length <= ICON_MAX_SOURCE_DIMENSION);
}

/** Returns the image, scaled down to the size that notifications show, or undefined if it is unusable. */
export function decodeNotificationIcon(bytes: Buffer): NativeImage | undefined {
  if (bytes.length > ICON_MAX_BYTES) return undefined;
  // The dimensions are read from the encoded bytes first, so that a small file declaring a huge
  // picture is turned away before it is decoded into memory.
  const encodedSize = readEncodedImageSize(bytes);
  if (!encodedSize || !isWithinSourceLimit(encodedSize)) return undefined;
  const image = nativeImage.createFromBuffer(bytes);
  if (image.isEmpty() || !isWithinSourceLimit(image.getSize())) return undefined;
  const { width, height } = image.getSize();
  // The smaller ratio keeps the proportions: 512x256 gives min(0.25, 0.5) = 0.25, hence 128x64.
  // Smaller images are not enlarged.
  const scale = Math.min(ICON_RENDER_DIMENSION / width, ICON_RENDER_DIMENSION / height);
  if (scale >= 1) return image;
  // A very flat image would otherwise lose a side: at 2048x4 the scale is 0.0625, and the height
  // of 0.25 rounds to 0, so it is raised to 1.
  const scaled = (length: number) => Math.max(1, Math.round(length * scale));
  return image.resize({ width: scaled(width), height: scaled(height), quality: "good" });
}

function decodeDataUri(uri: string): NativeImage | undefined {
  const data = isNotificationIconWithinLimit(uri) && IMAGE_DATA_URI.exec(uri)?.[1];
  return data ? decodeNotificationIcon(Buffer.from(data, "base64")) : undefined;
}

/** Keeps a page from making the main process send requests to the local network. */
function isPublicHost(hostname: string): boolean {
  // A trailing dot is valid in a host name, so "localhost." must compare equal to "localhost".
  const host = hostname.toLowerCase().replace(/\.+$/, "");
  if (host === "localhost" || host.endsWith(".localhost")) return false;
  if (isIPv4(host)) return !privateAddresses.check(host);
  // URL host names keep the brackets around IPv6 addresses, and isIP needs them removed. Any IPv6
  // literal gives 6 and is refused; ordinary names give 0.
  return isIP(host.replace(/^\[|\]$/g, "")) === 0;
}

/** Returns the URL to fetch, or undefined if the icon does not belong to the workspace. */
function getSafeIconUrl(icon: string, workspaceUrl: string | undefined): string | undefined {
  const url = tryParseUrl(icon);
  if (url?.protocol !== "https:" || !workspaceUrl || !getMatchingServerUrl(icon, [workspaceUrl])) {
    return undefined;
  }
  if (!isPublicHost(url.hostname) || url.username || url.password) {
    logger.debug("Unsupported notification icon URL");
    return undefined;
  }
  // The fragment is not sent to the server, so URLs that differ only there share one cache entry.
  url.hash = "";
  return url.href;
}

async function readResponseWithLimit(response: Response): Promise<Buffer> {
  const tooLarge = () => new IconRejectedError("Notification icon is too large");
  // A missing header gives Number(null), which is 0, and passes. The limit passed to readBodyBytes
  // therefore still matters, as it also does when the header is wrong.
  if (Number(response.headers.get("content-length")) > ICON_MAX_BYTES) throw tooLarge();
  const type = response.headers.get("content-type");
  if (type && !/^image\//i.test(type)) {
    throw new IconRejectedError("Notification icon response is not an image");
  }
  return response.body ? readBodyBytes(response.body, ICON_MAX_BYTES, tooLarge) : Buffer.alloc(0);
}

function getStatusError(status: number): Error {
  const message = `Failed to fetch notification icon: ${status}`;
  // Timeouts (408) and rate limits (429) can pass, so like a 503 they give a plain Error, which
  // leads to a retry. A 404 gives an IconRejectedError and stays cached.
  const isRefusal = status >= 400 && status <= 499 && status !== 408 && status !== 429;
  return isRefusal ? new IconRejectedError(message) : new Error(message);
}

/** Isolated from all workspaces, so that no request carries a cookie. */
function createIconSession(): Session {
  const iconSession = session.fromPartition(ICON_FETCH_PARTITION, { cache: false });
  iconSession.setPermissionCheckHandler(() => false);
  iconSession.setPermissionRequestHandler((_contents, _permission, callback) => callback(false));
  return iconSession;
}

interface IconCacheEntry {
  readonly expiresAt: number;
  /** Never rejects. */
  readonly icon: Promise<NativeImage | undefined>;
}

export type ResolveIcon = (
  icon: string | undefined,
  workspaceUrl: string | undefined,
) => Promise<NativeImage | undefined>;

/** Returns a function that loads a notification's icon, or undefined if that takes too long. Never fails. */
export function createIconResolver(
  getSession: () => Pick<Session, "fetch"> = createIconSession,
): ResolveIcon {
  const cache = new Map<string, IconCacheEntry>();
  const limitConcurrency = createConcurrencyLimiter(MAX_CONCURRENT_ICON_FETCHES);
  let fetchesInFlight = 0;
  let iconSession: Pick<Session, "fetch"> | undefined;

  function download(url: string): Promise<NativeImage | undefined> {
    return withAbortDeadline(ICON_FETCH_TIMEOUT_MS, async (signal) => {
      iconSession ??= getSession();
      // Following a redirect could lead to a host that getSafeIconUrl has not checked, so a
      // redirect fails the request.
      const response = await iconSession.fetch(url, {
        cache: "no-store",
        credentials: "omit",
        redirect: "error",
        referrerPolicy: "no-referrer",
        signal,
      });
      if (!response.ok) throw getStatusError(response.status);
      return decodeNotificationIcon(await readResponseWithLimit(response));
    });
  }

  async function fetchIcon(url: string): Promise<NativeImage | undefined> {
    if (fetchesInFlight >= MAX_ICON_FETCHES_IN_FLIGHT) throw new Error(ICON_BUSY_MESSAGE);
    fetchesInFlight += 1;
    try {
      return await limitConcurrency(() => download(url));
    } finally {
      // Runs on failure as well; otherwise each failed fetch would use up a place for good.
      fetchesInFlight -= 1;
    }
  }

  function load(url: string): IconCacheEntry {
    const entry: IconCacheEntry = {
      expiresAt: Date.now() + ICON_CACHE_TTL_MS,
      icon: fetchIcon(url).then(
        (image) => {
          if (!image) logger.info("Notification icon could not be used");
          return image;
        },
        (error) => {
          const reason = getErrorMessage(error);
          if (error instanceof IconRejectedError) logger.info("Notification icon unavailable", reason);
          else {
            // Dropping the entry lets the next notification try again. By now an expired entry may
            // have been superseded by a newer one for the same URL, which must stay.
            if (cache.get(url) === entry) cache.delete(url);
            if (reason !== ICON_BUSY_MESSAGE) {
              logger.debug("Notification icon fetch failed, will retry", reason);
            }
          }
          return undefined;
        },
      ),
    };
    return entry;
  }

  function getIcon(url: string): Promise<NativeImage | undefined> {
    const cached = cache.get(url);
    const entry = cached && cached.expiresAt > Date.now() ? cached : load(url);
    // The entry is stored while its promise is still pending, so simultaneous notifications with
    // the same URL share one download.
    setWithLimit(cache, url, entry, ICON_CACHE_MAX);
    return entry.icon;
  }

  return async (icon, workspaceUrl) => {
    if (!icon) return undefined;
    if (icon.startsWith("data:")) return decodeDataUri(icon);
    const url = getSafeIconUrl(icon, workspaceUrl);
    if (!url) return undefined;
    let image: NativeImage | undefined;
    const loading = getIcon(url).then((loaded) => {
      image = loaded;
    });
    // A download that outlasts the wait is not cancelled. Its result comes too late for this call
    // but stays in the cache for the next notification.
    await waitAtMost(loading, ICON_PRESENTATION_WAIT_MS);
    return image;
  };
}
