import { generate } from "selfsigned";
import { MS_PER_DAY } from "../src/lang/time.shared.ts";

/** Both in PEM format. The key never leaves the server's process. */
export interface Certificate {
  readonly key: string;
  readonly certificate: string;
}

const DNS_NAME = 2;

/** Creates a self-signed certificate that is its own CA, so that a client can use it as its only root. */
export async function createCertificate(
  hostPatterns: readonly string[],
  now = Date.now(),
): Promise<Certificate> {
  const pems = await generate([{ name: "commonName", value: "Palvix on this machine" }], {
    keyType: "ec",
    curve: "P-256",
    algorithm: "sha256",
    notBeforeDate: new Date(now - MS_PER_DAY),
    notAfterDate: new Date(now + 30 * MS_PER_DAY),
    extensions: [
      { name: "basicConstraints", cA: true, critical: true },
      { name: "subjectAltName", altNames: hostPatterns.map((value) => ({ type: DNS_NAME, value })) },
    ],
  });
  return { key: pems.private, certificate: pems.cert };
}
