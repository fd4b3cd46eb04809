import { type Question, settings } from "./worldSettings.ts";

const ownPrompt = window.prompt.bind(window);

/** Stops the page until the main process has answered. */
export function ask<Answer>(question: Question): Answer {
  return JSON.parse(ownPrompt(settings.ask + JSON.stringify(question)) ?? "null");
}
