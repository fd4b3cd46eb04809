/*
 * Checks which private file URLs are downloaded and which count as signed, using variations of one
 * valid URL that each break a rule.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { isFileDownloadUrl, isSignedPrivateFileUrl } from "./tabRouting.shared.ts";

const acme = "https://acme.palvix.example";

test("treats private document and archive files as downloads", () => {
  const file = `${acme}/api/v1/file/report.PDF?file_hash=1`;
  assert.ok(isFileDownloadUrl(file));
  // A download needs a non-empty `file_hash`, a single path segment after `file` and a listed
  // extension, which may be in capitals.
  for (const url of [
    `${acme}/api/v1/file/report.pdf`,
    `${acme}/api/v1/file/report.pdf?file_hash=`,
    `${acme}/api/v1/file/a/report.pdf?file_hash=1`,
    `${acme}/api/v1/file/picture.png?file_hash=1`,
    file.replace("https://", "https://me@"),
    file.replace("https:", "ftp:"),
    "report.pdf",
  ]) {
    assert.ok(!isFileDownloadUrl(url), url);
  }
});

test("accepts a signed file URL only if the signature is its only secret", () => {
  assert.ok(isSignedPrivateFileUrl(`${acme}/api/v1/file/7?file_hash=1&sig=abc`));
  assert.ok(isSignedPrivateFileUrl(`${acme}/files/7/preview/?sig=abc&page=2`));
  // The `token` and http cases pass the path rules, so the comparison with the sanitised URL must
  // refuse them.
  for (const url of [
    `${acme}/files/7/preview`,
    `${acme}/files/7/preview?sig=abc&token=1`,
    `${acme}/files/7/edit?sig=abc`,
    `${acme}/api/v1/file/7?sig=abc`,
    `http://acme.palvix.example/files/7/preview?sig=abc`,
  ]) {
    assert.ok(!isSignedPrivateFileUrl(url), url);
  }
});
