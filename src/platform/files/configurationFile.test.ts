/*
 * Checks the synchronous and the promise-based reader against real files in a temporary folder, so
 * that the two stay in step. A table covers encodings, the size limit and malformed content. A
 * separate test covers symlinks, folders and files that change between the checks, simulated by
 * freezing what `lstatSync` and `fstatSync` report.
 */
import assert from "node:assert/strict";
import fs from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { readBoundedJsonObjectFile, readBoundedJsonObjectFileSync } from "./configurationFile.ts";

const folder = fs.mkdtempSync(join(tmpdir(), "zorbel-configuration-"));
process.once("exit", () => fs.rmSync(folder, { recursive: true }));

const littleEndian = Buffer.from('\ufeff{"title":"Größe"}', "utf16le");
/**
 * `swap16` works in place, so it gets a copy. The leading U+FEFF is stored as FF FE before the
 * swap and FE FF after it.
 */
const bigEndian = Buffer.from(littleEndian).swap16();
/**
 * Trailing spaces are valid JSON whitespace, so the length alone decides the outcome.
 */
const padded = (length: number) => Buffer.from("{}".padEnd(length));

for (const [name, contents, expected] of [
  ["UTF-8", '{"title":"Größe"}', { title: "Größe" }],
  ["UTF-8 with a BOM", '\ufeff{"title":"Größe"}', { title: "Größe" }],
  ["UTF-16 little-endian", littleEndian, { title: "Größe" }],
  ["UTF-16 big-endian", bigEndian, { title: "Größe" }],
  [
    "UTF-16 with an odd byte count",
    Buffer.concat([bigEndian, Buffer.from(" ")]),
    /Configuration is not valid UTF-16/,
  ],
  ["exactly the limit", padded(65_536), {}],
  ["one byte over the limit", padded(65_537), /no larger than 65536 bytes/],
  ["an array", "[]", /root must be a JSON object/],
  ["invalid JSON", "{", /JSON/],
] as const) {
  test(`reading a configuration file: ${name}`, async () => {
    const path = join(folder, name);
    fs.writeFileSync(path, contents);
    if (expected instanceof RegExp) {
      assert.throws(() => readBoundedJsonObjectFileSync(path), expected);
      await assert.rejects(readBoundedJsonObjectFile(path), expected);
    } else {
      assert.deepEqual(readBoundedJsonObjectFileSync(path), expected);
      assert.deepEqual(await readBoundedJsonObjectFile(path), expected);
    }
  });
}

test("rejects symlinks, folders and a file that grows while it is read", async (t) => {
  const target = join(folder, "target");
  const link = join(folder, "link");
  fs.writeFileSync(target, "{}");
  fs.symlinkSync(target, link);
  for (const path of [link, folder]) {
    assert.throws(() => readBoundedJsonObjectFileSync(path), /regular non-symlink file/);
    await assert.rejects(readBoundedJsonObjectFile(path), /regular non-symlink file/);
  }
  const status = fs.lstatSync(target);
  // From here on `lstatSync` describes the regular target even for the link, so opening with
  // `O_NOFOLLOW` has to reject it.
  t.mock.method(fs, "lstatSync", () => status);
  assert.throws(() => readBoundedJsonObjectFileSync(link), /ELOOP/, "replaced by a symlink after lstat");
  // Both size checks now see the old 2 bytes. With a limit of 10, the read stops at 11 of the 20
  // bytes and the parser reports the growth.
  t.mock.method(fs, "fstatSync", () => status);
  fs.writeFileSync(target, padded(20));
  assert.throws(() => readBoundedJsonObjectFileSync(target, 10), /grew beyond 10 bytes while read/);
});
