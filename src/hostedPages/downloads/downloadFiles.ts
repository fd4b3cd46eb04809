/*
 * Decides under which name and path a download is stored, and whether its extension marks it as
 * executable.
 */
import { existsSync, mkdirSync } from "node:fs";
import { basename, extname, join, parse } from "node:path";
import { app } from "electron";
import { t } from "../../i18n/translate.shared.ts";

/**
 * Entries are lower case and keep their leading dot, to match what `extname` gives after
 * `toLowerCase()`.
 */
const EXECUTABLE_DOWNLOAD_EXTENSIONS = new Set(
  `.app .appref-ms .appx .bat .cmd .com .command .cpl .dmg .exe .hta .img .iso .jar .js .jse .library-ms .lnk
  .msc .msi .msix .pif .pkg .ps1 .reg .scf .scr .settingcontent-ms .sh .url .vbe .vbs .vhd .vhdx .wsf
  .wsh`.split(/\s+/),
);

export function isExecutableDownload(fileName: string): boolean {
  // Only the last extension counts: "Report.EXE" matches, "setup.exe.gz" does not.
  return EXECUTABLE_DOWNLOAD_EXTENSIONS.has(extname(fileName).toLowerCase());
}

export function getDownloadName(fileName: string): string {
  return basename(fileName) || t("downloads.defaultName");
}

/**
 * Returns a path in the Downloads folder that neither exists nor is one of `reservedPaths`. Synchronous,
 * because `setSavePath` works only inside the 'will-download' event.
 */
export function resolveUniqueDownloadPath(fileName: string, reservedPaths: readonly string[]): string {
  const directory = app.getPath("downloads");
  // Succeeds if the folder exists already, but throws if a file stands in its place.
  mkdirSync(directory, { recursive: true });
  const { name, ext } = parse(getDownloadName(fileName));
  for (let count = 0; ; count += 1) {
    // With "report.pdf" taken, tries "report (1).pdf", then "report (2).pdf".
    const path = join(directory, count === 0 ? name + ext : `${name} (${count})${ext}`);
    if (!reservedPaths.includes(path) && !existsSync(path)) return path;
  }
}
