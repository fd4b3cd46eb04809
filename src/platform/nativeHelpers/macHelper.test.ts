import assert from "node:assert/strict";
import childProcess from "node:child_process";
import fs from "node:fs";
import { syncBuiltinESMExports } from "node:module";
import os from "node:os";
import path from "node:path";
import { afterEach, beforeEach, mock, test } from "node:test";
import { app } from "electron";
import { resolveNativeHelper } from "./macHelper.ts";

let folder: string;
let isPackaged: boolean;
let compilations: number;

/** Fake compiler that copies the source to the output. The source "faulty" fails and leaves its output. */
function compile(_tool: string, args: string[], _options: object, done: (error?: Error) => void): void {
  compilations += 1;
  const source = fs.readFileSync(args.find((argument) => argument.endsWith(".swift"))!, "utf8");
  fs.writeFileSync(args.at(-1)!, source);
  done(source === "faulty" ? new Error("It does not compile") : undefined);
}

Object.assign(childProcess, { execFile: compile });
syncBuiltinESMExports();
mock.getter(app, "isPackaged", () => isPackaged);
mock.method(app, "getAppPath", () => folder);
mock.method(app, "getPath", () => folder);

beforeEach(() => {
  folder = fs.mkdtempSync(path.join(os.tmpdir(), "zorbel-mac-helper-"));
  fs.mkdirSync(path.join(folder, "app"));
  Object.defineProperty(process, "resourcesPath", { value: folder });
  isPackaged = false;
  compilations = 0;
});

afterEach(() => fs.rmSync(folder, { recursive: true }));

const writeSource = (source: string) => fs.writeFileSync(path.join(folder, "app", "micCheck.swift"), source);
const resolve = () => resolveNativeHelper("mic-check", "micCheck");

test("a packaged build uses the bundled helper and never compiles one", async () => {
  isPackaged = true;
  writeSource("#!/bin/sh");
  await assert.rejects(resolve(), { message: "Packaged app is missing the bundled mic-check helper" });
  fs.writeFileSync(path.join(folder, "mic-check"), "");
  assert.equal(await resolve(), path.join(folder, "mic-check"));
});

test("a development build compiles each source once and never reuses a stale binary", async () => {
  for (const answer of ["old", "new", "old"]) {
    writeSource(`#!/bin/sh\necho ${answer}`);
    assert.equal(childProcess.execFileSync(await resolve(), { encoding: "utf8" }), `${answer}\n`);
  }
  assert.equal(compilations, 2);
});

test("a failed compilation leaves no partial binary", async () => {
  writeSource("faulty");
  await assert.rejects(resolve(), { message: "It does not compile" });
  assert.deepEqual(fs.readdirSync(path.join(folder, "helpers")).map(path.extname), [".swift"]);
});
