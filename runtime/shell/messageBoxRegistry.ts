import type { BaseWindow, MessageBoxOptions, MessageBoxReturnValue } from "electron";
import type { NativeWindow } from "./nativeWindow.ts";
import { nativeWindow } from "./nativeWindow.ts";

/** A box that waits for a person. Several may be open, and what lies beneath them goes on changing. */
export interface MessageBox {
  readonly id: number;
  /** The window that it was opened over. */
  readonly window: number | undefined;
  readonly type: NonNullable<MessageBoxOptions["type"]>;
  readonly title: string;
  readonly message: string;
  readonly detail: string;
  readonly buttons: readonly string[];
  readonly defaultButton: number;
  readonly cancelButton: number;
  readonly checkbox: { readonly label: string; readonly checked: boolean } | undefined;
}

export interface MessageBoxAnswer {
  /** Its index or its text; without one the box is left as by the Escape key. */
  readonly button?: number | string;
  readonly checkboxChecked?: boolean;
}

interface OpenBox {
  readonly box: MessageBox;
  close(result: MessageBoxReturnValue): void;
}

let lastId = 0;
const open = new Map<number, OpenBox>();
/** Given before their boxes open. */
const waitingAnswers: MessageBoxAnswer[] = [];

/** Escape presses the first button that says so, and otherwise the first of all. */
function findCancelButton(buttons: readonly string[]): number {
  return Math.max(
    buttons.findIndex((label) => /^(cancel|no)$/i.test(label)),
    0,
  );
}

function describe(options: MessageBoxOptions, parent: NativeWindow | undefined): MessageBox {
  const buttons = options.buttons?.length ? options.buttons : ["OK"];
  lastId += 1;
  return {
    id: lastId,
    window: parent?.id,
    type: options.type ?? "none",
    title: options.title ?? "",
    message: options.message,
    detail: options.detail ?? "",
    buttons,
    defaultButton: options.defaultId ?? 0,
    cancelButton: options.cancelId ?? findCancelButton(buttons),
    checkbox: options.checkboxLabel
      ? { label: options.checkboxLabel, checked: options.checkboxChecked ?? false }
      : undefined,
  };
}

export function openMessageBox(
  options: MessageBoxOptions,
  parent?: BaseWindow,
): Promise<MessageBoxReturnValue> {
  if (typeof options.message !== "string") throw new TypeError("Message must be a string");
  const box = describe(options, parent && nativeWindow(parent));
  const cancel = () => messageBoxControls.answer(box.id, {});

  return new Promise((resolve) => {
    open.set(box.id, {
      box,
      close(result) {
        open.delete(box.id);
        options.signal?.removeEventListener("abort", cancel);
        resolve(result);
      },
    });
    if (options.signal?.aborted) return cancel();
    options.signal?.addEventListener("abort", cancel);
    const answer = waitingAnswers.shift();
    if (answer) messageBoxControls.answer(box.id, answer);
  });
}

/** The hand cannot reach a process that waits: the box is printed, and takes an answer that was given before. */
export function answerMessageBoxAtOnce(options: MessageBoxOptions): number {
  const box = describe(options, undefined);
  console.error(`${box.message}\n${box.detail}`);
  return findButton(box, waitingAnswers.shift()?.button);
}

function findButton({ buttons, cancelButton }: MessageBox, button: number | string | undefined): number {
  if (button === undefined) return cancelButton;
  const index = typeof button === "string" ? buttons.indexOf(button) : button;
  if (buttons[index] === undefined)
    throw new Error(`The box has no button "${button}", only: ${buttons.join(", ")}`);
  return index;
}

export const messageBoxControls = {
  list: (): MessageBox[] => [...open.values()].map(({ box }) => box),
  answer(id: number, { button, checkboxChecked }: MessageBoxAnswer) {
    const shown = open.get(id);
    if (!shown) throw new Error(`There is no open message box ${id}`);
    const { checkbox } = shown.box;
    shown.close({
      response: findButton(shown.box, button),
      checkboxChecked: checkbox ? (checkboxChecked ?? checkbox.checked) : false,
    });
  },
  /** For boxes that are not open yet; each takes one, in this order. */
  answerNext(...answers: MessageBoxAnswer[]) {
    waitingAnswers.push(...answers);
  },
};
