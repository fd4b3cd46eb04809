/**
 * Supplies the heading, explanation and button label for an unexpected error that a reload can
 * clear.
 */
export const errorBoundary = {
  title: "Something went wrong",
  description: "Zorbel hit an unexpected error. Your workspaces are safe; reload Zorbel to continue.",
  reload: "Reload Zorbel",
} as const;
