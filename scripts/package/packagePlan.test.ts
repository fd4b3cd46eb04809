/*
 * Runs planPackage on temporary folders of empty files, which suffice because the plan only asks
 * whether helpers and profiles exist. Credentials and keys go in through the request's
 * environment, so the variables of the machine running the tests have no influence.
 */
import assert from "node:assert/strict";
import { generateKeyPairSync } from "node:crypto";
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { type TestContext, test } from "node:test";
import { planPackage } from "./packagePlan.ts";

function createRoot(context: TestContext, ...files: string[]): string {
  const root = mkdtempSync(path.join(tmpdir(), "zorbel-plan-"));
  // Registered before the files are written, so the folder is removed even if a later step throws.
  context.after(() => rmSync(root, { recursive: true }));
  for (const file of files.map((name) => path.join(root, name))) {
    mkdirSync(path.dirname(file), { recursive: true });
    writeFileSync(file, "");
  }
  return root;
}

const request = { architectures: ["x64", "arm64"], isRelease: true, environment: {} };

test("packs the helpers that exist for every architecture and names the others", (context) => {
  const helpers = ["x64/zorbel-helper.exe", "arm64/zorbel-helper.exe", "x64/agent-desktop.exe"];
  const root = createRoot(context, ...helpers.map((name) => `native/win32-${name}`));
  const plan = planPackage({ ...request, edition: "win", root });
  // One filter serves both architectures, so agent-desktop.exe, present for x64 alone, is left out
  // altogether.
  assert.deepEqual(plan.helpers[0]?.filter, ["zorbel-helper.exe"]);
  assert.deepEqual(plan.missing, ["native/win32-arm64/agent-desktop.exe"]);
  assert.equal(plan.options.forceCodeSigning, true);
});

test("claims associated domains only with a provisioning profile, and asks for notarisation", (context) => {
  const bare = planPackage({ ...request, edition: "mac", root: createRoot(context) });
  assert.match(String(bare.options.entitlements), /inherit/);
  // join() puts a comma between items, so this also fixes the order: the profile directly before
  // the credentials.
  assert.match(bare.missing.join(), /mac\.provisionprofile,notarisation credentials/);

  const root = createRoot(context, "packaging/mac.provisionprofile");
  const ready = planPackage({
    ...request,
    edition: "mac",
    root,
    environment: { APPLE_KEYCHAIN_PROFILE: "ours" },
  });
  assert.equal(ready.options.entitlements, undefined);
  // The root holds no helpers, so their paths are still reported, but nothing else may be.
  assert.ok(ready.missing.every((item) => item.startsWith("native/")));
});

test("a Linux release needs a key pair that the updater can use", (context) => {
  const root = createRoot(context, "native/linux-x64/agent-desktop", "native/linux-arm64/agent-desktop");
  const { publicKey, privateKey } = generateKeyPairSync("ed25519");
  const ZORBEL_LINUX_UPDATE_PRIVATE_KEY = privateKey.export({ type: "pkcs8", format: "pem" }).toString();
  const lacksKey = (ZORBEL_LINUX_UPDATE_PUBLIC_KEY?: string) => {
    const environment = { ZORBEL_LINUX_UPDATE_PUBLIC_KEY, ZORBEL_LINUX_UPDATE_PRIVATE_KEY };
    // Both helpers exist in this root, which leaves the key pair as the only thing that can be
    // missing.
    return planPackage({ ...request, edition: "linux", root, environment }).missing.length > 0;
  };
  const pem = publicKey.export({ type: "spki", format: "pem" }).toString();
  // A key squeezed onto one line, with \n written out as two characters, must still be accepted.
  assert.equal(lacksKey(pem.replaceAll("\n", "\\n")), false);
  // In order: no key, a truncated one, the private key in the public one's place, the public half
  // of another pair, and a key of the wrong type. Node's createPublicKey would derive a matching
  // public key from the third, so that one has to be refused before it gets there.
  for (const key of [
    undefined,
    pem.slice(0, 40),
    privateKey.export({ type: "pkcs8", format: "pem" }).toString(),
    generateKeyPairSync("ed25519").publicKey.export({ type: "spki", format: "pem" }).toString(),
    generateKeyPairSync("x25519").publicKey.export({ type: "spki", format: "pem" }).toString(),
  ]) {
    assert.ok(lacksKey(key));
  }
});
