/*
 * Tests `safeStorage` in two ways. The synchronous tests call it in this process, where the
 * module's state carries over from one test to the next, so those that change it through
 * `credentialStoreControls` restore it in `context.after`. The asynchronous tests start separate
 * applications and compare the lines they print, because readiness and the choice of a backend at
 * startup need a fresh process.
 */
import assert from "node:assert/strict";
import { statSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { app, safeStorage } from "electron";
import { createTestApplication, readLines } from "../testApplication.ts";
import { credentialStoreControls } from "./safeStorage.ts";

test("round-trips text, encrypts deterministically and keeps the key file private", () => {
  const text = "Grüße, 世界 🔑";
  const encrypted = safeStorage.encryptString(text);
  assert.equal(safeStorage.decryptString(encrypted), text);
  assert.deepEqual(safeStorage.encryptString(text), encrypted);
  // The IV is an HMAC of the whole text, so one more character changes the IV as well as the
  // ciphertext.
  assert.notDeepEqual(safeStorage.encryptString(`${text}!`), encrypted);
  assert.equal(encrypted.includes("Grüße"), false);
  const keyFile = join(app.getPath("appData"), "stand-in-credential-store.key");
  // The mask drops the file type bits from the mode, leaving only the permissions.
  assert.equal(statSync(keyFile).mode & 0o777, 0o600);
});

test("throws on unencrypted, corrupted or truncated input", () => {
  const encrypted = safeStorage.encryptString("secret");
  const damaged = Buffer.from(encrypted);
  // The output is a 3-byte prefix, a 12-byte IV, a 16-byte tag and then the text. "secret" makes
  // that 37 bytes, so this flips a bit of the encrypted text, and the tag no longer matches.
  damaged[damaged.length - 1]! ^= 1;
  // The first two inputs fail the prefix check. The 10-byte one keeps the prefix but only 7 bytes
  // of the IV and no tag, so it fails inside the decryption itself.
  for (const bytes of [Buffer.from("plain text"), Buffer.alloc(0), damaged, encrypted.subarray(0, 10)]) {
    assert.throws(() => safeStorage.decryptString(bytes), /Error while decrypting/);
  }
});

test("encryption is unavailable with a locked store or the basic_text backend", (context) => {
  context.after(() => {
    credentialStoreControls.forceLocked(false);
    credentialStoreControls.setBackend("gnome_libsecret");
  });
  credentialStoreControls.forceLocked(true);
  assert.equal(safeStorage.isEncryptionAvailable(), false);
  assert.throws(() => safeStorage.encryptString("x"), /not available/);
  credentialStoreControls.forceLocked(false);
  assert.equal(safeStorage.isEncryptionAvailable(), true);
  credentialStoreControls.setBackend("basic_text");
  assert.equal(safeStorage.isEncryptionAvailable(), false);
});

test("keeps its key, or its refusal, when the OS store changes during a run", (context) => {
  context.after(() => credentialStoreControls.forceLocked(false));
  for (const isLockedAtFirst of [true, false]) {
    credentialStoreControls.forceLocked(isLockedAtFirst);
    // This call is also a step of the test: the first availability check is what fixes the answer
    // for the run. Without it, the `setLocked` below would decide the result.
    assert.equal(safeStorage.isEncryptionAvailable(), !isLockedAtFirst);
    credentialStoreControls.setLocked(!isLockedAtFirst);
    assert.equal(safeStorage.isEncryptionAvailable(), !isLockedAtFirst);
  }
});

test("is available only after 'ready', and decrypts data from a previous run", async (context) => {
  const application = createTestApplication(
    context,
    `const { safeStorage } = electron;
    print(safeStorage.isEncryptionAvailable(), safeStorage.getSelectedStorageBackend());
    app.commandLine.appendSwitch("password-store", "gnome-libsecret");
    app.whenReady().then(() => {
      const encrypted = process.argv[2];
      print(encrypted ? safeStorage.decryptString(Buffer.from(encrypted, "hex")) : safeStorage.encryptString("kept").toString("hex"));
      app.exit();
    });`,
  );
  const [before, encrypted] = await readLines(application.start());
  assert.equal(before, "false unknown");
  // The second process gets the first one's hex output as `process.argv[2]`, so it decrypts
  // instead of encrypting. It can succeed only with the key that the first run left on disk.
  const [, decrypted] = await readLines(application.start({ arguments: [encrypted!] }));
  assert.equal(decrypted, "kept");
});

test("finds no store on an unknown desktop without the password-store switch", async (context) => {
  const application = createTestApplication(
    context,
    `const { safeStorage } = electron;
    app.whenReady().then(() => {
      print(safeStorage.isEncryptionAvailable(), safeStorage.getSelectedStorageBackend());
      app.exit();
    });`,
  );
  assert.deepEqual(await readLines(application.start()), ["false basic_text"]);
  // The switch is looked up before the desktop variables, so it selects a store even where the
  // desktop is unknown.
  const named = application.start({ arguments: ["--password-store=kwallet6"] });
  assert.deepEqual(await readLines(named), ["true kwallet6"]);
});
