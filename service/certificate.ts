import { generateKeyPairSync, randomBytes, sign } from "node:crypto";
import { MS_PER_DAY } from "../src/lang/time.shared.ts";

/** PEM texts. The key stays in the process that serves with it. */
export interface Certificate {
  readonly key: string;
  readonly certificate: string;
}

// Tags and object identifiers of X.509 (RFC 5280) in their DER encoding.
const INTEGER = 0x02;
const BIT_STRING = 0x03;
const OCTET_STRING = 0x04;
const UTF8_STRING = 0x0c;
const UTC_TIME = 0x17;
const SEQUENCE = 0x30;
const SET = 0x31;
const DNS_NAME = 0x82;
const VERSION = 0xa0;
const EXTENSIONS = 0xa3;

const COMMON_NAME = "550403";
const BASIC_CONSTRAINTS = "551d13";
const SUBJECT_ALTERNATIVE_NAMES = "551d11";
const ECDSA_WITH_SHA256 = "2a8648ce3d040302";

const TRUE = Buffer.from("0101ff", "hex");

function encodeLength(length: number): Buffer {
  if (length < 0x80) return Buffer.of(length);
  const bytes = Buffer.from(length.toString(16).padStart(length > 0xff ? 4 : 2, "0"), "hex");
  return Buffer.concat([Buffer.of(0x80 | bytes.length), bytes]);
}

function encode(tag: number, ...contents: (Buffer | string)[]): Buffer {
  const body = Buffer.concat(contents.map((part) => (typeof part === "string" ? Buffer.from(part) : part)));
  return Buffer.concat([Buffer.of(tag), encodeLength(body.length), body]);
}

const objectIdentifier = (hex: string) => encode(0x06, Buffer.from(hex, "hex"));

const bitString = (bytes: Buffer) => encode(BIT_STRING, Buffer.of(0), bytes);

const utcTime = (time: number) =>
  encode(UTC_TIME, `${new Date(time).toISOString().replace(/[-:T]/g, "").slice(2, 14)}Z`);

const extension = (identifier: string, value: Buffer) =>
  encode(SEQUENCE, objectIdentifier(identifier), encode(OCTET_STRING, value));

/** A certificate that signed itself and is its own authority, so that a client can trust it and nothing else. */
export function createCertificate(hostPatterns: readonly string[], now = Date.now()): Certificate {
  const { privateKey, publicKey } = generateKeyPairSync("ec", { namedCurve: "P-256" });
  const name = encode(
    SEQUENCE,
    encode(
      SET,
      encode(SEQUENCE, objectIdentifier(COMMON_NAME), encode(UTF8_STRING, "Palvix on this machine")),
    ),
  );
  const algorithm = encode(SEQUENCE, objectIdentifier(ECDSA_WITH_SHA256));
  // A positive number: its first bit is clear, its first byte not zero.
  const serialNumber = Buffer.concat([Buffer.of(0x40), randomBytes(15)]);
  const names = encode(SEQUENCE, ...hostPatterns.map((pattern) => encode(DNS_NAME, pattern)));
  const isAuthority = encode(
    SEQUENCE,
    objectIdentifier(BASIC_CONSTRAINTS),
    TRUE,
    encode(OCTET_STRING, encode(SEQUENCE, TRUE)),
  );
  const contents = encode(
    SEQUENCE,
    encode(VERSION, encode(INTEGER, Buffer.of(2))),
    encode(INTEGER, serialNumber),
    algorithm,
    name,
    encode(SEQUENCE, utcTime(now - MS_PER_DAY), utcTime(now + 30 * MS_PER_DAY)),
    name,
    publicKey.export({ type: "spki", format: "der" }),
    encode(EXTENSIONS, encode(SEQUENCE, isAuthority, extension(SUBJECT_ALTERNATIVE_NAMES, names))),
  );
  const signed = encode(SEQUENCE, contents, algorithm, bitString(sign("sha256", contents, privateKey)));
  const lines = signed.toString("base64").replace(/.{1,64}/g, "$&\n");
  return {
    key: privateKey.export({ type: "pkcs8", format: "pem" }).toString(),
    certificate: `-----BEGIN CERTIFICATE-----\n${lines}-----END CERTIFICATE-----\n`,
  };
}
