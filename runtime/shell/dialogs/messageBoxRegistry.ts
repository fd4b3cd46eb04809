import type { BaseWindow, MessageBoxOptions, MessageBoxReturnValue } from "electron";
import { emitSafely } from "../shellEvents.ts";
import type { NativeWindow } from "../windows/nativeWindow.ts";
import { nativeWindow } from "../windows/nativeWindow.ts";

/** An open message box. Several can be open at once, and they do not block the windows behind them. */
export interface MessageBox {
  readonly id: number;
  /** The id of the parent window. */
  readonly window: number | undefined;
  readonly type: NonNullable<MessageBoxOptions["type"]>;
  readonly title: string;
  readonly message: string;
  readonly detail: string;
  readonly buttons: readonly string[];
  readonly defaultButton: number;
  readonly cancelButton: number;
  readonly checkbox: { readonly label: string; readonly checked: boolean } | undefined;
  /**
   * True if Electron's main process would do nothing at all until the user answers: no timer, no IPC, no
   * shutdown. Only recorded here, because the automation API runs in that process.
   */
  readonly blocksMainProcess: boolean;
}

export interface MessageBoxAnswer {
  /** The button's index or label. Omit it to cancel, as the Escape key does. */
  readonly button?: number | string;
  readonly checkboxChecked?: boolean;
}

interface OpenBox {
  readonly box: MessageBox;
  close(result: MessageBoxReturnValue): void;
}

let lastId = 0;
const open = new Map<number, OpenBox>();
/** Answers queued by `answerNext` for message boxes that have not opened yet. */
const queuedAnswers: MessageBoxAnswer[] = [];

/** Electron's default `cancelId`: the first button labelled "Cancel" or "No", otherwise 0. */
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
    blocksMainProcess: true,
  };
}

export function openMessageBox(
  options: MessageBoxOptions,
  parent?: BaseWindow,
  { isFileDialog = false } = {},
): Promise<MessageBoxReturnValue> {
  if (typeof options.message !== "string") throw new TypeError("Message must be a string");
  const window = parent && nativeWindow(parent);
  // On macOS, of the message boxes only a sheet is asynchronous.
  const blocksMainProcess = process.platform === "darwin" && !window && !isFileDialog;
  const box = { ...describe(options, window), blocksMainProcess };
  const cancel = () => messageBoxControls.answer(box.id, {});

  return new Promise((resolve) => {
    open.set(box.id, {
      box,
      close(result) {
        open.delete(box.id);
        if (window?.sheets.delete(cancel)) emitSafely(window.handle, "sheet-end");
        options.signal?.removeEventListener("abort", cancel);
        resolve(result);
      },
    });
    if (process.platform === "darwin" && window) {
      window.sheets.add(cancel);
      emitSafely(window.handle, "sheet-begin");
    }
    if (options.signal?.aborted) return cancel();
    options.signal?.addEventListener("abort", cancel);
    const answer = queuedAnswers.shift();
    if (answer) messageBoxControls.answer(box.id, answer);
  });
}

/**
 * Backs `showMessageBoxSync`. The automation API cannot reach a blocked process, so this prints the message
 * and returns the next queued answer, or the cancel button if there is none.
 */
export function answerMessageBoxSync(options: MessageBoxOptions): number {
  const box = describe(options, undefined);
  console.error(`${box.message}\n${box.detail}`);
  return findButton(box, queuedAnswers.shift()?.button);
}

function findButton({ buttons, cancelButton }: MessageBox, button: number | string | undefined): number {
  if (button === undefined) return cancelButton;
  const index = typeof button === "string" ? buttons.indexOf(button) : button;
  if (buttons[index] === undefined)
    throw new Error(`The message box has no button "${button}", only: ${buttons.join(", ")}`);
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
  /** Queues answers for future message boxes, one each, in order. */
  answerNext(...answers: MessageBoxAnswer[]) {
    queuedAnswers.push(...answers);
  },
};
