/** A page of one heading and a little markup, for popups and the system browser. Nothing is escaped. */
export function createPlainPage(title: string, body: string, status = 200): Response {
  const html = `<!doctype html>
<html lang="en">
  <meta charset="utf-8">
  <meta name="color-scheme" content="light dark">
  <title>${title}</title>
  <body style="background: Canvas; display: grid; place-content: center; height: 90vh; font: 15px system-ui; text-align: center">
    <h1>${title}</h1>
    <p>${body}</p>
  </body>
</html>
`;
  return new Response(html, { status, headers: { "content-type": "text/html; charset=utf-8" } });
}

export const redirectTo = (location: string) => new Response(null, { status: 302, headers: { location } });
