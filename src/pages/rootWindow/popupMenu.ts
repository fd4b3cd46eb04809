import { type MouseEvent, useRef } from "react";
import type { DesktopIpcArgs } from "../../ipc/contracts.shared.ts";
import { truncateByCodePoint } from "../../lang/text.shared.ts";
import type { Logger } from "../../logging/logger.shared.ts";
import { invokeMain } from "../kit/invokeMain.ts";
import { returnFocusAfterMenu } from "./tabCommands.ts";

export type ChromeBarMenuItem = DesktopIpcArgs<"chrome-bar/show-popup-menu">[0]["items"][number];
type MenuChoice = Extract<ChromeBarMenuItem, { type: "item" }>;

export interface MenuAnchor {
  readonly x: number;
  readonly y: number;
}

const MAX_LABEL_LENGTH = 200;
const MAX_ID_LENGTH = 512;
const BLANK_LABEL = "…";

export const SEPARATOR: ChromeBarMenuItem = { type: "separator" };

export function menuHeader(label: string): ChromeBarMenuItem {
  return { type: "header", label };
}

export function menuItem(
  id: string,
  label: string,
  options?: Omit<MenuChoice, "type" | "id" | "label">,
): ChromeBarMenuItem {
  return { type: "item", id, label, ...options };
}

/** The main process refuses a whole menu over one label or id, and many of those come from outside. */
export function fitMenuItems(items: readonly ChromeBarMenuItem[]): ChromeBarMenuItem[] {
  // The main process trims ids, so one with outer white space would come back as another id.
  const fits = (id: string) => id !== "" && id.length <= MAX_ID_LENGTH && id === id.trim();
  const fitLabel = (label: string) => truncateByCodePoint(label.trim(), MAX_LABEL_LENGTH) || BLANK_LABEL;
  return items
    .filter((item) => item.type !== "item" || fits(item.id))
    .map((item) => (item.type === "separator" ? item : { ...item, label: fitLabel(item.label) }));
}

/** Shows a native menu. Resolves to the chosen item's id, or null if it was dismissed. */
export async function showPopupMenu(items: readonly ChromeBarMenuItem[], anchor: MenuAnchor) {
  const chosen = await invokeMain("chrome-bar/show-popup-menu", { items: fitMenuItems(items), anchor });
  returnFocusAfterMenu();
  return chosen;
}

interface ButtonMenu {
  readonly items: readonly ChromeBarMenuItem[];
  choose(id: string, anchor: MenuAnchor): unknown;
}

interface MenuFailureLog {
  readonly logger: Logger;
  readonly showFailed: string;
  readonly actionFailed: string;
}

/** Returns a click handler that shows a menu below its button, and ignores clicks until that is done. */
export function useMenuButton(build: () => ButtonMenu | Promise<ButtonMenu>, log: MenuFailureLog) {
  const isBusy = useRef(false);
  return async ({ currentTarget }: MouseEvent<HTMLElement>): Promise<void> => {
    if (isBusy.current) return;
    isBusy.current = true;
    const { left, bottom } = currentTarget.getBoundingClientRect();
    const anchor = { x: Math.round(left), y: Math.round(bottom) };
    try {
      const { items, choose } = await build();
      const chosen = await showPopupMenu(items, anchor).catch((error) => {
        log.logger.warn(log.showFailed, error);
      });
      if (chosen) await choose(chosen, anchor);
    } catch (error) {
      log.logger.warn(log.actionFailed, error);
    } finally {
      isBusy.current = false;
    }
  };
}
