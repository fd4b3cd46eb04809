import { isHttpUrl, tryParseUrl } from "../lang/urls.shared.ts";
import type { ServerTab } from "./server.shared.ts";

/* Matches URLs to existing tabs, so that a link reuses a tab instead of opening a duplicate. */

/** Base paths of the hosted application's modules. */
export const workspacePaths = {
  chat: "/chats",
  meeting: "/meetings",
  room: "/rooms",
  clipRecorder: "/?record=clip",
} as const;

const LIVE_SESSION_PATH = /^\/(?:meetings|rooms)\/[^/]+\/live(?:\/[^/]+)?\/?$/;

function normalizeForComparison(rawUrl = ""): string {
  const url = tryParseUrl(rawUrl);
  if (!url) return rawUrl;
  url.pathname = url.pathname.replace(/(?<!\/)\/+$/, "");
  return url.href;
}

/** Compares URLs, ignoring trailing slashes in the path. */
export function areUrlsEquivalent(left: string | undefined, right: string | undefined): boolean {
  return normalizeForComparison(left) === normalizeForComparison(right);
}

/** Returns the URL prefix shared by all pages of a meeting, or undefined for other URLs. */
export function getMeetingBase(rawUrl: string | URL): string | undefined {
  const url = tryParseUrl(rawUrl);
  const [, module, id] = url?.pathname.split("/") ?? [];
  const path = `/${module}`;
  const isMeeting = path === workspacePaths.meeting || path === workspacePaths.room;
  return url && isMeeting && id ? `${url.origin}${path}/${id}` : undefined;
}

/** True for the page on which a meeting takes place. */
export function isLiveSessionUrl(url: string): boolean {
  return isHttpUrl(url) && LIVE_SESSION_PATH.test(new URL(url).pathname);
}

/**
 * True if the link to a meeting leads to the one that takes place on `liveUrl`, and not to another page of it, such as
 * its recording. Both URLs must be of the same workspace.
 */
export function isLinkToLiveSession(link: string, liveUrl: string): boolean {
  const getPath = (url: string) => new URL(url).pathname.replace(/\/*$/, "/");
  return isLiveSessionUrl(liveUrl) && getPath(liveUrl).startsWith(getPath(link));
}

export function isChatTabUrl(rawUrl: string | URL): boolean {
  return `${tryParseUrl(rawUrl)?.pathname}/`.startsWith(`${workspacePaths.chat}/`);
}

export function buildChatTabUrl(workspaceUrl: string): string {
  return new URL(workspacePaths.chat, workspaceUrl).href;
}

/** Also tries the URL that the tab was opened with, which may have been redirected, while it shows that page. */
function showsUrl(tab: ServerTab, matches: (url: string) => boolean): boolean {
  const { url, originalUrl = url, currentUrl = url } = tab;
  return matches(currentUrl) || (currentUrl === url && matches(originalUrl));
}

function doesTabMatchTargetUrl(tab: ServerTab, targetUrl: string): boolean {
  const meeting = getMeetingBase(targetUrl);
  return showsUrl(tab, (url) =>
    meeting ? getMeetingBase(url) === meeting : areUrlsEquivalent(url, targetUrl),
  );
}

export function findMatchingTab(tabs: readonly ServerTab[], targetUrl: string): ServerTab | undefined {
  return tabs.find((tab) => doesTabMatchTargetUrl(tab, targetUrl));
}

function doesWorkspaceChatTabMatchTargetUrl(tab: ServerTab, targetUrl: string): boolean {
  if (!isChatTabUrl(targetUrl)) return false;
  const { origin } = new URL(targetUrl);
  return showsUrl(tab, (url) => isChatTabUrl(url) && new URL(url).origin === origin);
}

/** A workspace's chat rooms share one tab. Picks which to use if the user has opened several. */
export function findPreferredWorkspaceChatTab(
  tabs: readonly ServerTab[],
  chatUrl: string,
  targetUrl = chatUrl,
): ServerTab | undefined {
  const chatTabs = tabs.filter((tab) => doesWorkspaceChatTabMatchTargetUrl(tab, chatUrl));
  return (
    chatTabs.find((tab) => tab.active) ??
    findMatchingTab(chatTabs, chatUrl) ??
    findMatchingTab(chatTabs, targetUrl) ??
    chatTabs[0]
  );
}
