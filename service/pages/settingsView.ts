/*
 * Builds the profile form and keeps what it saves in the browser's localStorage; nothing here is
 * sent to the service. The first input enables the save button and sets up two guards against
 * losing changes: a dialog handed to the router, and the browser's own prompt on unload.
 * Submitting stores the values and lifts both guards.
 */
import type { WorkspaceContents } from "../sampleContent.ts";
import { avatar, element } from "./element.ts";
import { guardLeaving } from "./router.ts";
import type { View } from "./views.ts";

const STORAGE_KEY = "profile";

const field = (label: string, input: HTMLElement) => element("label", {}, element("span", {}, label), input);

/**
 * Either button submits the "dialog" form, which closes the dialog and sets returnValue to that
 * button's value. Escape closes it without a button, so returnValue is not "leave" and the person
 * stays.
 */
function askToLeave(): Promise<boolean> {
  const dialog = element(
    "dialog",
    {},
    element("h2", {}, "Leave without saving?"),
    element("p", {}, "Your changes to the profile would be lost."),
    element(
      "form",
      { method: "dialog" },
      element("button", { value: "stay", autofocus: true }, "Keep editing"),
      element("button", { value: "leave", class: "primary" }, "Leave"),
    ),
  );
  document.body.append(dialog);
  dialog.showModal();
  return new Promise((resolve) => {
    dialog.addEventListener("close", () => {
      dialog.remove();
      resolve(dialog.returnValue === "leave");
    });
  });
}

/**
 * Kept as one constant because removeEventListener only finds a listener by the same function
 * reference.
 */
const askBeforeUnload = (event: BeforeUnloadEvent) => event.preventDefault();

function setUnsaved(unsaved: boolean): void {
  guardLeaving(
    unsaved
      ? async () => {
          const leaves = await askToLeave();
          // Once the person has agreed to leave, the browser must not ask a second time if leaving
          // unloads the page.
          if (leaves) window.removeEventListener("beforeunload", askBeforeUnload);
          return leaves;
        }
      : undefined,
  );
  // Runs on each input event, but adding the same listener again has no effect, so a single
  // removal is enough.
  if (unsaved) window.addEventListener("beforeunload", askBeforeUnload);
  else window.removeEventListener("beforeunload", askBeforeUnload);
}

export function showSettings({ me }: WorkspaceContents): View {
  // Stored fields win over those from the workspace contents. With nothing stored, the spread of
  // an empty object leaves the contents as they are.
  const saved: WorkspaceContents["me"] = { ...me, ...JSON.parse(localStorage.getItem(STORAGE_KEY) ?? "{}") };
  const name = element("input", { name: "name", value: saved.name, required: true });
  const role = element("input", { name: "role", value: saved.role });
  const about = element("textarea", { name: "about", rows: "4" }, saved.about);
  const save = element("button", { class: "primary", disabled: true }, "Save changes");
  const state = element("output", {});

  const form = element(
    "form",
    {
      class: "profile",
      oninput: () => {
        save.disabled = false;
        state.textContent = "Not saved yet";
        setUnsaved(true);
      },
      onsubmit: (event) => {
        event.preventDefault();
        localStorage.setItem(
          STORAGE_KEY,
          JSON.stringify({ name: name.value, role: role.value, about: about.value }),
        );
        save.disabled = true;
        state.textContent = "Saved";
        setUnsaved(false);
      },
    },
    element("h1", {}, "Your profile"),
    element("p", {}, "This is how the others in this workspace see you."),
    element("div", { class: "portrait" }, avatar(saved.name)),
    field("Name", name),
    field("What you do", role),
    field("About you", about),
    element("footer", {}, state, save),
  );
  return { title: "Your profile", content: form };
}
