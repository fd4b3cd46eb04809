import { type SyncRequest, settings } from "./worldSettings.ts";

const ownPrompt = window.prompt.bind(window);

/** Sends a synchronous request to the main process. `prompt()` blocks the page until the response. */
export function ask<Answer>(request: SyncRequest): Answer {
  return JSON.parse(ownPrompt(settings.ask + JSON.stringify(request)) ?? "null");
}
