/** Markup that is safe to embed. */
export class Html {
  readonly text: string;

  constructor(text: string) {
    this.text = text;
  }
}

/**
 * `false` is allowed so that a template can write a condition, `&&` and some markup. Numbers and
 * undefined are not, so callers convert or test them first.
 */
type Embedded = Html | string | false | readonly Html[];

/**
 * Strings are escaped and `Html` is passed through as it is, so nested templates are not escaped
 * twice. The string "<b>" becomes "&#60;b&#62;".
 */
function embed(value: Embedded): string {
  if (value === false) return "";
  // Both kinds of quote are replaced too, so that a string cannot end the quoted attribute in
  // which it stands.
  if (typeof value === "string") return value.replace(/[&<>"']/g, (mark) => `&#${mark.charCodeAt(0)};`);
  return value instanceof Html ? value.text : value.map(embed).join("");
}

/** Template tag that escapes every embedded string. */
export const html = (parts: TemplateStringsArray, ...values: Embedded[]) =>
  new Html(String.raw({ raw: parts }, ...values.map(embed)));

/**
 * The doctype is added here, so `markup` has to start with the html element.
 */
export const createDocument = (markup: Html, { status = 200, caching = "no-store" } = {}) =>
  new Response(`<!doctype html>\n${markup.text}\n`, {
    status,
    headers: { "content-type": "text/html; charset=utf-8", "cache-control": caching },
  });

export const createRedirect = (location: string, status = 302) =>
  new Response(null, { status, headers: { location, "cache-control": "no-store" } });

interface CardPage {
  readonly title: string;
  readonly content: Html;
  /** The name of a script in /assets. */
  readonly script?: string;
  /**
   * A file name in /assets, used for both the icon and the image.
   */
  readonly logo?: string;
  readonly status?: number;
}

/** Renders the centred card that all pages outside a workspace share. */
export function createCardPage({ title, content, script, logo = "palvix.svg", status }: CardPage): Response {
  const markup = html`<html lang="en">
  <head>
    <meta charset="utf-8">
    <meta name="viewport" content="width=device-width">
    <meta name="color-scheme" content="light dark">
    <title>${title}</title>
    <link rel="icon" href="/assets/${logo}">
    <link rel="stylesheet" href="/assets/card.css">
    ${script !== undefined && html`<script type="module" src="/assets/${script}"></script>`}
  </head>
  <body>
    <main>
      <img src="/assets/${logo}" alt="">
      <h1>${title}</h1>
      ${content}
    </main>
    <footer>A local Palvix with sample users and no passwords.</footer>
  </body>
</html>`;
  // An undefined `status` still selects the default of 200.
  return createDocument(markup, { status });
}
