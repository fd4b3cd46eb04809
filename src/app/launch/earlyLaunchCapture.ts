import { app } from "electron";
import { MAX_DEEP_LINK_LENGTH } from "../../palvixProtocol/appLinks.shared.ts";

/*
 * The system tells of a link once, and may do so before the application's code is loaded. So this module listens
 * from the moment it is imported, which the entry does first, and holds what comes until somebody asks for it.
 */

const MAX_EARLY_LINKS = 32;
const MAX_EARLY_SECOND_INSTANCES = 8;
const WEB_BROWSING_ACTIVITY = "NSUserActivityTypeBrowsingWeb";

/** A universal link is a web address that macOS gave to the application instead of the browser. */
type LinkConsumer = (url: string, universalLink: boolean) => void;

const earlyLinks: Parameters<LinkConsumer>[] = [];
let linkConsumer: LinkConsumer | undefined;

const earlySecondInstances: string[][] = [];
let isSecondInstanceTaken = false;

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

/** The consumer gets the links that have waited, oldest first, and every later one as it comes. */
export function consumeEarlyOpenUrls(consumer: LinkConsumer): void {
  linkConsumer = consumer;
  for (const link of earlyLinks.splice(0)) consumer(...link);
}

/** Whoever takes them listens for later launches by itself. */
export function takeEarlySecondInstanceArgv(): string[][] {
  isSecondInstanceTaken = true;
  return earlySecondInstances.splice(0);
}
