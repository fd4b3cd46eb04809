const decode = (text: string) =>
  Uint8Array.from(atob(text.replaceAll("-", "+").replaceAll("_", "/")), (byte) => byte.charCodeAt(0));

/**
 * True if a 200 or 202 answer of the loopback server comes from the process that made the state: its public
 * key has the fingerprint in the state, and has signed the state.
 */
export async function isLoopbackAnswerGenuine(
  { status, headers }: Response,
  state: string,
  fingerprint: string,
): Promise<boolean> {
  const readHeader = (name: string) => headers.get(`x-zorbel-app-auth-${name}`) ?? "";
  if (readHeader(status === 200 ? "accepted" : "in-flight") !== "1") return false;
  const { subtle } = crypto;
  try {
    const keyBytes = decode(readHeader("public-key"));
    const digest = new Uint8Array(await subtle.digest("SHA-256", keyBytes));
    if (digest.join() !== decode(fingerprint).join()) return false;
    const algorithm = { name: "ECDSA", namedCurve: "P-256", hash: "SHA-256" };
    const key = await subtle.importKey("spki", keyBytes, algorithm, false, ["verify"]);
    const signature = decode(readHeader("signature"));
    return await subtle.verify(algorithm, key, signature, new TextEncoder().encode(state));
  } catch {
    return false;
  }
}
