/*
 * Carries out one parsed command at a time, through the helper program, Electron or a screen
 * capture, and returns what the agent gets to see. Commands without a point are handled first; the
 * others need the scale context of a screenshot, which translates between picture pixels and the
 * desktop. That context, kept from one command to the next, ties pointer commands to the picture
 * the agent last saw. The caller's check runs again after waits, so that a stopped command neither
 * goes on nor delivers an answer.
 */
import { type Point, screen } from "electron";
import type { ComputerControlCommand } from "../ipc/contracts/computerControlContracts.shared.ts";
import { sleep } from "../lang/time.shared.ts";
import { openExternal } from "../state/settings/externalProtocols.ts";
import { AgentDesktop } from "./agentDesktop.ts";
import { click, drag, launchApp, moveTo, pressKeys, scroll } from "./inputActions.ts";
import { pressMediaKey } from "./mediaKeys.ts";
import { isScaleContextCurrent, logicalToModel, modelToLogical, type ScaleContext } from "./scaleContext.ts";
import { captureScreenshot, captureScreenshotRegion, type Picture } from "./screenshots.ts";
import { typeText } from "./typeText.ts";
import { readUi, runUiOperation } from "./uiActions.ts";

/**
 * Keyed by action name. The literal types let the last branch of `#perform` index it directly, so
 * a new pointer action with neither a case nor an entry here fails to compile.
 */
const CLICKS = {
  left_click: { button: "left", count: 1 },
  right_click: { button: "right", count: 1 },
  middle_click: { button: "middle", count: 1 },
  double_click: { button: "left", count: 2 },
  triple_click: { button: "left", count: 3 },
} as const;

/** The fields of a command's answer besides `ok`. */
export type CommandAnswer = Readonly<Record<string, unknown>>;

/**
 * Picks the fields one by one, which keeps a capture's `context` out of the answer.
 */
const describePicture = ({ base64, width, height }: Picture) => ({ screenshot: base64, width, height });

/** Carries out the commands that the session has admitted. */
export class CommandRunner {
  readonly #helper = new AgentDesktop();
  /** Belongs to the latest screenshot, whose display the agent works on. */
  #latestContext: ScaleContext | undefined;
  /**
   * Stays set after typing has ended, and waiting for a settled promise costs nothing.
   */
  #typing: Promise<void> | undefined;

  isInstalled(): Promise<boolean> {
    return this.#helper.isInstalled();
  }

  stop(): void {
    // With no context left, the next pointer command takes a fresh screenshot instead of failing
    // on an outdated layout. `#typing` is kept, since the clipboard may still have to be restored
    // after a stop.
    this.#latestContext = undefined;
    this.#helper.dispose();
  }

  /** Resolves once the user's clipboard is back. Typing replaces its content for a moment. */
  async waitForClipboard(): Promise<void> {
    // A failed typing is reported to whoever dispatched it; here only its end matters.
    await this.#typing?.catch(() => {});
  }

  /** `assertAuthorized` throws once the command may not go on. It is called after every wait. */
  async dispatch(command: ComputerControlCommand, assertAuthorized: () => void): Promise<CommandAnswer> {
    assertAuthorized();
    const answer = await this.#perform(command, assertAuthorized);
    // A stop during the last step must not hand its result to the page.
    assertAuthorized();
    return answer ?? {};
  }

  /**
   * Gives undefined for actions that have nothing to tell beyond having finished; `dispatch` turns
   * that into an empty answer.
   */
  async #perform(
    command: ComputerControlCommand,
    assertAuthorized: () => void,
  ): Promise<CommandAnswer | undefined> {
    const helper = this.#helper;
    switch (command.action) {
      case "screenshot":
        return {
          ...describePicture(await this.#capture(assertAuthorized)),
          result: { platform: process.platform },
        };
      case "type":
        // Stored before it is awaited, so that `waitForClipboard` finds it from the first moment
        // on.
        this.#typing = typeText(helper, command.text, assertAuthorized);
        return void (await this.#typing);
      case "key":
        return void (await pressKeys(helper, command.text));
      case "wait":
        // The duration is in seconds, so 2 waits 2000 ms.
        return void (await sleep(command.duration * 1000));
      case "launch_app":
        return void (await launchApp(helper, command.app_name));
      case "open_url":
        // The command's schema admits only http and https URLs.
        return void (await openExternal(new URL(command.url).href));
      case "media_control":
        return void (await pressMediaKey(command.control));
      case "read_ui":
        return { result: await readUi(helper, command) };
      case "ui_action":
        return { result: await runUiOperation(helper, command) };
    }

    const context = await this.#ensureContext(assertAuthorized);
    assertAuthorized();
    // Bound to one context, so the points of a drag are all mapped alike even if `#latestContext`
    // changes meanwhile.
    const toLogical = (point: Point) => modelToLogical(point, context);
    switch (command.action) {
      case "cursor_position":
        return { result: logicalToModel(screen.getCursorScreenPoint(), context) };
      case "zoom":
        return describePicture(await captureScreenshotRegion(context, command.region));
      case "mouse_move":
        return void (await moveTo(helper, toLogical(command.coordinate)));
      case "left_click_drag":
        return void (await drag(helper, command.path.map(toLogical)));
      case "scroll":
        return void (await scroll(
          helper,
          toLogical(command.coordinate),
          command.scroll_direction,
          command.scroll_amount,
        ));
      default: {
        // Only a left click can carry modifier keys, in its `text`.
        const modifiers = command.action === "left_click" ? command.text : undefined;
        return void (await click(helper, toLogical(command.coordinate), {
          ...CLICKS[command.action],
          modifiers,
        }));
      }
    }
  }

  async #capture(assertAuthorized: () => void) {
    // Stays on the display of the last screenshot while the layout is unchanged; otherwise the
    // capture chooses the display itself.
    const latest = this.#latestContext;
    const screenshot = await captureScreenshot(
      latest && isScaleContextCurrent(latest) ? latest.displayId : undefined,
    );
    // Must come before the assignment. If `stop` has cleared the context during the capture,
    // storing this one would bring it back.
    assertAuthorized();
    this.#latestContext = screenshot.context;
    return screenshot;
  }

  /** An outdated context is kept, so that every pointer command fails until a screenshot has succeeded. */
  async #ensureContext(assertAuthorized: () => void): Promise<ScaleContext> {
    const latest = this.#latestContext;
    if (!latest) return (await this.#capture(assertAuthorized)).context;
    if (isScaleContextCurrent(latest)) return latest;
    // Taking a new screenshot silently would be wrong here: the command's points were read off the
    // old picture and would land elsewhere.
    throw new Error("Display layout changed. Take another screenshot before controlling the mouse.");
  }
}
