/**
 * Builds the DOM for the pages without a framework: elements with attributes, listeners and
 * children, and on top of them icons, avatars and text with links. Children and attributes may be
 * false or undefined, so callers can write conditions in place, as in `caller && element(…)`.
 */
type Child = Node | string | false | undefined;
type Attributes = Record<string, string | boolean | undefined | ((event: Event) => void)>;

/** Creates an element. Functions (`onclick` etc.) become listeners; false and undefined are omitted. */
export function element<Name extends keyof HTMLElementTagNameMap>(
  name: Name,
  attributes: Attributes = {},
  ...children: Child[]
): HTMLElementTagNameMap[Name] {
  const created = document.createElement(name);
  for (const [attribute, value] of Object.entries(attributes)) {
    // `slice(2)` turns "onclick" into the event name "click". For other values, true becomes an
    // empty attribute and false sets none, since the mere presence of one such as `hidden`
    // switches it on.
    if (typeof value === "function") created.addEventListener(attribute.slice(2), value);
    else if (value !== undefined && value !== false)
      created.setAttribute(attribute, value === true ? "" : value);
  }
  // `append` would turn false and undefined into visible text, so they are taken out first.
  created.append(
    ...children.filter((child): child is Node | string => child !== undefined && child !== false),
  );
  return created;
}

/**
 * Path data drawn on the 24 by 24 grid that `icon` sets as its view box.
 */
const ICONS = {
  inbox: "M4 13h4l1.5 3h5L16 13h4M4 13l3-8h10l3 8v6H4z",
  chats: "M20 12a7.5 7.5 0 0 1-11 6.6L4 20l1.4-4.6A7.5 7.5 0 1 1 20 12z",
  meetings: "M5 6h9a2 2 0 0 1 2 2v8a2 2 0 0 1-2 2H5a2 2 0 0 1-2-2V8a2 2 0 0 1 2-2zM16 10.5 21 8v8l-5-2.5",
  documents: "M6 3h8l4 4v14H6zM14 3v4h4M9 12h6M9 16h6",
  settings:
    "M4 7h9m5 0h2M4 17h2m5 0h9M13 7a2.5 2.5 0 1 0 5 0 2.5 2.5 0 0 0-5 0zM6 17a2.5 2.5 0 1 0 5 0 2.5 2.5 0 0 0-5 0z",
  playground: "M9 3h6M10 3v6l-5.5 9.5A1.7 1.7 0 0 0 6 21h12a1.7 1.7 0 0 0 1.5-2.5L14 9V3M7 15h10",
  send: "M5 12h13M12 5.5l6.5 6.5-6.5 6.5",
};

export function icon(name: keyof typeof ICONS): SVGElement {
  // SVG elements need their namespace. `createElement` would make unknown HTML elements that draw
  // nothing.
  const svg = document.createElementNS("http://www.w3.org/2000/svg", "svg");
  svg.setAttribute("viewBox", "0 0 24 24");
  svg.setAttribute("aria-hidden", "true");
  svg.classList.add("icon");
  const path = document.createElementNS("http://www.w3.org/2000/svg", "path");
  path.setAttribute("d", ICONS[name]);
  svg.append(path);
  return svg;
}

export function avatar(name: string): HTMLElement {
  const initials = name
    .replace("Dr. ", "")
    .split(" ")
    .map((word) => word.charAt(0).toUpperCase());
  // The same name always gets the same hue, from 0 to 359. For "AB", 7 × 31 + 65 gives 282, then
  // 282 × 31 + 66 = 8808, which leaves 168.
  const hue = [...name].reduce((sum, letter) => (sum * 31 + letter.charCodeAt(0)) % 360, 7);
  return element(
    "span",
    { class: "avatar", style: `--hue: ${hue}`, "aria-hidden": "true" },
    initials.join(""),
  );
}

/** Turns "[label](url)" into links. Absolute URLs get `target="_blank"`. */
export function withLinks(text: string): Child[] {
  // The capturing group makes `split` keep the links: "See [a](/b) now" gives "See ", "[a](/b)"
  // and " now". Parts that are not links are returned as plain text.
  return text.split(/(\[[^\]]+\]\([^)]+\))/).map((part) => {
    const [, label, url] = /^\[(.+)\]\((.+)\)$/.exec(part) ?? [];
    if (!label || !url) return part;
    const isExternal = !url.startsWith("/");
    return element("a", { href: url, target: isExternal && "_blank" }, label);
  });
}
