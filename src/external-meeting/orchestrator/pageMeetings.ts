/*
 * Establishes which workspace a page may transcribe for, and remembers the meeting that a page
 * says it shows. resolvePageWorkspace goes from the page to its workspace's identity and gives up
 * at the first step that yields nothing. PageMeetings keeps the declarations by page and does not
 * call that check, so a declared meeting alone does not mean that its page may transcribe.
 */
import type { WebContents } from "electron";
import type { DesktopIpcArgs } from "../../ipc/contracts.shared.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { getExternalMeetingCanonicalWorkspaceOrigin } from "../../palvix/api/workspaceApiOrigin.shared.ts";
import { getState } from "../../store/store.shared.ts";
import { onMainFrameDocumentCommitted } from "../../workspaceContents/pageState.ts";
import { getServerReferenceByWebContentsId } from "../../workspaceContents/workspaceContents.ts";
import { getWorkspaceIdentity, type WorkspaceIdentity } from "../api/workspaceIdentity.ts";
import { isExactWorkspaceContents } from "../api/workspacePage.ts";
import { resolveExternalMeetingWorkspaceTarget } from "../api/workspaceTarget.ts";

const logger = createLogger("external-meeting");

/** A meeting that a workspace's page shows. */
export type MeetingTranscriptionTarget = DesktopIpcArgs<"external-meeting/start">[0];

/** Returns the workspace that the page belongs to, or undefined if the page may not transcribe. */
export function resolvePageWorkspace(page: WebContents): WorkspaceIdentity | undefined {
  // Logs the reason and returns undefined, so that each check below can leave the function in one
  // statement.
  const refuse = (reason: string) => {
    logger.warn("Refusing to transcribe the page meeting", { reason });
    return undefined;
  };
  // This has to come first, because Electron's page objects are not usable once destroyed.
  if (page.isDestroyed()) return refuse("sender-destroyed");
  const serverId = getServerReferenceByWebContentsId(page.id);
  if (!serverId) return refuse("page-has-no-workspace-reference");
  const target = resolveExternalMeetingWorkspaceTarget(getState(), serverId);
  if (!target) return refuse("workspace-target-unresolved");
  const identity = getWorkspaceIdentity(target);
  if (!identity) return refuse("workspace-identity-incomplete");
  const origin = getExternalMeetingCanonicalWorkspaceOrigin(target.workspace);
  if (!origin) return refuse("workspace-origin-unresolved");
  // The steps above rely on the page's id and the stored state. This one compares the page itself
  // with the workspace's partition and origin.
  if (!isExactWorkspaceContents(page, identity.partition, origin)) return refuse("sender-origin-mismatch");
  return identity;
}

/** The meetings that workspaces' pages show, so that the toolbar's button can transcribe them. */
export class PageMeetings {
  /**
   * The weak keys let an entry go together with its page, so closing a page needs no cleanup here.
   */
  readonly #declared = new WeakMap<WebContents, MeetingTranscriptionTarget>();
  /**
   * A page stays in this set after its declaration is gone, because its listener stays as well.
   */
  readonly #watchedPageMeetingContents = new WeakSet<WebContents>();

  /** Lasts until the page navigates to another document. Null takes it back. */
  declarePageMeeting(page: WebContents, meeting: MeetingTranscriptionTarget | null): void {
    if (!meeting) {
      this.#declared.delete(page);
      return;
    }
    this.#declared.set(page, meeting);
    // A page that declares three meetings in turn still gets one listener, which deletes whatever
    // is declared when the next document arrives.
    if (this.#watchedPageMeetingContents.has(page)) return;
    this.#watchedPageMeetingContents.add(page);
    onMainFrameDocumentCommitted(page, () => this.#declared.delete(page));
  }

  getDeclaredMeeting(page: WebContents): MeetingTranscriptionTarget | undefined {
    return page.isDestroyed() ? undefined : this.#declared.get(page);
  }
}
