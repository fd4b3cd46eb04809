import assert from "node:assert/strict";
import fs from "node:fs";
import os from "node:os";
import path from "node:path";
import { after, mock, test } from "node:test";
import { app, type Session } from "electron";
import { getLocalAppUrl, installLocalAppProtocol } from "./localPages.ts";

const folder = fs.mkdtempSync(path.join(os.tmpdir(), "zorbel-pages-"));
after(() => fs.rmSync(folder, { recursive: true }));
const pages = path.join(folder, "app");
fs.mkdirSync(path.join(pages, "fonts"), { recursive: true });
fs.writeFileSync(path.join(folder, "secret.txt"), "secret");
fs.writeFileSync(path.join(pages, "index.html"), "page");
fs.writeFileSync(path.join(pages, "two words.js"), "script");
fs.symlinkSync("index.html", path.join(pages, "inside.html"));
fs.symlinkSync("../secret.txt", path.join(pages, "outside.html"));

mock.method(app, "getAppPath", () => folder);

const handlers: ((request: Request) => Promise<Response>)[] = [];
const session = {
  protocol: { handle: (_scheme: string, handler: (typeof handlers)[0]) => handlers.push(handler) },
} as unknown as Session;
installLocalAppProtocol(session);
installLocalAppProtocol(session);

async function request(url: string, method = "GET"): Promise<string> {
  const response = await handlers[0]!({ url, method } as Request);
  return response.ok ? response.text() : `${response.status}${await response.text()}`;
}

test("serves page files and registers only one handler per session", async () => {
  assert.equal(handlers.length, 1);
  assert.equal(await request("zorbel-app://app/index.html?query#fragment"), "page");
  assert.equal(await request(getLocalAppUrl("two words.js")), "script");
  assert.equal(await request("zorbel-app://app/inside.html"), "page");
  assert.equal(await request("zorbel-app://app/%2e%2e/index.html"), "page");
});

test("responds with 404 to all other URLs and 405 to methods other than GET", async () => {
  const refused = [
    "zorbel-app://app",
    "zorbel-app://app/",
    "zorbel-app://app/fonts",
    "zorbel-app://app/missing.html",
    "zorbel-app://app/outside.html",
    "zorbel-app://app/%2e%2e/secret.txt",
    "zorbel-app://app/..%2Fsecret.txt",
    "zorbel-app://app/..%5Csecret.txt",
    "zorbel-app://app/index.html%00",
    "zorbel-app://app/%E0%A4",
    "zorbel-app://other/index.html",
    "zorbel-app://ana@app/index.html",
    "zorbel-app://app:8080/index.html",
    "https://app/index.html",
  ];
  for (const url of refused) assert.equal(await request(url), "404", url);
  for (const method of ["HEAD", "POST"]) {
    assert.equal(await request("zorbel-app://app/index.html", method), "405");
  }
});

test("responds with 404 for a file that was deleted after it was served", async () => {
  fs.writeFileSync(path.join(pages, "gone.html"), "");
  assert.equal(await request("zorbel-app://app/gone.html"), "");
  fs.rmSync(path.join(pages, "gone.html"));
  assert.equal(await request("zorbel-app://app/gone.html"), "404");
});

test("getLocalAppUrl encodes asset paths and rejects unsafe ones", () => {
  assert.equal(getLocalAppUrl("index.html"), "zorbel-app://app/index.html");
  assert.equal(getLocalAppUrl("fonts\\two words.js"), "zorbel-app://app/fonts/two%20words.js");
  for (const assetPath of ["", "/", "../x", "./x", "a/../x", "a\0"]) {
    assert.throws(() => getLocalAppUrl(assetPath), { message: "Invalid local app asset path" });
  }
});
