export const pip = {
  windowTitle: "Call",
  toolbar: "Call window controls",
  drag: "Move window",
  minimize: "Minimize",
  layout: "Change layout",
  expand: "Return to Zorbel",
  resize: "Resize window",
  switchToVertical: "Switch to vertical layout",
  switchToHorizontal: "Switch to horizontal layout",
} as const;
