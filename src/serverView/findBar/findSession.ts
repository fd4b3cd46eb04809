/*
 * Shows a small search bar in its own web contents above a hosted page, and runs Electron's page
 * search for it. The bar's page reports through console messages, which are checked and turned
 * into searches. Results come back as events on the target and are written into the bar by script.
 * A session is constructed, then started once, and ends for good when either page goes away, the
 * target loads another document or the user closes it. `close` undoes all of this and may be
 * called repeatedly.
 */
import { type BrowserWindow, type Result, type WebContents, WebContentsView } from "electron";
import * as z from "zod/mini";
import { getCatalogueLanguage, t } from "../../i18n/translate.shared.ts";
import { getLocalAppUrl } from "../../ipc/localPages.ts";
import { createHardenedWebPreferences, restrictWindowNavigation } from "../../ipc/pageSecurity.ts";
import { listenTo } from "../../lang/listenTo.ts";
import { combineUndos, type Undo } from "../../lang/undo.shared.ts";
import { tryParseJson } from "../../lang/values.shared.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { getAppBackgroundColor } from "../../rootWindow/chrome.ts";
import { raiseLaunchSplash } from "../../rootWindow/launchSplash/launchSplashView.ts";
import { ensureOverlayOnTop, yieldInputToOverlay } from "../../rootWindow/overlay/overlayView.ts";
import { requestPageFocus } from "../../rootWindow/pageFocus.ts";
import { isActiveWorkspaceTabContents } from "../../workspaceContents/workspaceContents.ts";
import { getViewBounds } from "../views/placement/viewPlacement.ts";
import { findLiveEntryByContentsId } from "../views/registry.ts";
import {
  FIND_BAR_MESSAGE_PREFIX,
  type FindBarMessage,
  type FindBarOptions,
} from "./findBarProtocol.shared.ts";

export const logger = createLogger("serverView/findInPage");

const FIND_BAR_WIDTH = 380;
const FIND_BAR_HEIGHT = 48;
const FIND_BAR_INSET = 12;
/** The frame in findBar.css has the same radius. */
const FIND_BAR_CORNER_RADIUS = 8;
/**
 * Longer queries are cut to this length, not refused.
 */
const MAX_QUERY_LENGTH = 512;

/**
 * The console also carries ordinary output, so a message's shape is checked at run time. The
 * annotation makes the compiler compare the schema with the protocol's type.
 */
const messageSchema: z.ZodMiniType<FindBarMessage> = z.union([
  z.object({ type: z.literal("query"), text: z.string() }),
  z.object({ type: z.enum(["next", "previous", "close"]) }),
]);

/**
 * `URLSearchParams` escapes the translated labels, so one that contains "&" or "=" arrives whole.
 */
function createFindBarUrl(): string {
  const options: FindBarOptions = {
    language: getCatalogueLanguage(),
    placeholder: t("findInPage.placeholder"),
    previous: t("findInPage.previous"),
    next: t("findInPage.next"),
    close: t("findInPage.close"),
  };
  return `${getLocalAppUrl("find-bar.html")}?${new URLSearchParams(options)}`;
}

/** One find bar and its search in one hosted page. A closed session cannot be reopened. */
export class FindSession {
  readonly target: WebContents;
  readonly #host: BrowserWindow;
  /**
   * The order of these fields matters: `bar` reads `#view`, and `#lastFocused` reads `bar`.
   */
  readonly #view = new WebContentsView({ webPreferences: createHardenedWebPreferences() });
  /** Kept separately because `view.webContents` is unavailable once the contents are closed. */
  readonly bar = this.#view.webContents;
  /** The bar or its target. The user may type in the page while the bar is open. */
  #lastFocused = this.bar;
  /**
   * Does nothing until `#listen` replaces it, so `close` also works on a session that was never
   * started.
   */
  #detach: Undo = () => {};
  /**
   * Kept between messages because "next" and "previous" carry no text. Empty means that there is
   * nothing to search for.
   */
  #query = "";
  #isOpen = true;

  constructor(host: BrowserWindow, target: WebContents) {
    this.#host = host;
    this.target = target;
  }

  get isOpen(): boolean {
    return this.#isOpen;
  }

  get lastFocused(): WebContents {
    return this.#lastFocused;
  }

  /**
   * Separate from the constructor, so the caller can install shortcuts on `bar` first. The
   * navigation limits and listeners are set up before the load begins, so that they already apply
   * to it.
   */
  start(): void {
    restrictWindowNavigation(this.bar, () => false);
    yieldInputToOverlay(this.bar);
    this.#listen();
    this.#view.setBackgroundColor(getAppBackgroundColor());
    this.#view.setBorderRadius(FIND_BAR_CORNER_RADIUS);
    this.positionFindBar();
    this.raise();
    this.bar.loadURL(createFindBarUrl()).catch((error) => {
      // Closing the bar aborts its load.
      if (!this.#isOpen) return;
      logger.warn("Find bar did not load", error);
      this.close();
    });
    this.bar.focus();
  }

  /** Focuses the search field and selects its text. */
  focus(): void {
    // The contents need the keyboard before focus on a field inside them has any effect for the
    // user.
    this.bar.focus();
    this.#runInBar("zorbelFindBar.focus()");
  }

  /**
   * Adding a view that is already a child moves it to the top. The splash and then the overlay are
   * raised after it, so the bar never stays above them.
   */
  raise(): void {
    this.#host.contentView.addChildView(this.#view);
    raiseLaunchSplash();
    ensureOverlayOnTop();
  }

  /**
   * Puts the bar in the page's top right corner. For a page at x 0 that is 1000 wide, the bar is
   * 380 wide at x 608. At 200 it is 176 wide at x 12.
   */
  positionFindBar(): void {
    const entry = !this.target.isDestroyed() && findLiveEntryByContentsId(this.target.id);
    // Without a live view there is nothing to align to, and the bar keeps its last bounds.
    if (!entry) return;
    const page = getViewBounds(entry.view);
    const width = Math.min(FIND_BAR_WIDTH, Math.max(0, page.width - 2 * FIND_BAR_INSET));
    const x = page.x + page.width - width - FIND_BAR_INSET;
    this.#view.setBounds({ x, y: page.y + FIND_BAR_INSET, width, height: FIND_BAR_HEIGHT });
  }

  close(): void {
    if (!this.#isOpen) return;
    // Set before anything is torn down: closing the contents aborts a pending load and destroys
    // them, and both can lead back here.
    this.#isOpen = false;
    this.#detach();
    // A failure here must not keep the contents below from being closed.
    try {
      if (!this.#host.isDestroyed()) this.#host.contentView.removeChildView(this.#view);
    } catch (error) {
      logger.warn("Could not detach the find bar", error);
    }
    // Removing the view from the window does not destroy its contents.
    if (!this.bar.isDestroyed()) this.bar.close();
    if (this.target.isDestroyed()) return;
    // The current match stays selected in the page. Focus returns there only if its tab is still
    // the active one, so closing a bar in the background does not take the keyboard.
    this.target.stopFindInPage("keepSelection");
    if (isActiveWorkspaceTabContents(this.target)) requestPageFocus(this.target);
  }

  /**
   * The three undos are combined so that `close` lets go of the bar, the target and the window
   * together.
   */
  #listen(): void {
    const [bar, target, window] = [listenTo(this.bar), listenTo(this.target), listenTo(this.#host)];
    this.#detach = combineUndos(bar.stop, target.stop, window.stop);
    bar.on("focus", () => {
      this.#lastFocused = this.bar;
    });
    target.on("focus", () => {
      this.#lastFocused = this.target;
    });
    bar.on("console-message", ({ message }) => this.#receive(message));
    bar.on("render-process-gone", () => this.close());
    bar.once("destroyed", () => this.close());
    target.on("found-in-page", (_event, result) => this.#showResult(result));
    target.on("did-start-navigation", ({ isMainFrame, isSameDocument }) => {
      // A changed hash or a subframe's navigation leaves the searched document in place.
      if (isMainFrame && !isSameDocument) this.close();
    });
    target.once("destroyed", () => this.close());
    window.on("resize", () => this.positionFindBar());
  }

  /**
   * Lines without the prefix, broken JSON and unknown message types are dropped silently.
   */
  #receive(line: string): void {
    if (!line.startsWith(FIND_BAR_MESSAGE_PREFIX)) return;
    const { data: message } = messageSchema.safeParse(
      tryParseJson(line.slice(FIND_BAR_MESSAGE_PREFIX.length)),
    );
    if (!message) return;
    // The new text is stored before `#find` reads it. A text of 600 characters is searched by its
    // first 512.
    if (message.type === "query") this.#query = message.text.slice(0, MAX_QUERY_LENGTH);
    if (message.type === "close") this.close();
    else this.#find(message.type);
  }

  #find(kind: "query" | "next" | "previous"): void {
    if (this.target.isDestroyed()) return;
    // Electron's `findInPage` does not accept an empty text, so clearing the field ends the search
    // instead.
    if (this.#query === "") {
      this.target.stopFindInPage("clearSelection");
      this.#setStatus("");
      return;
    }
    // Despite its name, `findNext: true` starts a new search.
    this.target.findInPage(this.#query, { forward: kind !== "previous", findNext: kind === "query" });
  }

  #showResult({ activeMatchOrdinal: active, matches: total }: Result): void {
    // A result can arrive after the field was cleared.
    if (this.#query === "") return;
    this.#setStatus(total > 0 ? t("findInPage.result", { active, total }) : t("findInPage.noResults"));
  }

  #setStatus(text: string): void {
    // `JSON.stringify` yields a quoted literal, so quotes or line breaks in a translation cannot
    // break the script.
    this.#runInBar(`zorbelFindBar.setStatus(${JSON.stringify(text)})`);
  }

  #runInBar(script: string): void {
    if (this.bar.isDestroyed()) return;
    // A failed update is only logged, and the bar stays usable.
    this.bar
      .executeJavaScript(script, false)
      .catch((error) => logger.warn("Find bar did not accept an update", error));
  }
}
