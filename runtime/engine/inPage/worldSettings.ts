/** What the worlds of a page are told. The names are fresh for each page, so that no page can guess them. */
export interface WorldSettings {
  /** The event by which the two worlds find each other. */
  readonly greeting: string;
  /** By this the page's policy knows the stand-in's own scripts. */
  readonly nonce: string;
  /** The event by which both learn that the page was hidden or shown. */
  readonly visibility: string;
  /** Stands in front of a question that the page's own world asks the main process by `prompt`. */
  readonly ask: string;
  /** Both worlds tell the main process of what happens in them by this function. */
  readonly report: string;
  /** The event by which a request for a permission is answered. */
  readonly answer: string;
  /** The bridge world speaks to the main process by this function, ... */
  readonly send: string;
  /** ... and the main process to it by this one. */
  readonly receive: string;
}

/** The same for every page. */
export interface SchemeSettings {
  /** What stands behind a host in the alias of a scheme from which pages may fetch. */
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
  | { type: "close" }
  | { type: "fullScreen"; entered: boolean }
  | { type: "playing"; playing: boolean; audible: boolean }
  | { type: "permission"; id: string; permission: PermissionName; details: PermissionDetails };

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
  readonly mediaTypes?: ("audio" | "video")[];
  readonly externalURL?: string;
}

export type Disposition = "default" | "foreground-tab" | "background-tab" | "new-window" | "other";

export interface NewWindow {
  readonly url: string;
  readonly frameName: string;
  readonly features: string;
  readonly disposition: Disposition;
  readonly referrer: string;
}

/** Answered within the page's call. */
export type Question =
  | ({ readonly type: "open" } & NewWindow)
  | { readonly type: "zoom" }
  | { readonly type: "socket"; readonly url: string }
  | { readonly type: "check"; readonly permission: PermissionName; readonly details: PermissionDetails };

/** Written in front of the script when it is installed. */
declare const STAND_IN: WorldSettings & SchemeSettings & { readonly bridge?: BridgeSettings };

export const settings = STAND_IN;
