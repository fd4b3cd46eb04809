import build from "../../electron-builder.json" with { type: "json" };

/** The folder that releases are published to. Ends in a slash, so that file names resolve inside it. */
export const UPDATE_FEED_URL = build.publish.url.replace(/\/?$/, "/");

export const WINDOWS_ARM64_DOWNLOAD_URL = "https://download.palvix.example/desktop/windows-arm64";

/**
 * The Ed25519 key that AppImage updates must be signed with. Without one, Linux builds do not update. The
 * build replaces the variable with its value, so the environment of a running app cannot change the key.
 */
export const LINUX_UPDATE_PUBLIC_KEY_PEM = parsePublicKeySetting(process.env.ZORBEL_LINUX_UPDATE_PUBLIC_KEY);

/** Accepts "\n" for a line break, because many build systems keep a variable on one line. */
export function parsePublicKeySetting(text = ""): string | null {
  const pem = text.replaceAll("\\n", "\n").trim();
  return pem.startsWith("-----BEGIN PUBLIC KEY-----") ? pem : null;
}

export function isLinuxAppImageUpdateSupported(): boolean {
  return (
    process.platform === "linux" && Boolean(process.env.APPIMAGE) && LINUX_UPDATE_PUBLIC_KEY_PEM !== null
  );
}
