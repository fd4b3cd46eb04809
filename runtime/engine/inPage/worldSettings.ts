/** Names shared by the main process and both worlds. Random per page, so that a page cannot guess them. */
export interface WorldSettings {
  /** The event for the handshake between the two worlds. */
  readonly greeting: string;
  /** The CSP nonce of the stand-in's script elements. */
  readonly nonce: string;
  /** The event that notifies both worlds that the page was hidden or shown. */
  readonly visibility: string;
  /** The global function that returns true if the page has consumed the last key or wheel event. */
  readonly consumed: string;
  /** The prefix that marks a `prompt()` message as a `SyncRequest`. */
  readonly ask: string;
  /** The URL that replaces a refused navigation. The main process aborts its request. */
  readonly refused: string;
  /** The binding through which either world sends a `Report` to the main process. */
  readonly report: string;
  /** The event that carries the answer to a report that has an id. */
  readonly answer: string;
  /** The event that ends the "audio" or "video" of the page's screen captures, or turns it to "silence". */
  readonly changeCapture: string;
  /** The binding through which the bridge world sends IPC messages to the main process. */
  readonly send: string;
  /** The global function through which the main process sends IPC messages to the bridge world. */
  readonly receive: string;
}

/** Settings that are the same for every page. */
interface SchemeSettings {
  /** Maps each scheme that pages may fetch from to the host suffix of its https alias. */
  readonly aliases: Readonly<Record<string, string>>;
}

export interface BridgeSettings {
  readonly path: string;
  readonly systemVersion: string;
  /** Members of the bridge script's `process`. */
  readonly process: Readonly<Record<string, unknown>>;
}

export type Report =
  | { type: "title"; title: string }
  | { type: "bounds"; bounds: Partial<Record<"x" | "y" | "width" | "height", number>> }
  | { type: "close" }
  | { type: "contextMenu"; x: number; y: number; source: "keyboard" | "mouse" }
  | { type: "externalNavigation"; url: string }
  | { type: "fullScreen"; entered: boolean }
  | { type: "playing"; players: number; audible: boolean }
  | { type: "beforeUnloadHandler" }
  /** Once it arrives, so have all events of the page that preceded it. */
  | { type: "marker"; marker: string }
  | { type: "permission"; id: string; permission: PermissionName; details: PermissionDetails }
  | ({ type: "displayMedia"; id: string } & DisplayMediaRequest)
  | { type: "sourcePicture"; id: string; source: string };

export type PermissionName =
  | "clipboard-read"
  | "clipboard-sanitized-write"
  | "display-capture"
  | "fullscreen"
  | "geolocation"
  | "media"
  | "notifications"
  | "openExternal"
  | "speaker-selection";

export interface PermissionDetails {
  readonly mediaTypes?: readonly ("audio" | "video")[];
  readonly externalURL?: string;
}

export interface DisplayMediaRequest {
  readonly audio: boolean;
  readonly userGesture: boolean;
}

/** A capture source's current look: plain rectangles and pictures of pages, bottom first. */
export interface SourcePicture {
  readonly width: number;
  readonly height: number;
  readonly layers: readonly SourceLayer[];
}

export interface SourceLayer extends Rectangle {
  readonly color?: string;
  /** A PNG, in base64. */
  readonly picture?: string;
  /** The only parts of the source that the layer covers. Empty means all of its rectangle. */
  readonly clip?: readonly Rectangle[];
}

interface Rectangle {
  readonly x: number;
  readonly y: number;
  readonly width: number;
  readonly height: number;
}

/** Either the granted source's id, or the `DOMException` that `getDisplayMedia` rejects with. */
export type CaptureAnswer =
  | { readonly source: string; readonly hasAudio: boolean; readonly isSilent: boolean }
  | { readonly error: string; readonly message: string };

export interface SoundDevices {
  /** The labels of the microphones that pages must not find. */
  readonly unplugged: readonly string[];
  /** The label of the microphone that Windows uses for calls, and lists a second time as "communications". */
  readonly communications: string | undefined;
  /** How often the machine has begun to play its sound on another device. */
  readonly outputChanges: number;
}

type Disposition = "default" | "foreground-tab" | "background-tab" | "new-window" | "other";

export interface NewWindow {
  readonly url: string;
  readonly frameName: string;
  readonly features: string;
  readonly disposition: Disposition;
  readonly referrer: string;
  /** The URL-encoded body of a form that is posted to the new window. */
  readonly postedFields?: string;
}

/** A request that blocks the page until the main process responds. */
export type SyncRequest =
  | ({ readonly type: "open" } & NewWindow)
  | { readonly type: "blobNavigation"; readonly url: string }
  /** Asks for a decision about a navigation that this task has started. Follows a "marker" report. */
  | { readonly type: "frameNavigation"; readonly marker: string }
  | { readonly type: "zoom" }
  /** From `ipcRenderer.sendSync`. `parameters` and the answer are packed for structured clone. */
  | { readonly type: "message"; readonly channel: string; readonly parameters: string }
  | { readonly type: "soundDevices" }
  | { readonly type: "microphoneOpened"; readonly deviceId: string }
  | { readonly type: "socket"; readonly url: string }
  | { readonly type: "check"; readonly permission: PermissionName; readonly details: PermissionDetails };

/** Prepended to the bundle by `composePageWorld` and `composeBridgeWorld`. */
declare const STAND_IN: WorldSettings & SchemeSettings & { readonly bridge?: BridgeSettings };

export const settings = STAND_IN;
