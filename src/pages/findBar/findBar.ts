/*
 * Sets up the find bar from the options in the page's address and sends each user action as a
 * prefixed JSON message through the console. In the other direction, the returned API is put on
 * the global object, where a script run in the page can reach it.
 */
import {
  FIND_BAR_MESSAGE_PREFIX,
  type FindBarApi,
  type FindBarMessage,
  type FindBarOptions,
} from "../../serverView/findBar/findBarProtocol.shared.ts";
import "./findBar.css";

function send(message: FindBarMessage): void {
  console.info(FIND_BAR_MESSAGE_PREFIX + JSON.stringify(message));
}

function installFindBar(options: FindBarOptions): FindBarApi {
  const form = document.querySelector("form")!;
  const field = form.querySelector("input")!;
  const counter = form.querySelector("output")!;

  document.documentElement.lang = options.language;
  document.title = options.placeholder;
  document.querySelector("h1")!.textContent = options.placeholder;
  field.placeholder = options.placeholder;
  field.ariaLabel = options.placeholder;

  for (const type of ["previous", "next", "close"] as const) {
    const button = document.getElementById(type)!;
    button.title = options[type];
    button.ariaLabel = options[type];
    button.addEventListener("click", () => {
      send({ type });
      // Returns the focus to the field, so that Enter goes on stepping through the matches after a
      // click.
      if (type !== "close") field.focus();
    });
  }

  field.addEventListener("input", () => send({ type: "query", text: field.value }));
  // Enter in the field would otherwise submit the form and reload the page.
  form.addEventListener("submit", (event) => event.preventDefault());
  form.addEventListener("keydown", (event) => {
    // During IME composition, Enter and Escape confirm or cancel the composed text.
    if (event.isComposing) return;
    // Enter steps only from the field, since on a button it has to click that button. Escape
    // closes from anywhere in the form.
    const isStep = event.key === "Enter" && event.target === field;
    if (!isStep && event.key !== "Escape") return;
    event.preventDefault();
    if (isStep) send({ type: event.shiftKey ? "previous" : "next" });
    else send({ type: "close" });
  });

  field.focus();
  return {
    focus() {
      field.focus();
      // Selects the previous query, so that typing replaces it.
      field.select();
    },
    setStatus(text) {
      counter.textContent = text;
    },
  };
}

const options = Object.fromEntries(new URLSearchParams(location.search)) as FindBarOptions;
Object.assign(globalThis, { zorbelFindBar: installFindBar(options) });
