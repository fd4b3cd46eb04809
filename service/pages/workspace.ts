import type { WorkspacePage } from "../sampleContent.ts";
import { avatar, element, icon } from "./element.ts";
import { isLive, showMeetings } from "./meetings.ts";
import { showPlayground } from "./playground/playgroundView.ts";
import { followLinks, handleBeforeDiscard } from "./router.ts";
import { showSettings } from "./settingsView.ts";
import { countUnread, onReadElsewhere } from "./unread.ts";
import { showChats, showDocuments, showInbox, showNotFound, type View } from "./views.ts";

const page: WorkspacePage = JSON.parse(document.getElementById("page")?.textContent ?? "");
const { contents } = page;

/** The paths at which the application opens a workspace. Both show the inbox. */
const HOME_PATHS = ["", "dashboard"];

const MODULES = [
  { path: "inbox", label: "Inbox", show: showInbox },
  { path: "chats", label: "Chats", show: showChats },
  { path: "meetings", label: "Meetings", show: showMeetings },
  { path: "documents", label: "Documents", show: showDocuments },
  { path: "settings", label: "Your profile", show: showSettings },
  {
    path: "playground",
    label: "Playground",
    show: () => showPlayground(page.otherWorkspaces[0]?.url ?? `${location.origin}/`),
  },
] as const;

function sideBar(currentPath: string, unread: Readonly<Record<string, number>>): HTMLElement {
  return element(
    "nav",
    { class: "side", "aria-label": page.name },
    element(
      "a",
      { href: "/inbox", class: "home" },
      element("img", { src: "/assets/logo.svg", alt: "" }),
      page.name,
    ),
    ...MODULES.map(({ path, label }) =>
      element(
        "a",
        { href: `/${path}`, class: "module", "aria-current": path === currentPath ? "page" : undefined },
        icon(path),
        label,
        Boolean(unread[path]) && element("span", { class: "count" }, String(unread[path])),
        path === "meetings" && isLive() && element("i", { class: "live", title: "Going on in this tab" }),
      ),
    ),
    page.otherWorkspaces.length > 0 && element("h2", {}, "Your other workspaces"),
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
      avatar(contents.me.name),
      element("span", {}, element("b", {}, contents.me.name), element("small", {}, contents.me.role)),
    ),
  );
}

function show(): void {
  const [path = "", id] = location.pathname.slice(1).split("/");
  const module = HOME_PATHS.includes(path) ? MODULES[0] : MODULES.find((one) => one.path === path);
  const view: View = module ? module.show(contents, id) : showNotFound();
  const unread = countUnread(contents);
  const total = unread.inbox + unread.chats;
  document.title = `${total > 0 ? `(${total}) ` : ""}${view.title} | ${page.name}`;
  window.Zorbel?.setBadge?.(total || undefined);
  document.body.replaceChildren(sideBar(module?.path ?? "", unread), element("main", {}, view.content));
}

function reportColorScheme(): void {
  window.Zorbel?.setColorScheme?.(matchMedia("(prefers-color-scheme: dark)").matches ? "dark" : "light");
}

followLinks(show);
handleBeforeDiscard();
onReadElsewhere(show);
show();
document.documentElement.dataset.zorbelAppRendered = "true";
window.Zorbel?.setUserLoggedIn?.(true);
reportColorScheme();
matchMedia("(prefers-color-scheme: dark)").addEventListener("change", reportColorScheme);
