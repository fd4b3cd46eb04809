/**
 * Shows the visitor's data in the page, and creates a workspace when the form is submitted. Both
 * requests go through one helper, which writes a refusal or a failed connection into the status
 * element. Callers go on only if data came back, so the account section is unhidden after the
 * visitor's data has been filled in.
 */
const account = document.getElementById("account")!;
const notice = document.querySelector("[role=status]")!;
const form = document.querySelector("form");

/** Resolves to the answer's data. After a refusal it shows the reason, or goes to sign in. */
async function call(path: string, body?: object): Promise<Record<string, string> | undefined> {
  const post = {
    method: "POST",
    headers: { "content-type": "application/json" },
    body: JSON.stringify(body),
  };
  try {
    // Without a body the second argument is undefined, which makes this a plain GET.
    const response = await fetch(`/api/v1/web/${path}`, body && post);
    const { data, errors } = await response.json();
    if (response.status === 401) location.href = `/login?next=${location.pathname}`;
    else notice.textContent = errors?.[0].message ?? "";
    return data;
  } catch {
    notice.textContent = "Palvix could not be reached. Try again.";
    return undefined;
  }
}

form?.addEventListener("submit", async (event) => {
  event.preventDefault();
  const created = await call("workspaces", Object.fromEntries(new FormData(form)));
  if (!created) return;
  account.hidden = true;
  notice.textContent = "Your workspace is ready. You will find it in Zorbel.";
  // Without a URL the page stays, and the notice above is what the user sees.
  if (created.url) location.href = created.url;
});

const visitor = await call("visitor");
if (visitor) {
  for (const field of document.querySelectorAll<HTMLElement>("[data-shows]")) {
    // An element names its field in data-shows. A field that the answer lacks becomes empty text.
    field.textContent = visitor[field.dataset.shows!] ?? "";
  }
  account.hidden = false;
  form?.querySelector("input")?.focus();
}
