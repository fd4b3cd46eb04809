/**
 * Supplies the short labels under the catalogue's `common` key, e.g. "common.ok".
 */
export const common = {
  cancel: "Cancel",
  close: "Close",
  ok: "OK",
} as const;
