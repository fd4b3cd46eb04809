/*
 * Serves short fixed articles by their path, as plain pages made from a title and a text.
 */
import { createPlainPage } from "./plainPage.ts";

const ARTICLES: Partial<Record<string, readonly [title: string, text: string]>> = {
  "/uncoated-paper": [
    "Ink on uncoated paper",
    "Uncoated paper drinks the ink. Colours dry darker and softer, so print them a little lighter.",
  ],
  "/harbour-signs": [
    "Signs near the water",
    "A sign must stand two metres from the quay, and no light on it may be red or green.",
  ],
};

/** Serves the pages that the sample messages and documents link to. */
export function serveArticle({ pathname }: URL): Response {
  // The lookup needs the exact path with its leading slash. A path without an entry gives a page
  // with status 404.
  const article = ARTICLES[pathname];
  return article
    ? createPlainPage(...article)
    : createPlainPage("Not found", "There is no such article.", 404);
}
