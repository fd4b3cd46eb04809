import { app } from "electron";
import { MAX_DEEP_LINK_LENGTH } from "../../palvixProtocol/appLinks.shared.ts";

/*
 * The OS delivers a link, or the click that started the app, only once, possibly before the rest of the app has
 * loaded. This module is imported first by main.ts, registers its listeners on import, and buffers events until
 * they are consumed.
 */

const MAX_EARLY_LINKS = 32;
const MAX_EARLY_SECOND_INSTANCES = 8;
const WEB_BROWSING_ACTIVITY = "NSUserActivityTypeBrowsingWeb";

/** A universal link is a web URL that macOS opened in this app instead of the browser. */
type LinkConsumer = (url: string, universalLink: boolean) => void;

const earlyLinks: Parameters<LinkConsumer>[] = [];
let linkConsumer: LinkConsumer | undefined;

const earlySecondInstances: string[][] = [];
let isSecondInstanceTaken = false;

let launchNotificationId: string | undefined;

app.once("ready", (_event, launchInfo) => {
  const { identifier } = launchInfo ?? {};
  if (typeof identifier === "string") launchNotificationId = identifier;
});

app.on("open-url", (event, url) => {
  event.preventDefault();
  receiveLink(url, false);
});

app.on("will-continue-activity", (event, type) => {
  if (type === WEB_BROWSING_ACTIVITY) event.preventDefault();
});

app.on("continue-activity", (event, type, _userInfo, details) => {
  if (type !== WEB_BROWSING_ACTIVITY || typeof details?.webpageURL !== "string") return;
  event.preventDefault();
  receiveLink(details.webpageURL, true);
});

app.on("second-instance", (event, argv) => {
  if (isSecondInstanceTaken) return;
  event.preventDefault();
  if (earlySecondInstances.push(argv) > MAX_EARLY_SECOND_INSTANCES) earlySecondInstances.shift();
});

function receiveLink(url: string, universalLink: boolean): void {
  if (!url || url.length > MAX_DEEP_LINK_LENGTH) return;
  if (linkConsumer) linkConsumer(url, universalLink);
  else if (earlyLinks.push([url, universalLink]) > MAX_EARLY_LINKS) earlyLinks.shift();
}

/** Passes the buffered links to `consumer`, oldest first, and every later link as it arrives. */
export function consumeEarlyOpenUrls(consumer: LinkConsumer): void {
  linkConsumer = consumer;
  for (const link of earlyLinks.splice(0)) consumer(...link);
}

/**
 * Returns the buffered launches and stops buffering. The caller must handle 'second-instance' from now on.
 */
export function takeEarlySecondInstanceArgv(): string[][] {
  isSecondInstanceTaken = true;
  return earlySecondInstances.splice(0);
}

/** Returns the id of the macOS notification whose click started the app, if one did. */
export function getLaunchNotificationId(): string | undefined {
  return launchNotificationId;
}
