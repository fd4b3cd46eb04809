/* Also used by the packaging script, so it must not import Electron. */

/** Accepts "\n" for a line break, because many build systems keep a variable on one line. */
export function parsePublicKeySetting(text = ""): string | null {
  const pem = text.replaceAll("\\n", "\n").trim();
  return pem.startsWith("-----BEGIN PUBLIC KEY-----") ? pem : null;
}
