/*
 * Exercises `safeStorage` through Electron's interface, with `credentialStoreControls` switching
 * the state of the credential store. The first three tests run in this process; the last starts an
 * application twice, because only a second process shows that sealed text outlives the first.
 */
import assert from "node:assert/strict";
import { statSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { app, safeStorage } from "electron";
import { credentialStoreControls } from "./safeStorage.ts";
import { createTestApplication, readLines } from "./testApplication.ts";

test("sealed text opens again, and equal texts give equal bytes that do not show them", () => {
  const text = "Grüße, 世界 🔑";
  const sealed = safeStorage.encryptString(text);
  assert.equal(safeStorage.decryptString(sealed), text);
  // Sealing must be deterministic: the same text gives the same bytes on every call.
  assert.deepEqual(safeStorage.encryptString(text), sealed);
  assert.notDeepEqual(safeStorage.encryptString(`${text}!`), sealed);
  assert.equal(sealed.includes("Grüße"), false);
  const keyFile = join(app.getPath("appData"), "stand-in-credential-store.key");
  // The mask drops the file type bits, leaving the permissions: the owner alone may read and write
  // the key.
  assert.equal(statSync(keyFile).mode & 0o777, 0o600);
});

test("foreign, damaged and cut bytes throw", () => {
  const sealed = safeStorage.encryptString("secret");
  const damaged = Buffer.from(sealed);
  // Flipping a single bit keeps the length, so only a check of the content itself can notice the
  // damage.
  damaged[damaged.length - 1]! ^= 1;
  for (const bytes of [Buffer.from("plain text"), Buffer.alloc(0), damaged, sealed.subarray(0, 10)]) {
    assert.throws(() => safeStorage.decryptString(bytes), /Error while decrypting/);
  }
});

test("a locked store, and one that keeps plain text, count as none", (context) => {
  // The controls change state that the whole process shares, so it is put back even when an
  // assertion fails.
  context.after(() => {
    credentialStoreControls.setLocked(false);
    credentialStoreControls.setBackend("gnome_libsecret");
  });
  credentialStoreControls.setLocked(true);
  assert.equal(safeStorage.isEncryptionAvailable(), false);
  assert.throws(() => safeStorage.encryptString("x"), /not available/);
  credentialStoreControls.setLocked(false);
  assert.equal(safeStorage.isEncryptionAvailable(), true);
  credentialStoreControls.setBackend("basic_text");
  assert.equal(safeStorage.isEncryptionAvailable(), false);
});

test("is there after 'ready' only, and reads after a restart what an earlier run sealed", async (context) => {
  // The first line is said before 'ready', the second after it. Without an argument the script
  // seals "kept" and says it as hex; with one it opens that argument.
  const application = createTestApplication(
    context,
    `const { safeStorage } = electron;
    say(safeStorage.isEncryptionAvailable(), safeStorage.getSelectedStorageBackend());
    app.whenReady().then(() => {
      const sealed = process.argv[2];
      say(sealed ? safeStorage.decryptString(Buffer.from(sealed, "hex")) : safeStorage.encryptString("kept").toString("hex"));
      app.exit();
    });`,
  );
  const [before, sealed] = await readLines(application.start());
  assert.equal(before, "false unknown");
  // Skips the status line, which this run says again before it opens the text.
  const [, opened] = await readLines(application.start({ arguments: [sealed!] }));
  assert.equal(opened, "kept");
});
