/*
 * Replays sequences of Electron page events on a bare event emitter and checks what the page state
 * module concludes from them. Small step functions are combined into loads, failures and crashes,
 * and each case lists the steps to run. `describe` then turns the answers of the exported getters
 * into one short string, so that a case can compare all of them at once. Tracking has to start
 * before the first step, because the state is built from events alone.
 */
import assert from "node:assert/strict";
import { EventEmitter } from "node:events";
import { test } from "node:test";
import type { WebContents } from "electron";
import {
  getPageFailure,
  getTargetUrl,
  hasCommittedDocument,
  isBlank,
  isFormAnswer,
  noteLoadGivenUp,
  notePageLeaving,
  showsWebApp,
  trackPageState,
} from "./pageState.ts";

type Step = (page: TestPage) => void;

class TestPage extends EventEmitter {
  /**
   * The cast is enough because the tests need only event listeners and `getURL` from the page.
   */
  readonly contents = this as unknown as WebContents;
  #url = "";
  getURL = () => this.#url;

  /**
   * Emits nothing by itself. The steps that use it send the matching event afterwards, as the URL
   * has already changed when a commit is announced.
   */
  commit(url: string): void {
    this.#url = url;
  }
}

const HOME = "https://here.example/";
const CHAT = "https://here.example/chats";

const emits =
  (event: string, ...details: unknown[]): Step =>
  (page) =>
    page.emit(event, ...details);
/**
 * Returns a step itself, so sequences can be nested, as `loads` does with `commits` and
 * `finishes`.
 */
const inOrder =
  (...steps: Step[]): Step =>
  (page) => {
    for (const step of steps) step(page);
  };

/**
 * Describes a main-frame load of a new document unless `details` overrides that. The tracker
 * ignores subframes and same-document navigations.
 */
const starts = (url: string, details = {}) =>
  emits("did-start-navigation", { url, isMainFrame: true, isSameDocument: false, ...details });
/**
 * A status of 500 or more makes the document a "server error", so 502 does and the default 200
 * doesn't.
 */
const commits = (url: string, status = 200) =>
  inOrder((page) => page.commit(url), emits("did-navigate", {}, url, status));
const stops = emits("did-stop-loading");
const finishes = inOrder(emits("dom-ready"), emits("did-finish-load"), stops);
const loads = (url: string, status?: number) => inOrder(starts(url), commits(url, status), finishes);
/**
 * The code -3 stands for an aborted load and is not recorded as a failure, unlike -355 or -105 in
 * the main frame.
 */
const breaksOff = (errno: number, isMainFrame = true) =>
  emits("did-fail-load", {}, errno, "ERR", HOME, isMainFrame);
/** The error page commits and finishes like any document, but without 'did-navigate'. */
const fails = inOrder(
  (page) => page.commit(HOME),
  emits("did-fail-provisional-load", {}, -105, "ERR", HOME, true),
  breaksOff(-105),
  finishes,
);
const crashes = emits("render-process-gone", {}, { reason: "oom", exitCode: 5 });
const sendsForm: Step = ({ contents }) => notePageLeaving(contents, true);
/**
 * Fills in a failure only where none is recorded. After `fails` the earlier "ERR" therefore stays,
 * while a load without any answer shows "ERR_TIMED_OUT".
 */
const isGivenUp: Step = ({ contents }) => noteLoadGivenUp(contents, { code: "ERR_TIMED_OUT", errno: -7 });

function describe({ contents }: TestPage): string {
  // The order matters: whatever is neither the web app nor blank must be a server error. A page
  // without a document is blank too, but is described as "nothing" below.
  const shown = showsWebApp(contents) ? "page" : isBlank(contents) ? "blank" : "server error";
  const failure = getPageFailure(contents);
  // The first value in the failure's data is the error code for a load and the reason for a crash,
  // so this relies on the order of its keys. A target is named only if it differs from the URL
  // shown, which is why reloading HOME after a crash reads as just "page".
  return [
    hasCommittedDocument(contents) ? shown : "nothing",
    ...(failure ? [Object.values(failure.data)[0]] : []),
    ...(isFormAnswer(contents) ? ["form"] : []),
    ...(getTargetUrl(contents) === contents.getURL() ? [] : [`loading ${getTargetUrl(contents)}`]),
  ].join(", ");
}

test("knows what a page shows after each sequence of its events", () => {
  // Several cases depend on the order of events. A failure of -105 that arrives before HOME
  // commits belongs to the load that was replaced, and the commit clears it. A failure of -355
  // after the commit stays, giving "page, ERR".
  const cases: [name: string, steps: Step[], shown: string][] = [
    ["a first load", [starts(HOME)], `nothing, loading ${HOME}`],
    ["a first load that is cancelled", [starts(HOME), stops], "nothing"],
    ["a first load without an answer", [starts(HOME), isGivenUp], `nothing, ERR_TIMED_OUT, loading ${HOME}`],
    ["a late answer", [starts(HOME), isGivenUp, commits(HOME)], "page"],
    ["a load", [loads(HOME)], "page"],
    ["a load that the service answers with an error", [loads(HOME, 502)], "server error"],
    ["no such host", [starts(HOME), fails], "blank, ERR"],
    ["a failed load that is given up", [starts(HOME), fails, isGivenUp], "blank, ERR"],
    ["a retry", [starts(HOME), fails, starts(CHAT)], `blank, loading ${CHAT}`],
    ["a retry that succeeds", [starts(HOME), fails, loads(HOME)], "page"],
    ["a document that breaks off", [starts(HOME), commits(HOME), breaksOff(-355), stops], "page, ERR"],
    ["a document that is stopped", [starts(HOME), commits(HOME), breaksOff(-3), stops], "page"],
    [
      "a frame that fails",
      [loads(HOME), starts(CHAT, { isMainFrame: false }), breaksOff(-105, false)],
      "page",
    ],
    ["a new route in the page", [loads(HOME), starts(CHAT, { isSameDocument: true })], "page"],
    ["a click on a download", [loads(HOME), starts(CHAT), stops], "page"],
    [
      "a load that replaces a failing one",
      [starts(CHAT), starts(HOME), breaksOff(-105), commits(HOME)],
      "page",
    ],
    ["a crash", [loads(HOME), crashes, stops], "page, oom"],
    ["a reload after a crash", [loads(HOME), crashes, starts(HOME)], "page"],
    ["a form", [loads(HOME), sendsForm, loads(HOME)], "page, form"],
    [
      "a form that redirects",
      [sendsForm, starts(CHAT), emits("did-redirect-navigation", { isMainFrame: true }), loads(HOME)],
      "page",
    ],
    ["a link after a form", [sendsForm, loads(HOME), loads(CHAT)], "page"],
    [
      "a form that the page holds back",
      [loads(HOME), sendsForm, emits("will-prevent-unload"), loads(HOME)],
      "page",
    ],
  ];
  for (const [name, steps, shown] of cases) {
    const page = new TestPage();
    // A new page per case keeps a failure or a sent form from leaking into the next one.
    trackPageState(page.contents);
    inOrder(...steps)(page);
    assert.equal(describe(page), shown, name);
  }
});
