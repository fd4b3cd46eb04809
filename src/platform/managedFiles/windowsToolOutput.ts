import { type AccessEntry, parseSddl } from "./securityDescriptors.ts";

/* Parses the output of icacls and dir. Account names are localised, so none can be hard-coded. */

const splitLines = (text: string) => text.split(/\r?\n/);

/** Parses the file written by `icacls /save`. */
export function parseIcaclsSaveFile(bytes: Buffer): readonly AccessEntry[] {
  const isUtf16 = (bytes[0] === 0xff && bytes[1] === 0xfe) || bytes[1] === 0;
  const text = bytes.toString(isUtf16 ? "utf16le" : "utf8").replace(/^\uFEFF/, "");
  const { entries } = parseSddl(splitLines(text).findLast((line) => line.startsWith("D:")) ?? "");
  if (!entries) throw new Error("Unreadable icacls DACL");
  return entries;
}

/** Returns the account name of each access entry in order, or [] if the format is unexpected. */
export function parseIcaclsAccountNames(target: string, listing: string): string[] {
  const [first = "", ...others] = splitLines(listing);
  if (!first.startsWith(`${target} `)) return [];
  const lines = [first.slice(target.length), ...others, ""].map((line) => line.trim());
  const entries = lines.slice(0, lines.indexOf(""));
  if (entries.some((entry) => entry.indexOf(":") < 1)) return [];
  return entries.map((entry) => entry.slice(0, entry.indexOf(":")));
}

/** Whether `dir /q` lists the entry of this name with one of these owners. */
export function isListedWithOwner(listing: string, name: string, owners: readonly string[]): boolean {
  const ending = ` ${name}`.toLowerCase();
  return splitLines(listing).some(
    (line) =>
      line.toLowerCase().endsWith(ending) &&
      owners.some((owner) => isTrustedOwnerColumn(line.slice(0, -ending.length).trimEnd(), owner)),
  );
}

/** `dir /q` truncates long owner names, so a prefix also matches. */
function isTrustedOwnerColumn(text: string, owner: string): boolean {
  if (text.endsWith(` ${owner}`)) return true;
  const domain = owner.slice(0, owner.indexOf("\\") + 1);
  const start = text.lastIndexOf(` ${domain}`);
  if (domain.length < 2 || start === -1) return false;
  const column = text.slice(start + 1);
  return column.length > domain.length && owner.startsWith(column);
}
