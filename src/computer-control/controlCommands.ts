import type { Point } from "electron";
import {
  type ComputerControlCommand,
  computerControlCommandSchema,
} from "../ipc/contracts/computerControlContracts.shared.ts";
import { normalizeModifiers, normalizeSafeKeyCommand } from "./keyCombinations.ts";

const MAX_COORDINATE = 100_000;
const MAX_SCROLL_AMOUNT = 50;

export type CommandOf<Action> = ComputerControlCommand & { action: Action };

const isControlPoint = ({ x, y }: Point) => Math.max(Math.abs(x), Math.abs(y)) <= MAX_COORDINATE;

/** True if the text can be an argument of the helper: it is not blank and cannot be read as an option. */
const isPlainArgument = (text: string) => /^[^-]/.test(text.trim());

/** The helper would take a name with a path separator for the path of a program to run. */
const isSafeAppName = (name: string) => isPlainArgument(name) && !/[/\\]/.test(name);

/** Applies the bounds that are stricter than the channel's, and normalises key names. */
export function parseComputerControlCommand(value: unknown): ComputerControlCommand | undefined {
  const command = computerControlCommandSchema().safeParse(value).data;
  if (!command || !isWithinBounds(command)) return undefined;
  if ((command.action !== "key" && command.action !== "left_click") || !command.text) return command;
  const text = (command.action === "key" ? normalizeSafeKeyCommand : normalizeModifiers)(command.text);
  return text === undefined ? undefined : { ...command, text };
}

function isWithinBounds(command: ComputerControlCommand): boolean {
  if ("coordinate" in command && !isControlPoint(command.coordinate)) return false;
  switch (command.action) {
    case "left_click_drag":
      return command.path.every(isControlPoint);
    case "scroll":
      return command.scroll_amount <= MAX_SCROLL_AMOUNT;
    case "zoom": {
      const [x1, y1, x2, y2] = command.region;
      return x1 >= 0 && y1 >= 0 && x2 > x1 && y2 > y1 && isControlPoint({ x: x2, y: y2 });
    }
    case "launch_app":
      return isSafeAppName(command.app_name);
    case "read_ui": {
      const filters = [command.window_id, command.query].filter((filter) => filter !== undefined);
      if (command.app === undefined) return filters.length === 0;
      return isSafeAppName(command.app) && filters.every(isPlainArgument);
    }
    case "ui_action": {
      // Other operations get their value on standard input.
      const { operation, value = "" } = command;
      return operation !== "select" || (value !== "" && !value.trim().startsWith("-"));
    }
    default:
      return true;
  }
}
