import { createCipheriv, createDecipheriv, createHmac, randomBytes } from "node:crypto";
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import type { SafeStorage } from "electron";
import { commandLine } from "../application/commandLine.ts";
import { getPath } from "../application/paths.ts";
import { isReady, requireReady } from "../application/readiness.ts";

type Backend = ReturnType<SafeStorage["getSelectedStorageBackend"]>;

/** Electron prefixes ciphertext the same way and rejects input without the prefix. */
const PREFIX = Buffer.from("v11");
const IV_LENGTH = 12;
const TAG_LENGTH = 16;

let locked = false;
/** Electron asks the OS store once, and keeps its key or its refusal until the process ends. */
let wasRefused: boolean | undefined;
let backend: Backend = "gnome_libsecret";
let plainTextAllowed = false;
let decryptionFails = false;

const STORE_SWITCH_VALUES: Readonly<Record<string, Backend>> = {
  basic: "basic_text",
  "gnome-libsecret": "gnome_libsecret",
  kwallet: "kwallet",
  kwallet5: "kwallet5",
  kwallet6: "kwallet6",
};

const DESKTOPS_WITH_LIBSECRET = ["Deepin", "GNOME", "Pantheon", "UKUI", "Unity", "X-Cinnamon", "XFCE"];

/** Chooses the Linux store as Chromium does: once, before 'ready', from the switch or a desktop that it knows. */
export function chooseStorageBackend(): void {
  const { XDG_CURRENT_DESKTOP = "", KDE_SESSION_VERSION } = process.env;
  const desktops = XDG_CURRENT_DESKTOP.split(":");
  const kwallet = KDE_SESSION_VERSION === "5" || KDE_SESSION_VERSION === "6" ? KDE_SESSION_VERSION : "";
  const isKnown = desktops.some((name) => DESKTOPS_WITH_LIBSECRET.includes(name));
  backend =
    STORE_SWITCH_VALUES[commandLine.getSwitchValue("password-store")] ??
    (desktops.includes("KDE") ? `kwallet${kwallet}` : isKnown ? "gnome_libsecret" : "basic_text");
}

let key: { readonly file: string; readonly bytes: Buffer } | undefined;

/** The key is stored outside `userData`, so it survives a data reset like a key in the OS keychain. */
function readKey(): Buffer {
  const file = join(getPath("appData"), "stand-in-credential-store.key");
  if (key?.file !== file) key = { file, bytes: readOrCreateKey(file) };
  return key.bytes;
}

function readOrCreateKey(file: string): Buffer {
  mkdirSync(dirname(file), { recursive: true });
  try {
    writeFileSync(file, randomBytes(32), { mode: 0o600, flag: "wx" });
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== "EEXIST") throw error;
  }
  return readFileSync(file);
}

function isEncryptionAvailable(): boolean {
  if (!isReady()) return false;
  wasRefused ??= locked;
  if (wasRefused) return false;
  return process.platform !== "linux" || backend !== "basic_text" || plainTextAllowed;
}

/** The IV is derived from the plain text, so encryption is deterministic. */
function encryptString(plainText: string): Buffer {
  requireReady("safeStorage");
  if (!isEncryptionAvailable()) {
    throw new Error(
      "Error while encrypting the text provided to safeStorage.encryptString. Encryption is not available.",
    );
  }
  const iv = createHmac("sha256", readKey()).update(plainText).digest().subarray(0, IV_LENGTH);
  const cipher = createCipheriv("aes-256-gcm", readKey(), iv);
  const sealed = [cipher.update(plainText, "utf8"), cipher.final()];
  return Buffer.concat([PREFIX, iv, cipher.getAuthTag(), ...sealed]);
}

function decryptString(encrypted: Buffer): string {
  requireReady("safeStorage");
  const decryptionError = (why: string) =>
    new Error(`Error while decrypting the ciphertext provided to safeStorage.decryptString. ${why}`);
  if (!Buffer.isBuffer(encrypted))
    throw new Error("Expected the first argument of decryptString() to be a buffer");
  if (!isEncryptionAvailable()) throw decryptionError("Decryption is not available.");
  if (!encrypted.subarray(0, PREFIX.length).equals(PREFIX))
    throw decryptionError("Ciphertext does not appear to be encrypted.");
  if (decryptionFails) throw decryptionError("");

  const sealed = encrypted.subarray(PREFIX.length);
  try {
    const decipher = createDecipheriv("aes-256-gcm", readKey(), sealed.subarray(0, IV_LENGTH));
    decipher.setAuthTag(sealed.subarray(IV_LENGTH, IV_LENGTH + TAG_LENGTH));
    const text = decipher.update(sealed.subarray(IV_LENGTH + TAG_LENGTH));
    return Buffer.concat([text, decipher.final()]).toString("utf8");
  } catch {
    throw decryptionError("");
  }
}

export const safeStorage: SafeStorage = {
  isEncryptionAvailable,
  encryptString,
  decryptString,
  getSelectedStorageBackend: () => (isReady() ? backend : "unknown"),
  setUsePlainTextEncryption(usePlainText) {
    plainTextAllowed = usePlainText;
  },
  isAsyncEncryptionAvailable: async () => isEncryptionAvailable(),
  encryptStringAsync: async (plainText) => encryptString(plainText),
  decryptStringAsync: async (encrypted) => ({ result: decryptString(encrypted), shouldReEncrypt: false }),
};

export const credentialStoreControls = {
  /** Locks or unlocks the OS store. An application that has already used it does not notice. */
  setLocked(value: boolean) {
    locked = value;
  },
  /** Like `setLocked`, but takes effect at once. For unit tests, which simulate many runs in one process. */
  forceLocked(value: boolean) {
    locked = value;
    wasRefused = undefined;
  },
  setBackend(value: Backend) {
    backend = value;
  },
  /** Makes decryption throw while encryption keeps working. */
  setDecryptionFails(value: boolean) {
    decryptionFails = value;
  },
  readPlainTextAllowed: () => plainTextAllowed,
};
