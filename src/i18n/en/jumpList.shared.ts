/**
 * Supplies the label for opening a workspace by name; the name appears exactly as typed, so "a &
 * b" gives "Open a & b".
 */
export const jumpList = {
  openWorkspace: "Open {{name}}",
} as const;
