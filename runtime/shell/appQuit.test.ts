/*
 * Checks in which order an application quits and how its process ends. Each test starts an
 * application from script text that prints a line for what happens, then compares the printed
 * lines, the exit code or both. A table holds the cases that run without outside help. The tests
 * after it cover the default listener, which needs a script without the shared prelude, and
 * signals, which have to be sent at a known moment.
 */
import assert from "node:assert/strict";
import { suite, test } from "node:test";
import { createTestApplication, hear, readLines } from "./testApplication.ts";

/**
 * Put in front of the scripts in the table, which share its scope and so can use `open`,
 * `stubbornPage` and `later`. It reports "window-all-closed" although no case expects that line,
 * so an unexpected event makes the comparison fail. The handler in `stubbornPage` returns a value
 * other than null, which asks the browser not to leave the page.
 */
const announce = `
  for (const event of ["before-quit", "will-quit", "quit", "window-all-closed"]) app.on(event, () => say(event));
  process.on("exit", (code) => say("exit", code));
  const open = async (name, url = "about:blank") => {
    const window = new BrowserWindow({ title: name });
    window.on("close", () => say("close", name));
    window.on("closed", () => say("closed", name));
    await window.loadURL(url);
    return window;
  };
  const stubbornPage = "data:text/html,<script>onbeforeunload = () => false</script>";
  const later = () => new Promise((resolve) => setTimeout(resolve, 100));
`;

/** Each ends by itself; a veto is always followed by an attempt that succeeds. */
const cases: Record<string, { script: string; lines: string[]; code?: number }> = {
  "windows are asked one by one, then the application": {
    script: `app.whenReady().then(async () => {
      await open("a");
      // Which page is done first is open.
      (await open("b")).removeAllListeners("closed");
      app.quit();
    });`,
    lines: ["before-quit", "close a", "close b", "closed a", "will-quit", "quit", "exit 0"],
  },
  "a veto of 'before-quit' leaves the windows alone, and the next attempt asks again": {
    script: `
      app.once("before-quit", (event) => { event.preventDefault(); later().then(() => app.quit()); });
      app.whenReady().then(async () => { await open("a"); app.quit(); });`,
    lines: ["before-quit", "before-quit", "close a", "closed a", "will-quit", "quit", "exit 0"],
  },
  "a window that stays ends the attempt": {
    script: `app.whenReady().then(async () => {
      const window = await open("a");
      window.once("close", (event) => event.preventDefault());
      app.quit();
      await later();
      app.quit();
    });`,
    lines: ["before-quit", "close a", "before-quit", "close a", "closed a", "will-quit", "quit", "exit 0"],
  },
  "a page that refuses to be left ends the attempt, unless the application overrules it": {
    script: `app.whenReady().then(async () => {
      const window = await open("a", stubbornPage);
      window.webContents.once("will-prevent-unload", async () => {
        say("page refuses");
        await later();
        window.webContents.on("will-prevent-unload", (event) => event.preventDefault());
        // Until the refusal has arrived, the first attempt is still under way.
        for (;;) { app.quit(); await later(); }
      });
      app.quit();
    });`,
    lines: [
      ...["before-quit", "close a", "page refuses"],
      ...["before-quit", "close a", "closed a", "will-quit", "quit", "exit 0"],
    ],
  },
  "a veto of 'will-quit' leaves an application without windows": {
    script: `
      app.once("will-quit", (event) => { event.preventDefault(); later().then(() => app.quit()); });
      app.whenReady().then(async () => { await open("a"); app.quit(); });`,
    lines: [
      ...["before-quit", "close a", "closed a", "will-quit"],
      ...["before-quit", "will-quit", "quit", "exit 0"],
    ],
  },
  "closing the last window quits when nobody listens for it": {
    script: `
      app.removeAllListeners("window-all-closed");
      app.whenReady().then(async () => {
        const window = await open("a");
        window.close();
        await new Promise((resolve) => window.once("closed", resolve));
        await later();
        say("still here");
        app.exit(3);
      });`,
    lines: ["close a", "closed a", "still here", "quit", "exit 3"],
    code: 3,
  },
  "exit asks nobody, and what follows in the same turn still happens": {
    script: `app.whenReady().then(async () => {
      const window = await open("a", stubbornPage);
      app.exit(7);
      say("after exit", window.isDestroyed());
    });`,
    lines: ["closed a", "quit", "after exit true", "exit 7"],
    code: 7,
  },
  "exit before 'ready' ends the process at once": {
    script: `app.on("ready", () => say("ready")); app.exit(5); say("never");`,
    lines: ["exit 5"],
    code: 5,
  },
  "quitting before 'ready' opens nothing": {
    script: `app.on("ready", () => say("ready")); app.quit();`,
    lines: ["before-quit", "will-quit", "quit", "exit 0"],
  },
};

// Up to four tests run at once. They do not disturb each other's output, because each reads the
// lines of the application it started itself.
suite("Quitting", { concurrency: 4 }, () => {
  for (const [name, { script, lines, code = 0 }] of Object.entries(cases)) {
    test(name, async (context) => {
      const run = createTestApplication(context, announce + script).start();
      // Compares the complete list, so an extra line fails as much as a missing or misplaced one.
      // This is how the case that exits before 'ready' proves that `say("never")` is not reached.
      assert.deepEqual(await readLines(run), lines);
      // Cases without a `code` must end with 0. A null `signal` means that the process exited by
      // itself and was not killed.
      assert.deepEqual(await run.exit, { code, signal: null });
    });
  }

  test("the default listener for the last window quits", async (context) => {
    // Leaves out `announce`, because its own "window-all-closed" listener would take part in the
    // outcome. With the default listener in place, closing the window ends the process, whereas
    // the case that removes all listeners stays alive until it calls `app.exit(3)`.
    const script = `app.whenReady().then(() => { new BrowserWindow().close(); }); process.on("exit", () => say("exit"));`;
    assert.deepEqual(await readLines(createTestApplication(context, script).start()), ["exit"]);
  });

  for (const signal of ["SIGINT", "SIGTERM"] as const) {
    test(`${signal} quits as a user does`, async (context) => {
      const script = `${announce} app.whenReady().then(async () => { await open("a"); say("open"); });`;
      const run = createTestApplication(context, script).start();
      // The signal must not come before the window is open, or the "close a" and "closed a" lines
      // would be missing.
      await hear(run, "open");
      run.process.kill(signal);
      // "open" is expected again although `hear` has already waited for it, since `readLines`
      // returns the output from the start. The final "exit 0" shows that the signal led to a
      // regular quit.
      const expected = ["open", "before-quit", "close a", "closed a", "will-quit", "quit", "exit 0"];
      assert.deepEqual(await readLines(run), expected);
    });
  }

  test("a second Ctrl+C ends at once what refuses to quit", async (context) => {
    // Vetoes each attempt, so a regular quit cannot succeed here. "here" is printed as soon as the
    // listener is in place, without waiting for 'ready'.
    const script = `app.on("before-quit", (event) => { event.preventDefault(); say("no"); }); say("here");
      app.whenReady().then(() => { new BrowserWindow(); });`;
    const run = createTestApplication(context, script).start();
    await hear(run, "here");
    run.process.kill("SIGINT");
    // Waiting for the veto makes sure that the first signal has been handled, so the next one
    // counts as the second.
    await hear(run, "no");
    run.process.kill("SIGINT");
    // 130 is the shell convention for an end by Ctrl+C: 128 plus 2, the number of SIGINT. The
    // process exits with that code itself, so `signal` is null.
    assert.deepEqual(await run.exit, { code: 130, signal: null });
  });
});
