import type { BrowserWindow, WebContents } from "electron";
import { isTerminalActionActive } from "../lifecycle/terminalAction.ts";
import { createLogger } from "../logging/logger.shared.ts";
import {
  buildDisruptionPrompt,
  confirmDisruptionPrompt,
  type DocumentRisk,
  type MeetingDisruptionAction,
} from "./disruptionPrompts.ts";
import { getMeetingDisruptionRisk, isMeetingDisruptionRisk } from "./disruptionRisk.ts";
import { captureShownDocument, captureWorkspaceDocumentLifetime } from "./documentLifetimes.ts";
import { isWorkspaceReloadAllowed, noteAgreementToLeave } from "./pageConsent.ts";
import { getAllWebContents, isServerTabContents } from "./workspaceContents.ts";

const logger = createLogger("meeting-disruption-guard");

const MAX_DOCUMENT_CONSENT_ROUNDS = 3;

interface Disruption {
  /** The page that is torn down; without one, all of them are. */
  readonly contents?: WebContents;
  readonly parentWindow?: BrowserWindow;
  /** The page has said so already, and isn't asked again. */
  readonly hasUnsavedWork?: boolean;
}

const pendingConfirmations = new Map<string, Promise<boolean>>();

function isLiveDocument(contents: WebContents): boolean {
  return isServerTabContents(contents) && !contents.isCrashed() && contents.getURL() !== "";
}

function getTargets(contents: WebContents | undefined): WebContents[] {
  return (contents ? [contents] : getAllWebContents()).filter(isLiveDocument);
}

/**
 * Comes before whatever tears down what a workspace's page is doing. True means go ahead; it is given at once when
 * there is nobody to ask.
 */
export function confirmMeetingDisruption(
  action: MeetingDisruptionAction,
  disruption: Disruption = {},
): true | Promise<boolean> {
  const { contents } = disruption;
  if (getTargets(contents).length === 0 && !isMeetingDisruptionRisk(contents)) return true;
  const key = `${action}:${contents && !contents.isDestroyed() ? contents.id : "all"}`;
  const running = pendingConfirmations.get(key);
  // One answer lets one asker go ahead.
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
      // Asked again about a page that is gone, the person would be told what other pages have to lose.
      if (disruption.contents?.isDestroyed()) break;
    }
  } catch (error) {
    logger.warn("[meeting-guard] document confirmation failed", error);
  }
  return false;
}

/** An answer holds for the documents that were asked about: it is stale once they are others. */
async function askForDocumentConsent(
  action: MeetingDisruptionAction,
  { contents, parentWindow, hasUnsavedWork }: Disruption,
): Promise<"confirmed" | "declined" | "stale"> {
  const targets = getTargets(contents);
  const lifetimes = targets.map(captureWorkspaceDocumentLifetime);
  const ownsDocuments = () =>
    lifetimes.every((holds) => holds()) &&
    (contents !== undefined || getTargets(undefined).every((page) => targets.includes(page)));

  const answers = hasUnsavedWork ? [false] : await Promise.all(targets.map(isWorkspaceReloadAllowed));
  if (!ownsDocuments()) return "stale";
  const prompt = buildDisruptionPrompt(action, getMeetingDisruptionRisk(contents), toDocumentRisk(answers));
  if (!prompt) return "confirmed";
  if (!(await confirmDisruptionPrompt(prompt, parentWindow))) return "declined";
  return ownsDocuments() ? "confirmed" : "stale";
}

function toDocumentRisk(answers: readonly (boolean | null)[]): DocumentRisk | undefined {
  if (answers.includes(false)) return "unsavedWork";
  return answers.includes(null) ? "unverifiedWork" : undefined;
}

/**
 * For what is done to one page: the answer doesn't hold for another place that the page has gone to meanwhile.
 * After a yes, the page's before-unload handler has no more say.
 */
export function confirmWorkspaceDocumentDisruption(
  action: MeetingDisruptionAction,
  contents: WebContents,
  parentWindow?: BrowserWindow,
  { hasUnsavedWork }: Pick<Disruption, "hasUnsavedWork"> = {},
): true | Promise<boolean> {
  if (isTerminalActionActive() || contents.isDestroyed()) return Promise.resolve(false);
  if (contents.isCrashed()) return true;
  const isUnchanged = captureShownDocument(contents);
  const answer = confirmMeetingDisruption(action, { contents, parentWindow, hasUnsavedWork });
  if (answer === true) return true;
  return answer.then((isConfirmed) => {
    if (!isConfirmed || isTerminalActionActive()) return false;
    // A tab is closed wherever its page went, and without a word to the handler.
    if (action === "close-tab") return true;
    if (!isUnchanged()) return false;
    noteAgreementToLeave(contents);
    return true;
  });
}
