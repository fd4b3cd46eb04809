/**
 * Supplies the window title and control labels for picture in picture; the two `switchTo…` strings
 * name the layout that a click leads to, not the current one.
 */
export const pip = {
  windowTitle: "Zorbel picture in picture",
  toolbar: "Picture in picture controls",
  drag: "Drag picture in picture",
  minimize: "Minimize picture in picture",
  layout: "Switch picture in picture layout",
  expand: "Return to main window",
  resize: "Resize picture in picture",
  switchToVertical: "Switch to vertical picture in picture",
  switchToHorizontal: "Switch to horizontal picture in picture",
} as const;
