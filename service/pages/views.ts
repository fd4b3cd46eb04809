/*
 * Turns workspace contents into the views for mail, chats and documents. Each view function takes
 * the contents and an optional id from the URL, looks the entry up and returns a title with a
 * freshly built element. An id that matches nothing gives the same view as no id. Opening a mail
 * or room also changes the contents, since it is marked as read before its list is drawn. Document
 * text passes through a small line-based markup, which the document page and its preview share.
 */
import type { Mail, Room, SharedDocument, WorkspaceContents } from "../sampleContent.ts";
import { avatar, element, icon, withLinks } from "./element.ts";
import { post } from "./serviceApi.ts";
import { markRead } from "./unread.ts";

/**
 * The title holds only the view's own name; the workspace adds the unread count and its own name
 * around it.
 */
export interface View {
  readonly title: string;
  readonly content: HTMLElement;
}

const emptyPane = (picture: Parameters<typeof icon>[0], text: string) =>
  element("div", { class: "empty" }, element("p", {}, icon(picture), text));

/**
 * The third line previews the first paragraph of more than 20 characters, so a short greeting such
 * as "Hello," is passed over. If no paragraph is that long, the line stays empty.
 */
function mailRow(mail: Mail, openId: string | undefined): HTMLElement {
  return element(
    "a",
    {
      href: `/inbox/${mail.id}`,
      class: mail.unread ? "row unread" : "row",
      "aria-current": mail.id === openId ? "true" : undefined,
    },
    avatar(mail.from),
    element("span", { class: "row-first" }, element("b", {}, mail.from), element("time", {}, mail.time)),
    element("span", { class: "row-second" }, mail.subject),
    element("span", { class: "row-third" }, mail.text.find((paragraph) => paragraph.length > 20) ?? ""),
  );
}

export function showInbox({ inbox }: WorkspaceContents, id: string | undefined): View {
  const mail = inbox.find((one) => one.id === id);
  // Must come before the rows are built: it clears the mail's unread flag, so the row of the open
  // mail is drawn as read. Counts taken after this call leave the mail out too.
  if (mail) markRead(mail, `/inbox/${mail.id}`);
  const pane = mail
    ? element(
        "article",
        { class: "letter" },
        element("h1", {}, mail.subject),
        element(
          "header",
          {},
          avatar(mail.from),
          element("span", {}, element("b", {}, mail.from), element("small", {}, "to you")),
          element("time", {}, mail.time),
        ),
        ...mail.text.map((paragraph) => element("p", {}, ...withLinks(paragraph))),
      )
    : emptyPane("inbox", "Choose a message to read it here.");
  const list = element(
    "nav",
    { class: "list", "aria-label": "Messages" },
    element("h2", {}, "Inbox"),
    ...inbox.map((one) => mailRow(one, mail?.id)),
  );
  // The class "open" tells the styles that an entry is chosen, as opposed to the list beside an
  // empty pane.
  return {
    title: mail?.subject ?? "Inbox",
    content: element("div", { class: mail ? "split open" : "split" }, list, pane),
  };
}

function message(from: string, time: string, text: string): HTMLElement {
  return element(
    "li",
    {},
    avatar(from),
    element("span", { class: "row-first" }, element("b", {}, from), element("time", {}, time)),
    element("p", {}, text),
  );
}

function composer(room: Room): HTMLElement {
  const field = element("input", {
    name: "message",
    placeholder: `Message ${room.name}`,
    "aria-label": `Message ${room.name}`,
    autocomplete: "off",
  });
  // The default submit would load a new page. Text of spaces alone is not sent, and the field is
  // cleared only when post resolves to true, so a refused message stays there for another try.
  const send = async (event: Event) => {
    event.preventDefault();
    const text = field.value.trim();
    // The message appears once the service has sent it back to this page.
    if (text !== "" && (await post("message", { room: room.id, text }))) field.value = "";
  };
  return element(
    "form",
    { class: "composer", onsubmit: send },
    field,
    element("button", { class: "primary", "aria-label": "Send" }, icon("send")),
  );
}

export function showChats({ rooms }: WorkspaceContents, id: string | undefined): View {
  const room = rooms.find((one) => one.id === id);
  // Sets the room's unread count to zero before the list is drawn, as showInbox does with a mail.
  if (room) markRead(room, `/chats/${room.id}`);
  const list = element(
    "nav",
    { class: "list", "aria-label": "Rooms" },
    element("h2", {}, "Chats"),
    ...rooms.map((one) => {
      // Undefined for a room without messages, whose row then shows the topic and no time.
      // Otherwise the last word of the sender's name is cut off: "Jane Doe" gives "Jane: " before
      // the text, while a name of one word stays whole.
      const last = one.messages.at(-1);
      return element(
        "a",
        {
          href: `/chats/${one.id}`,
          class: one.unread > 0 ? "row unread" : "row",
          "aria-current": one === room ? "true" : undefined,
        },
        avatar(one.name),
        element(
          "span",
          { class: "row-first" },
          element("b", {}, one.name),
          element("time", {}, last?.time ?? ""),
        ),
        element(
          "span",
          { class: "row-third" },
          last ? `${last.from.replace(/ \S+$/, "")}: ${last.text}` : one.topic,
        ),
      );
    }),
  );
  if (!room) {
    return {
      title: "Chats",
      content: element("div", { class: "split" }, list, emptyPane("chats", "Choose a room to join in.")),
    };
  }
  const pane = element(
    "section",
    { class: "room" },
    element("header", {}, element("h1", {}, room.name), element("small", {}, room.topic)),
    element("ol", {}, ...room.messages.map(({ from, time, text }) => message(from, time, text))),
    composer(room),
  );
  return { title: room.name, content: element("div", { class: "split open" }, list, pane) };
}

/**
 * Each entry becomes a heading, a list item or a paragraph. For example, "# Plan", "- one", "-
 * two", "Done" gives an h2, one ul with two items, and a p.
 */
function renderBlocks(text: readonly string[]): HTMLElement[] {
  const blocks: HTMLElement[] = [];
  for (const paragraph of text) {
    // The mark includes its space, so "#Plan" is an ordinary paragraph. Entries must be single
    // lines, because the dot does not match a line break.
    const [, mark, rest = ""] = /^([#-] )?(.*)$/.exec(paragraph) ?? [];
    if (mark === "# ") blocks.push(element("h2", {}, rest));
    else if (mark === "- ") {
      // Items that follow each other share a list. Any other block in between ends it, and the
      // next item starts a new one.
      if (blocks.at(-1)?.localName !== "ul") blocks.push(element("ul"));
      blocks.at(-1)?.append(element("li", {}, ...withLinks(rest)));
    } else blocks.push(element("p", {}, ...withLinks(rest)));
  }
  return blocks;
}

/**
 * The whole sheet is a link, and links cannot be nested, so the preview reduces link markup to its
 * label: "See [the plan](/plan)" becomes "See the plan". Only the first six entries are rendered.
 * The preview is hidden from assistive technology, and the title is repeated below it.
 */
const sheet = (document: SharedDocument) =>
  element(
    "a",
    { href: `/documents/${document.id}`, class: "sheet" },
    element(
      "span",
      { class: "preview", "aria-hidden": "true" },
      element("b", {}, document.title),
      ...renderBlocks(
        document.text.slice(0, 6).map((paragraph) => paragraph.replaceAll(/\[|\]\(.*?\)/g, "")),
      ),
    ),
    element("b", {}, document.title),
    element("small", {}, `${document.edited} by ${document.by}`),
  );

export function showDocuments({ documents }: WorkspaceContents, id: string | undefined): View {
  // Hides the global document within this function; element creates the nodes here.
  const document = documents.find((one) => one.id === id);
  if (!document) {
    return {
      title: "Documents",
      content: element(
        "div",
        { class: "shelf" },
        element("h1", {}, "Documents"),
        element("div", { class: "sheets" }, ...documents.map(sheet)),
      ),
    };
  }
  return {
    title: document.title,
    content: element(
      "article",
      { class: "document" },
      element(
        "nav",
        { "aria-label": "Document" },
        element("a", { href: "/documents" }, "All documents"),
        element("a", { href: `/documents/${document.id}`, target: "_blank" }, "Open in a new tab"),
      ),
      element("h1", {}, document.title),
      element("header", {}, avatar(document.by), element("small", {}, `${document.by} · ${document.edited}`)),
      ...renderBlocks(document.text),
    ),
  };
}

export const showNotFound = (): View => ({
  title: "Not found",
  content: element(
    "div",
    { class: "empty" },
    element("span", {}, "There is nothing here. ", element("a", { href: "/inbox" }, "Back to your inbox")),
  ),
});
