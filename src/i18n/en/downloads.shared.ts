/**
 * Supplies the English text for downloads, where `cancelItem` and `showInFolder` take the file's
 * name through a `name` value and the other strings are fixed.
 */
export const downloads = {
  cancelItem: "Cancel “{{- name}}”",
  showInFolder: "Show “{{- name}}” in Folder",
  defaultName: "Download",
  saveDialogTitle: "Save File",
  completed: "Download complete",
  cancelled: "Download cancelled",
  interrupted: "Download failed",
} as const;
