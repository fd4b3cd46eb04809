/**
 * Describes, as types only, what the pages exchange with the desktop application, and declares the
 * global through which they reach it. Most members ask for something and answer with a promise,
 * while those that begin with `on` take a callback for what happens on the desktop's side. Some
 * members work in pairs, where the first yields an id or nonce that the second needs.
 */
export interface ClipMeta {
  readonly mimeType: string;
  readonly durationMs: number;
  readonly source: string;
}

/**
 * Has the same description as the chunks that `appendClipSpoolChunk` takes, but the bytes come as
 * one array.
 */
interface RecoveredClip extends ClipMeta {
  readonly takeId: string;
  readonly bytes: Uint8Array<ArrayBuffer>;
}

/**
 * The optional fields depend on the status: the countdown sets `remainingSeconds`, recording and
 * pausing set `maxDurationMs`, and saving sets `uploadProgress`.
 */
export interface ClipRecordingState {
  readonly status: "countdown" | "recording" | "paused" | "saving";
  readonly elapsedMs: number;
  /** From 0 to 100. */
  readonly uploadProgress?: number;
  readonly remainingSeconds?: number;
  readonly maxDurationMs?: number;
  readonly cameraOnly?: boolean;
}

/** Fractions of a display's width and height. */
interface Position {
  readonly x: number;
  readonly y: number;
}

/** The part of the desktop application's bridge that these pages use. */
export interface DesktopApi {
  /** Features that this desktop supports beyond the members below. */
  readonly capabilities: readonly string[];
  readonly isHomeView: boolean;
  /**
   * Takes a count, or "•" for a badge without a number. Calling it with no argument asks for no
   * badge.
   */
  setBadge(badge?: number | "•"): void;
  setUserLoggedIn(isLoggedIn: boolean): void;
  setMeetingActive(isActive: boolean): void;
  setClipUnsavedState(isUnsaved: boolean): Promise<boolean>;
  setScreenCapturePurpose(purpose: "screen-share" | "clip"): Promise<boolean>;
  setClipRecordingState(state: ClipRecordingState | null): Promise<boolean>;
  onClipRecordingCommand(callback: (command: "pause" | "resume" | "stop") => void): () => void;
  onOpenClipRecorder(callback: () => void): () => void;
  appendClipSpoolChunk(takeId: string, index: number, bytes: Uint8Array, meta: ClipMeta): Promise<boolean>;
  /**
   * Returns nothing, so the caller cannot learn from it whether the copy is gone.
   */
  releaseClipSpool(takeId: string): void;
  takeRecoveredClip(): Promise<RecoveredClip | null>;
  readonly supportsClipCameraOverlay: boolean;
  setColorScheme(scheme: "light" | "dark"): void;
  writeTextToClipboard(text: string): Promise<boolean>;
  openUrlInNewTab(url: string): Promise<void>;
  isWorkspaceForeground(): Promise<boolean>;
  moveLiveSessionToTab(url: string): Promise<boolean>;
  setScreenCaptureSourceKind(kind: "screen" | "window", includesSystemAudio?: boolean): Promise<boolean>;
  consumeScreenCaptureFailureReason(): Promise<string | null>;
  consumeSystemAudioDeclined(): Promise<boolean>;
  readonly clipCameraOverlayIncludedInCapture: boolean;
  setClipCameraOverlay(
    overlay: { cameraLabel?: string; allowCapturedPreview?: boolean; position: Position } | null,
  ): Promise<boolean>;
  onClipCameraOverlayPosition(callback: (position: Position) => void): () => void;
  openCapturePermissionSettings(source: "microphone" | "camera" | "system"): Promise<boolean>;
  /**
   * Resolves to the intent id that `bindOutgoingCall` expects, or to null, after which there is
   * nothing to bind.
   */
  prepareOutgoingCall(kind: "voice" | "video"): Promise<string | null>;
  bindOutgoingCall(intentId: string, meetingHash: string): Promise<boolean>;
  /**
   * Null means that nobody is ringing any longer.
   */
  setIncomingCall(call: object | null): Promise<boolean>;
  /**
   * Called before the call's tab is opened. An invitation to a meeting may have no `callId`.
   */
  prepareIncomingCall(meetingHash: string, callId?: string): Promise<boolean>;
  onIncomingCallAction(callback: (action: "accept" | "decline", meetingHash: string) => void): () => void;
  setActiveCall(call: object | null): void;
  onCallCommand(callback: (command: "toggle-mic" | "toggle-camera" | "leave") => void): () => void;
  startTranscription(meeting: { meetingHash: string; title: string }): Promise<string>;
  stopTranscription(): Promise<boolean>;
  onTranscriptionState(callback: (state: { meetingHash: string | null } | null) => void): () => void;
  /**
   * Resolves to the nonce to hand to `completePopupRetirement`, or to false if there is none.
   */
  beginPopupRetirement(): Promise<string | false>;
  completePopupRetirement(nonce: string): Promise<boolean>;
  prepareIntegrationOAuth(): Promise<string | false>;
  getIntegrationOAuthLoopbackPort(): Promise<number | false>;
  startIntegrationOAuth(url: string): Promise<boolean>;
  cancelIntegrationOAuth(): Promise<boolean>;
  onIntegrationOAuthDeepLink(callback: (link: string, verifier?: string) => void): () => void;
  requestComputerControlAccess(): Promise<{ success: boolean; error?: string }>;
  /**
   * Failure is told by `error` in the result, so callers must look at it. The size is optional, as
   * not every command yields one.
   */
  requestComputerControl(command: object): Promise<{ error?: string; width?: number; height?: number }>;
  turnOffComputerControl(): Promise<{ success: boolean }>;
}

/**
 * The member is optional, so the compiler makes callers handle its absence, mostly with `?.`. The
 * pages then go on without the desktop's part.
 */
declare global {
  interface Window {
    /** Missing in a browser, in a popup and in an embedded frame. */
    readonly Zorbel?: DesktopApi;
  }
}
