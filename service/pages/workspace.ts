/*
 * Runs the workspace page: it reads the contents embedded in the document, builds the lasting
 * frame and shows the view for the current URL. Navigation calls show, which replaces the view and
 * then the frame around it. New contents arrive through update, which redraws the view only where
 * that loses no typed message. The page object and the current path and title are shared by these
 * functions, so a frame can be redrawn without its view.
 */
import type { WorkspaceContents, WorkspacePage } from "../sampleContent.ts";
import { clipPanel } from "./clips/clipPanel.ts";
import { followClipCommands } from "./clips/clipRecorder.ts";
import { avatar, element, icon } from "./element.ts";
import { callBanner, followCallCard } from "./incomingCall.ts";
import { isCallPage, showCall } from "./liveCall.ts";
import { isLive, showMeetings } from "./meetings.ts";
import { followMember } from "./memberEvents.ts";
import { showPlayground } from "./playground/playgroundView.ts";
import { followLinks, handleBeforeDiscard } from "./router.ts";
import { showSettings } from "./settingsView.ts";
import { findTranscript, followTranscription, showTranscript } from "./transcript.ts";
import { countUnread } from "./unread.ts";
import { showChats, showDocuments, showInbox, showNotFound, type View } from "./views.ts";

/**
 * update replaces the contents property, so read page.contents at the time of use and do not keep
 * a reference to the old object.
 */
const page: WorkspacePage = JSON.parse(document.getElementById("page")?.textContent ?? "");

/** The paths at which the application opens a workspace. Both show the inbox. */
const HOME_PATHS = ["", "dashboard"];

/**
 * The order is that of the side bar, and the first entry also serves HOME_PATHS, so the inbox must
 * stay first. Each path is at once the first URL segment, the icon's name and the key for the
 * unread count.
 */
const MODULES = [
  { path: "inbox", label: "Inbox", show: showInbox },
  { path: "chats", label: "Chats", show: showChats },
  {
    path: "meetings",
    label: "Meetings",
    // A URL that names a transcribed meeting wins over the call page, and the list of meetings is
    // what remains.
    show(contents: WorkspaceContents) {
      const meeting = findTranscript(contents);
      if (meeting) return showTranscript(meeting);
      return isCallPage() ? showCall(contents) : showMeetings(contents);
    },
  },
  { path: "documents", label: "Documents", show: showDocuments },
  { path: "settings", label: "Your profile", show: showSettings },
  { path: "playground", label: "Playground", show: () => showPlayground(page) },
] as const;

/**
 * Only the inbox and chats have a count in unread. For the other modules the lookup gives
 * undefined, which shows no count, just like zero.
 */
function createSideBar(openPath: string, unread: Readonly<Record<string, number>>): HTMLElement[] {
  const { me } = page.contents;
  return [
    element(
      "a",
      { href: "/inbox", class: "home" },
      element("img", { src: "/assets/logo.svg", alt: "" }),
      page.name,
    ),
    ...MODULES.map(({ path, label }) =>
      element(
        "a",
        { href: `/${path}`, class: "module", "aria-current": path === openPath ? "page" : undefined },
        icon(path),
        label,
        Boolean(unread[path]) && element("span", { class: "count" }, String(unread[path])),
        path === "meetings" && isLive() && element("i", { class: "live", title: "Going on in this tab" }),
      ),
    ),
    ...(page.otherWorkspaces.length > 0 ? [element("h2", {}, "Your other workspaces")] : []),
    ...page.otherWorkspaces.map(({ name, url }) =>
      element(
        "a",
        { href: url, target: "_blank", class: "module" },
        element("img", { src: `${url}assets/logo.svg`, alt: "" }),
        name,
      ),
    ),
    element(
      "footer",
      {},
      avatar(me.name),
      element("span", {}, element("b", {}, me.name), element("small", {}, me.role)),
    ),
  ];
}

/**
 * These two elements stay for the life of the page; show and showFrame replace only their
 * children.
 */
const main = element("main");
const side = element("nav", { class: "side", "aria-label": page.name });
document.body.append(side, main, callBanner, clipPanel);

let currentPath = "";
let currentTitle = "";

/** Shows what is around the view: the side bar, the title and the badge. */
function showFrame(): void {
  const unread = countUnread(page.contents);
  const total = unread.inbox + unread.chats;
  // With two unread mails and three unread chat messages, the title of the inbox starts with "(5)
  // Inbox".
  document.title = `${total > 0 ? `(${total}) ` : ""}${currentTitle} | ${page.name}`;
  // A total of zero is passed as undefined. In a browser without window.Zorbel the call does
  // nothing.
  window.Zorbel?.setBadge?.(total || undefined);
  side.replaceChildren(...createSideBar(currentPath, unread));
}

function show(): void {
  // "/chats/r1" gives the path "chats" and the id "r1". "/" gives an empty path, which HOME_PATHS
  // covers, and no id.
  const [path = "", id] = location.pathname.slice(1).split("/");
  const module = HOME_PATHS.includes(path) ? MODULES[0] : MODULES.find((one) => one.path === path);
  // Building a view can mark its entry as read, so this must come before showFrame counts what is
  // unread.
  const view: View = module ? module.show(page.contents, id) : showNotFound();
  currentPath = module?.path ?? "";
  currentTitle = view.title;
  main.replaceChildren(view.content);
  // Works only once the view is in the document. It brings the newest message of an open room into
  // view.
  main.querySelector(".room li:last-child")?.scrollIntoView();
  showFrame();
}

/** Shows new contents, but keeps a view that does not show them and a message that is being typed. */
function update(contents: WorkspaceContents): void {
  page.contents = contents;
  // Replacing a button or link while it is pressed would lose the click.
  if (document.body.matches(":active")) {
    // The click event follows pointerup, so the timeout lets it reach its target first. Reading
    // page.contents then, instead of the argument, shows the newest contents if more have arrived
    // in the meantime.
    const updateAfterClick = () => setTimeout(() => update(page.contents));
    addEventListener("pointerup", updateAfterClick, { once: true });
    return;
  }
  const field = main.querySelector<HTMLInputElement>(".composer input");
  // Must be read before show, which removes the focused field from the document. The focus is then
  // given to the field that replaces it.
  const isFocused = field === document.activeElement;
  // Settings, documents and the playground keep their view, and so does a room with text in its
  // composer. They get only a new frame.
  if (["inbox", "chats", "meetings"].includes(currentPath) && !field?.value) show();
  else showFrame();
  if (isFocused) main.querySelector<HTMLElement>(".composer input")?.focus();
}

function reportColorScheme(): void {
  window.Zorbel?.setColorScheme?.(matchMedia("(prefers-color-scheme: dark)").matches ? "dark" : "light");
}

followLinks(show);
handleBeforeDiscard();
show();
followMember(page, update);
followCallCard();
followClipCommands();
followTranscription(() => page.contents);
// Set after the first show, so it stays unset if building that view throws.
document.documentElement.dataset.zorbelAppRendered = "true";
window.Zorbel?.setUserLoggedIn?.(true);
reportColorScheme();
// The event reports changes only, hence the separate first call above.
matchMedia("(prefers-color-scheme: dark)").addEventListener("change", reportColorScheme);
