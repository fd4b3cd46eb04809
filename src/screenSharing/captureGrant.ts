import type { WebContents, WebFrameMain } from "electron";
import type { Undo } from "../lang/undo.shared.ts";
import { captureWorkspaceDocumentLifetime } from "../workspaceContents/documentLifetimes.ts";
import type { ScreenCapturePurpose } from "./pill/capturePillState.shared.ts";

/** A captured screen or window. */
export interface GrantedSource {
  /** Null for a window, for the system's own picker, and for a screen whose display is unknown. */
  readonly displayId: number | null;
  readonly name: string | null;
  readonly isScreen: boolean;
}

/**
 * A hosted page's permission to capture. Lasts from the user's pick until the capture has ended or the page's
 * document is gone. While it lasts, the page may swap the source for another one that the user picks.
 */
export class CaptureGrant {
  readonly frame: WebFrameMain;
  readonly owner: WebContents;
  readonly origin: string;
  readonly startedAt = Date.now();
  purpose: ScreenCapturePurpose = "screen-share";
  #source: GrantedSource;
  #sourceCount = 1;
  /** The sources, first or later ones, for which the page has not yet reported success or failure. */
  #unsettledSourceGrants = 1;
  /** The last source that the page has reported to capture, until that capture ends. */
  #liveGrantSource: GrantedSource | undefined;
  /** The source that the page was sharing when the user began a clip. */
  #sharedBesideClip: GrantedSource | undefined;
  readonly #hasSameDocument: () => boolean;
  readonly #releases: Undo[] = [];

  constructor(frame: WebFrameMain, owner: WebContents, source: GrantedSource) {
    this.frame = frame;
    this.owner = owner;
    this.origin = frame.origin;
    this.#source = source;
    this.#hasSameDocument = captureWorkspaceDocumentLifetime(owner);
  }

  get isAlive(): boolean {
    return this.#hasSameDocument() && !this.frame.isDestroyed();
  }

  get source(): GrantedSource {
    return this.#source;
  }

  /** Changes with each source, so that an action offered for one cannot act on another. */
  get sourceCount(): number {
    return this.#sourceCount;
  }

  /** True once the page has reported that it captures the current source. */
  get isGrantConfirmed(): boolean {
    return this.#liveGrantSource === this.#source;
  }

  replaceSource(source: GrantedSource): void {
    if (this.purpose === "screen-share") this.#sharedBesideClip = this.#liveGrantSource;
    this.#source = source;
    this.#sourceCount += 1;
    this.#unsettledSourceGrants += 1;
    this.purpose = "screen-share";
  }

  confirmSource(): void {
    this.#unsettledSourceGrants = Math.max(0, this.#unsettledSourceGrants - 1);
    this.#liveGrantSource = this.#source;
  }

  /**
   * Handles a source whose capture could not start. Returns "kept" if the page still captures the source
   * before it, which is then the current one again.
   */
  failSource(): "ignored" | "kept" | "over" {
    if (this.#unsettledSourceGrants === 0) return "ignored";
    this.#unsettledSourceGrants -= 1;
    if (this.#unsettledSourceGrants > 0) return "ignored";
    if (!this.#liveGrantSource) return "over";
    this.#source = this.#liveGrantSource;
    return "kept";
  }

  /** Call when a clip is over. Returns false unless the page was sharing when the clip began, and may still be. */
  returnToShare(): boolean {
    const source = this.#sharedBesideClip;
    if (this.purpose !== "clip" || !source) return false;
    this.#source = source;
    this.#liveGrantSource = source;
    this.#sourceCount += 1;
    this.purpose = "screen-share";
    return true;
  }

  /** Handles the end of all captures. Returns false if the current source may still be about to start. */
  endTracks(isStopPending: boolean): boolean {
    if (this.isGrantConfirmed || isStopPending) return true;
    this.#liveGrantSource = undefined;
    return false;
  }

  /** Adds something to undo when the grant ends. */
  whenOver(release: Undo): void {
    this.#releases.push(release);
  }

  /** Called by `CaptureSession` only. */
  release(): void {
    for (const release of this.#releases.splice(0)) release();
  }
}
