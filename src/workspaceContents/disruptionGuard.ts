import type { BrowserWindow, WebContents } from "electron";
import { haveSameItems } from "../lang/records.shared.ts";
import { isTerminalActionActive } from "../lifecycle/terminalAction.ts";
import { createLogger } from "../logging/logger.shared.ts";
import {
  buildDisruptionPrompt,
  confirmDisruptionPrompt,
  type DocumentRisk,
  type MeetingDisruptionAction,
} from "./disruptionPrompts.ts";
import { getMeetingDisruptionRisk, isDownloadRunning, isMeetingDisruptionRisk } from "./disruptionRisk.ts";
import { captureShownDocument, captureWorkspaceDocumentLifetime } from "./documentLifetimes.ts";
import { isWorkspaceReloadAllowed, noteAgreementToLeave } from "./pageConsent.ts";
import { hasCommittedDocument } from "./pageState.ts";
import { getAllWebContents, isServerTabContents } from "./workspaceContents.ts";

const logger = createLogger("meeting-disruption-guard");

const MAX_DOCUMENT_CONSENT_ROUNDS = 3;
/** How long pages are queried again because some of them have changed meanwhile, as pages that are starting do. */
const SETTLING_MS = 5000;

interface Disruption {
  /** The page being torn down. If omitted, all pages are. */
  readonly contents?: WebContents;
  readonly parentWindow?: BrowserWindow;
  /** Set if the page has already reported unsaved work, so that it isn't queried again. */
  readonly hasUnsavedWork?: boolean;
  /** Called just before each prompt. Not called if there is nothing to ask the user. */
  readonly onPrompt?: () => void;
}

const pendingConfirmations = new Map<string, Promise<boolean>>();

function isLiveDocument(contents: WebContents): boolean {
  return isServerTabContents(contents) && !contents.isCrashed() && hasCommittedDocument(contents);
}

function getTargets(contents: WebContents | undefined): WebContents[] {
  return (contents ? [contents] : getAllWebContents()).filter(isLiveDocument);
}

/**
 * Electron cancels running downloads when the process ends, without asking. They belong to the session, so
 * closing or reloading a page does not interrupt them.
 */
function cancelsDownloads(action: MeetingDisruptionAction): boolean {
  return (action === "quit" || action === "restart") && isDownloadRunning();
}

/**
 * Call before any action that would interrupt a hosted page or a download. Resolves to true if the action may
 * proceed. Returns true synchronously if there is no page to query and nothing at risk.
 */
export function confirmMeetingDisruption(
  action: MeetingDisruptionAction,
  disruption: Disruption = {},
): true | Promise<boolean> {
  const { contents } = disruption;
  const isRisky = isMeetingDisruptionRisk(contents) || cancelsDownloads(action);
  if (getTargets(contents).length === 0 && !isRisky) return true;
  const key = `${action}:${contents && !contents.isDestroyed() ? contents.id : "all"}`;
  const running = pendingConfirmations.get(key);
  // Only the first of several concurrent callers may proceed.
  if (running) return running.then(() => false);
  const confirmation = askUntilSettled(action, disruption).finally(() => pendingConfirmations.delete(key));
  pendingConfirmations.set(key, confirmation);
  return confirmation;
}

async function askUntilSettled(action: MeetingDisruptionAction, disruption: Disruption): Promise<boolean> {
  try {
    for (let round = 0; round < MAX_DOCUMENT_CONSENT_ROUNDS; round += 1) {
      const outcome = await askForDocumentConsent(action, disruption);
      if (outcome !== "stale") return outcome === "confirmed";
      // Don't ask again about a destroyed page: the prompt would describe the risks of other pages.
      if (disruption.contents?.isDestroyed()) break;
    }
    // The user has confirmed each time, and a page that reloads itself must not keep the application running.
    return action === "quit";
  } catch (error) {
    logger.warn("[meeting-guard] document confirmation failed", error);
  }
  return false;
}

/** Returns "stale" if the documents changed while the dialog was open. */
async function askForDocumentConsent(
  action: MeetingDisruptionAction,
  disruption: Disruption,
): Promise<"confirmed" | "declined" | "stale"> {
  const { contents, parentWindow, onPrompt } = disruption;
  const deadline = performance.now() + SETTLING_MS;
  let documents = await queryDocuments(disruption);
  while (!documents.areUnchanged() && performance.now() < deadline) {
    documents = await queryDocuments(disruption);
  }
  if (contents?.isDestroyed()) return "stale";
  // The user decides about pages that never stop changing, or such a page could prevent every quit.
  const areSettled = documents.areUnchanged();
  const documentRisk = documents.risk ?? (areSettled ? undefined : "unverifiedWork");
  const risk = getMeetingDisruptionRisk(contents);
  const prompt = buildDisruptionPrompt(action, risk, documentRisk, cancelsDownloads(action));
  if (!prompt) return "confirmed";
  onPrompt?.();
  if (!(await confirmDisruptionPrompt(prompt, parentWindow))) return "declined";
  if (contents?.isDestroyed() || (areSettled && !documents.areUnchanged())) return "stale";
  // The user has answered, so `beforeunload` must not ask again. Closing a tab does not run that handler.
  if (contents && action !== "close-tab") noteAgreementToLeave(contents);
  return "confirmed";
}

async function queryDocuments({ contents, hasUnsavedWork }: Disruption) {
  const targets = getTargets(contents);
  const lifetimes = targets.map(captureWorkspaceDocumentLifetime);
  const answers = hasUnsavedWork
    ? [false]
    : await Promise.all(targets.map((page) => isWorkspaceReloadAllowed(page)));
  return {
    risk: toDocumentRisk(answers),
    areUnchanged: () =>
      lifetimes.every((holds) => holds()) &&
      (contents !== undefined || getTargets(undefined).every((page) => targets.includes(page))),
  };
}

function toDocumentRisk(answers: readonly (boolean | null)[]): DocumentRisk | undefined {
  if (answers.includes(false)) return "unsavedWork";
  return answers.includes(null) ? "unverifiedWork" : undefined;
}

/**
 * Confirms an action on one page. The user's answer is void if the page navigates while the prompt is open. Earlier
 * changes don't count, because a page that is starting often changes its URL.
 */
export function confirmWorkspaceDocumentDisruption(
  action: MeetingDisruptionAction,
  contents: WebContents,
  parentWindow?: BrowserWindow,
  options: Pick<Disruption, "hasUnsavedWork" | "onPrompt"> = {},
): true | Promise<boolean> {
  if (isTerminalActionActive() || contents.isDestroyed()) return Promise.resolve(false);
  if (contents.isCrashed()) return true;
  let isUnchanged: (() => boolean) | undefined;
  const onPrompt = () => {
    isUnchanged ??= captureShownDocument(contents);
    options.onPrompt?.();
  };
  const answer = confirmMeetingDisruption(action, { ...options, contents, parentWindow, onPrompt });
  if (answer === true) return true;
  return answer.then((isConfirmed) => {
    if (!isConfirmed || isTerminalActionActive()) return false;
    // Closing applies even if the page has navigated.
    return action === "close-tab" || !isUnchanged || isUnchanged();
  });
}

/**
 * Confirms an action on all pages that `listPages` returns, one by one. Resolves to undefined if the user declines or a
 * confirmed page changes during a later prompt, and otherwise to a check that the same documents are still open.
 */
export async function confirmDisruptionOfPages(
  action: MeetingDisruptionAction,
  listPages: () => readonly WebContents[],
  parentWindow?: BrowserWindow,
): Promise<(() => boolean) | undefined> {
  const pages = listPages();
  const confirmed: WebContents[] = [];
  const checks: (() => boolean)[] = [];
  // Not before a prompt, because pages that are starting often change their URL while they or others are queried.
  const onPrompt = () => checks.push(...confirmed.splice(0).map(captureShownDocument));
  for (const page of pages) {
    const isConfirmed = await confirmWorkspaceDocumentDisruption(action, page, parentWindow, { onPrompt });
    if (!isConfirmed) return undefined;
    confirmed.push(page);
  }
  if (!checks.every((isUnchanged) => isUnchanged())) return undefined;
  const lifetimes = pages.map(captureWorkspaceDocumentLifetime);
  return () =>
    !isTerminalActionActive() && haveSameItems(listPages(), pages) && lifetimes.every((holds) => holds());
}
