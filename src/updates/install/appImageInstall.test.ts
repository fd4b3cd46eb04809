/*
 * Tests the Linux AppImage update: whether it is supported, how signatures are fetched and
 * verified, and that a failed install leaves the old file alone. The signed artifacts come from a
 * feed created in this process, whose public key goes into the environment before the modules
 * under test are loaded. The signature and install failures start from a valid artifact made by
 * download. Files live under one temporary root, which is removed at the end.
 */
import assert from "node:assert/strict";
import { generateKeyPairSync } from "node:crypto";
import syncFs, { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import fs from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { after, type TestContext, test } from "node:test";
import { app, net } from "electron";
import { createUpdateFeed, getFeedPath } from "../../../service/updates/updateFeed.ts";
import { mockProcess } from "../../testing/testProcess.ts";

const feed = createUpdateFeed();
// The key has a leading space and literal \n sequences in place of line breaks, so verification
// succeeds only if the reader undoes both.
process.env.ZORBEL_LINUX_UPDATE_PUBLIC_KEY = ` ${feed.publicKey.replaceAll("\n", "\\n")}`;
/**
 * Imported dynamically because static imports are hoisted above the assignment, and a module that
 * reads the key on loading would miss it.
 */
const { installAppImageAtomically } = await import("./appImageInstall.ts");
const { fetchLinuxUpdateSignature, verifyLinuxUpdateSignature } = await import("./appImageSignature.ts");
const { isLinuxAppImageUpdateSupported } = await import("../updateBuildSettings.ts");

const root = mkdtempSync(join(tmpdir(), "zorbel-app-image-"));
after(() => rmSync(root, { recursive: true }));

/**
 * The file content has to equal the published content, or the signature would not fit. Each call
 * uses a new folder, so artifacts do not overwrite each other.
 */
async function download(version = "9.0.0") {
  feed.publish({ version, content: "new" });
  const signature = feed.serve(
    new Request(`https://feed${getFeedPath(`Zorbel-${version}.AppImage.sig.v1`)}`),
  );
  const artifactPath = join(mkdtempSync(join(root, "download-")), "Zorbel.AppImage");
  writeFileSync(artifactPath, "new");
  return { artifactPath, version, signatureBase64: (await signature.text()).trim() };
}

test("updates need an AppImage of our own, in a folder that the user can write to", (t) => {
  const [APPIMAGE, APPDIR] = [join(root, "Some.AppImage"), mkdtempSync(join(root, ".mount_"))];
  for (const file of [APPIMAGE, join(APPDIR, "program")]) writeFileSync(file, "");
  t.mock.getter(app, "isPackaged", () => true);
  mockProcess(t, { env: { APPIMAGE, APPDIR } });
  // The environment names an AppImage, but the running program is not inside its mount folder. The
  // next step supplies an execPath inside it, and the answer changes.
  assert.equal(isLinuxAppImageUpdateSupported(), false);
  mockProcess(t, { execPath: join(APPDIR, "program") });
  assert.equal(isLinuxAppImageUpdateSupported(), true);
  // Root may write to any folder.
  const access = t.mock.method(syncFs, "accessSync", () => {
    throw new Error("EACCES");
  });
  assert.equal(isLinuxAppImageUpdateSupported(), false);
  // The folder of the AppImage is what gets checked, by its real path, since the temporary folder
  // may lie behind a symlink.
  assert.equal(access.mock.calls[0]?.arguments[0], syncFs.realpathSync(root));
});

test("a signature is valid only for its own canonical version and an Ed25519 key", async () => {
  const appImage = await download();
  const { publicKey } = generateKeyPairSync("ec", { namedCurve: "P-256" });
  // Without this success, a verifier that refuses everything would pass the loop below.
  assert.ok(await verifyLinuxUpdateSignature(appImage));
  // The two download results replace file, version and signature together. They are signed
  // consistently, so only the form of the version can cause the refusal. A missing file must give
  // false, not a rejection.
  for (const changes of [
    { version: "9.0.1" },
    await download("v9.0.0"),
    await download("9.0"),
    { publicKeyPem: null },
    { publicKeyPem: publicKey.export({ type: "spki", format: "pem" }).toString() },
    { artifactPath: join(root, "missing") },
  ]) {
    assert.equal(
      await verifyLinuxUpdateSignature({ ...appImage, ...changes }),
      false,
      JSON.stringify(changes),
    );
  }
});

test("a signature file must be Base64 of at most 512 bytes", async (t) => {
  // 512 and 513 characters fix the limit from both sides. The response with a content-length of
  // 513 has a short, valid body, so it must be refused on the header alone.
  const responses: [Response, string | null][] = [
    [new Response(" QUJD\n"), "QUJD"],
    [new Response("A".repeat(512)), "A".repeat(512)],
    [new Response("A".repeat(513)), null],
    [new Response("QUJD", { headers: { "content-length": "513" } }), null],
    [new Response("<html>"), null],
    [new Response(""), null],
    [new Response("QUJD", { status: 404 }), null],
  ];
  for (const [response, expected] of responses) {
    t.mock.method(net, "fetch", async () => response);
    assert.equal(await fetchLinuxUpdateSignature("https://feed/a", new AbortController().signal), expected);
  }
});

test("fetching a signature ends after 30 s, or when the download is abandoned", async (t) => {
  t.mock.timers.enable({ apis: ["setTimeout"] });
  // Stands in for a request that never answers and settles only when its signal aborts, so the
  // test would hang if the signal were not passed on.
  const hang = (_url: string, { signal }: RequestInit) =>
    new Promise((_resolve, reject) => signal!.addEventListener("abort", reject));
  t.mock.method(net, "fetch", hang);
  const owner = new AbortController();
  // The timeout has to come first: both rounds share owner, which stays aborted once it has been
  // aborted.
  for (const end of [() => t.mock.timers.tick(30_000), () => owner.abort()]) {
    const signature = fetchLinuxUpdateSignature("https://feed/a", owner.signal);
    // Runs before anything is awaited, so the timeout must already be armed when the call returns
    // its promise.
    end();
    assert.equal(await signature, null);
  }
});

/**
 * Writes "ne" where the source holds "new", which makes the copy both shorter and different.
 */
const writeHalf = (_source: string, copy: string) => fs.writeFile(copy, "ne");

const failures: [string, arrange: (t: TestContext, artifactPath: string) => unknown, reason: RegExp][] = [
  ["a relative path", () => Object.assign(process.env, { APPIMAGE: "Zorbel.AppImage" }), /not an absolute/],
  [
    "a read-only folder",
    (t) => t.mock.method(fs, "access", () => Promise.reject(new Error("EROFS"))),
    /directory is not writable: EROFS/,
  ],
  ["an empty download", (_t, artifactPath) => writeFileSync(artifactPath, ""), /missing or empty/],
  ["a copy that differs from its source", (t) => t.mock.method(fs, "copyFile", writeHalf), /did not match/],
  [
    "a full disk",
    (t) =>
      t.mock.method(fs, "copyFile", async (source: string, copy: string) => {
        // The partial copy exists before the error is thrown, so the test also shows that it gets
        // cleaned up.
        await writeHalf(source, copy);
        throw new Error("ENOSPC");
      }),
    /ENOSPC/,
  ],
];

for (const [failure, arrange, reason] of failures) {
  test(`${failure} leaves the old AppImage and nothing else`, async (t) => {
    const folder = mkdtempSync(join(root, "apps-"));
    const target = join(folder, "Zorbel.AppImage");
    writeFileSync(target, "old");
    process.env.APPIMAGE = target;
    const appImage = await download();
    // Runs last in the setup so that it can undo parts of it, such as the APPIMAGE path or the
    // content of the download.
    arrange(t, appImage.artifactPath);

    const result = await installAppImageAtomically(appImage);
    // An unexpected success becomes the text "installed", which matches none of the patterns and
    // so fails the test.
    assert.match(result.installed ? "installed" : result.reason, reason);
    // The folder listing would reveal a leftover temporary copy, and the content shows that the
    // old file was not replaced.
    assert.deepEqual([readdirSync(folder), readFileSync(target, "utf8")], [["Zorbel.AppImage"], "old"]);
  });
}
