/** What both worlds of a page are told. The names are fresh for each page, so that no page can guess them. */
export interface WorldSettings {
  readonly greeting: string;
  /** The function by which the bridge world speaks to the main process. */
  readonly binding: string;
  /** The function of the bridge world by which the main process speaks to it. */
  readonly receiver: string;
}

export interface BridgeSettings {
  readonly path: string;
  readonly systemVersion: string;
  /** Members of the bridge script's `process`. */
  readonly process: Readonly<Record<string, unknown>>;
}

/** Written in front of the script when it is installed. */
declare const STAND_IN: WorldSettings & { readonly bridge?: BridgeSettings };

export const settings = STAND_IN;
