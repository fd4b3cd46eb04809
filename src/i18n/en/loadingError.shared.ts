/**
 * Words the stages of a workspace that fails to load or crashes, from automatic retry to giving
 * up, with separate texts for the two causes. The `<countdown>` tags in `reloadCountdown` are part
 * of the string: with 5 seconds it becomes "Reload (<countdown>5</countdown>)", so whatever
 * displays it has to handle the tags, and a translation must keep them around `{{seconds}}`.
 */
export const loadingError = {
  title: "We couldn’t load this workspace. Retrying automatically…",
  announcement: "Can’t reach the workspace",
  reload: "Reload",
  reloading: "Reloading…",
  retrying: "Retrying…",
  reloadCountdown: "Reload (<countdown>{{seconds}}</countdown>)",
  exhausted: "Still no luck after several attempts. Check your connection, then try again.",
  crashAnnouncement: "This workspace stopped working",
  crashTitle: "Its page crashed. Zorbel is reloading it automatically…",
  crashExhausted: "It keeps crashing. Reload to try again, or restart Zorbel if it continues.",
} as const;
