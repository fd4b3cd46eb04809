/*
 * Tests the IPC bridge in the form in which a page would load it. It is bundled once and run in a
 * bare context, with a fake `ipcRenderer` in place of Electron's. Messages from `invoke` collect
 * in `invoked`, and answers are emitted on `sent` under their reply channel. The tests share this
 * one bridge and its records.
 */
import assert from "node:assert/strict";
import { EventEmitter, once } from "node:events";
import { test } from "node:test";
import { fileURLToPath } from "node:url";
import vm from "node:vm";
import { build } from "esbuild";

type Bridge = typeof import("./workspaceCalls.bridge.ts");

/** Loads the bridge as a page would: bundled into one file, without Node's globals. */
async function loadBridge() {
  const bundle = await build({
    entryPoints: [fileURLToPath(new URL("workspaceCalls.bridge.ts", import.meta.url))],
    bundle: true,
    write: false,
    format: "cjs",
    platform: "browser",
    external: ["electron"],
  });
  const invoked: unknown[][] = [];
  const sent = new EventEmitter();
  // `send` clones the answer as Electron does, so a value that cannot be cloned throws here. The
  // clone gets this context's prototypes, which `deepEqual` needs.
  const ipcRenderer = Object.assign(new EventEmitter(), {
    invoke: async (...message: unknown[]) => invoked.push(message),
    send: (channel: string, answer: unknown) => sent.emit(channel, structuredClone(answer)),
  });
  const module = { exports: {} as Bridge };
  const requireElectron = (name: string) => {
    assert.equal(name, "electron");
    return { ipcRenderer };
  };
  // A new context has only the language's own globals, so these two are passed in. With `strings:
  // false`, `eval` and `new Function` throw.
  const globals = vm.createContext({ URL, DOMException }, { codeGeneration: { strings: false } });
  vm.compileFunction(bundle.outputFiles[0]!.text, ["module", "require"], { parsingContext: globals })(
    module,
    requireElectron,
  );
  return { bridge: module.exports, invoked, sent, ipcRenderer };
}

const { bridge, invoked, sent, ipcRenderer } = await loadBridge();

test("invokeValidated sends the trimmed arguments", async () => {
  await bridge.invokeValidated("notifications/create-direct", { title: " Hi ", tag: "t" });
  // Compared as JSON because objects made in the bridge's context have other prototypes, which
  // strict equality rejects.
  assert.equal(JSON.stringify(invoked), '[["notifications/create-direct",{"title":"Hi","tag":"t"}]]');
});

test("invokeValidated rejects invalid arguments without sending them", async () => {
  invoked.length = 0;
  await assert.rejects(bridge.invokeValidated("outgoing-call/cancel", "a".repeat(65)), {
    name: "TypeError",
    message: "Invalid IPC arguments for outgoing-call/cancel",
  });
  assert.deepEqual(invoked, []);
});

test("answerMainProcessRequests sends results and errors on the request's reply channel", async () => {
  const channel = "notifications/direct-event";
  const ask = async (requestId: string, ...args: unknown[]) => {
    // Listens before emitting, since a handler that throws at once may be answered during the
    // emit.
    const answered = once(sent, `${channel}@${requestId}`);
    ipcRenderer.emit(channel, {}, requestId, ...args);
    return (await answered)[0];
  };
  const stop = bridge.answerMainProcessRequests(channel, (id, event) => {
    if (id === "none") throw "No such notification";
    return event === "uncloneable" ? () => {} : { id, event };
  });
  assert.deepEqual(await ask("1", "n", "click"), { resolved: { id: "n", event: "click" } });
  assert.deepEqual(await ask("2", "none"), { rejected: { name: "Error", message: "No such notification" } });
  // The first `send` throws on the function, so the bridge's `catch` sends this second answer.
  assert.match((await ask("3", "n", "uncloneable")).rejected.message, /could not be cloned/);
  stop();
  assert.equal(ipcRenderer.listenerCount(channel), 0);
});
