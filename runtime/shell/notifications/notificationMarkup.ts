/*
 * Reads the two kinds of markup that notifications can carry: the simple tags in a Linux body, and
 * the XML of a Windows toast. Both are read with regular expressions rather than a parser. A toast
 * is first flattened to a list of elements in document order, from which the title, body, buttons
 * and reply field are picked; nesting is lost on the way.
 */
import { readFileSync } from "node:fs";

/** The contents of a Windows toast, and the arguments that a click on each part gives the application. */
export interface ToastDescription {
  readonly title: string;
  readonly body: string;
  readonly attribution: string;
  readonly icon: string;
  readonly silent: boolean;
  readonly launch: string;
  readonly buttons: readonly ToastButton[];
  readonly reply: { readonly placeholder: string; readonly arguments: string } | undefined;
}

interface ToastButton {
  readonly label: string;
  readonly arguments: string;
}

interface Element {
  readonly name: string;
  readonly attributes: Readonly<Record<string, string>>;
  readonly text: string;
}

/**
 * Matches opening and self-closing tags with double-quoted attributes, plus the text up to the
 * next `<`; closing tags do not match.
 */
const ELEMENT = /<(\w+)((?:\s+[\w-]+="[^"<]*")*)\s*(?:\/>|>([^<]*))/g;
const ATTRIBUTE = /([\w-]+)="([^"]*)"/g;
const ENTITIES: Readonly<Record<string, string>> = { amp: "&", lt: "<", gt: ">", quot: '"', apos: "'" };

/**
 * Decodes in one pass, so `&amp;lt;` becomes `&lt;` and not `<`. Unknown names stay as they are.
 */
const decodeEntities = (text: string) =>
  text.replace(/&(\w+);/g, (entity, name: string) => ENTITIES[name] ?? entity);

/** Returns the text that a Linux desktop shows for a notification's body, up to the first malformed tag. */
export function readBodyMarkup(markup: string): string {
  // Cuts at the first `<` that begins no complete tag: `<b>Hi</b> 1 < 2` is shown as "Hi 1 ".
  const [wellFormed = ""] = markup.split(/<(?!\/?\w+(?:\s+[\w-]+="[^"<]*")*\s*\/?>)/);
  // Tags go before entities are decoded, or an escaped `&lt;b&gt;` would be removed as a tag.
  return decodeEntities(wellFormed.replace(/<[^>]*>/g, ""));
}

function readElements(xml: string): Element[] {
  return [...xml.matchAll(ELEMENT)].map(([, name = "", attributes = "", text = ""]) => ({
    name,
    attributes: Object.fromEntries(
      [...attributes.matchAll(ATTRIBUTE)].map(([, key, value]) => [key, decodeEntities(value!)]),
    ),
    text: decodeEntities(text),
  }));
}

/** Throws if the file does not exist, where Windows would show the toast without its image. */
function readImage(file: string | undefined): string {
  return file ? `data:image/png;base64,${readFileSync(file, "base64")}` : "";
}

export function readToastXml(xml: string): ToastDescription {
  const elements = readElements(xml);
  const find = (name: string) => elements.find((element) => element.name === name)?.attributes;
  const texts = elements.filter(({ name }) => name === "text");
  // The first two texts without a placement count; further ones are ignored.
  const [title, body] = texts.filter(({ attributes }) => attributes.placement === undefined);
  const buttons = elements
    .filter(({ name, attributes }) => name === "action" && attributes.activationType === "foreground")
    .map(({ attributes }) => attributes);
  // The first foreground button tied to an input becomes the reply and leaves the button list, so
  // action indexes do not count it.
  const replyButton = buttons.find((button) => button["hint-inputId"]);
  return {
    title: title?.text ?? "",
    body: body?.text ?? "",
    attribution: texts.find(({ attributes }) => attributes.placement === "attribution")?.text ?? "",
    icon: readImage(find("image")?.src),
    silent: find("audio")?.silent === "true",
    launch: find("toast")?.launch ?? "",
    buttons: buttons
      .filter((button) => button !== replyButton)
      .map(({ content = "", arguments: args = "" }) => ({ label: content, arguments: args })),
    reply: replyButton && {
      placeholder: find("input")?.placeHolderContent ?? "",
      arguments: replyButton.arguments ?? "",
    },
  };
}
