/*
 * Runs small scripts as separate applications and compares what they print with the expected order
 * of quit events. Each entry of the table is joined to a common prelude, started, read to the end
 * of its output and checked for its exit status. The tests after the table stand apart because
 * they must run without the prelude's listeners or send a signal at a known moment. A process for
 * each script also means that every case begins with the quit stage at "running".
 */
import assert from "node:assert/strict";
import { suite, test } from "node:test";
import { createTestApplication, readLines, waitForOutput } from "../testApplication.ts";

/**
 * Code put in front of a script so that each quit event and window event prints one line. The
 * extra 'window-all-closed' listener raises the count to two, which keeps the default listener
 * from quitting. That event is in no expected list, because it is emitted only while nobody is
 * quitting, so seeing it means a wrong stage. `open` waits for the page to load, so a beforeunload
 * handler is in place before the script goes on. `later` gives a cancelled attempt 100 ms to
 * settle before the next one.
 */
const prelude = `
  for (const event of ["before-quit", "will-quit", "quit", "window-all-closed"]) app.on(event, () => print(event));
  process.on("exit", (code) => print("exit", code));
  const open = async (name, url = "about:blank") => {
    const window = new BrowserWindow({ title: name });
    window.on("close", () => print("close", name));
    window.on("closed", () => print("closed", name));
    await window.loadURL(url);
    return window;
  };
  const unloadBlockingPage = "data:text/html,<script>onbeforeunload = () => false</script>";
  const later = () => new Promise((resolve) => setTimeout(resolve, 100));
`;

/** Every script exits on its own: a cancelled quit is always followed by one that succeeds. */
const cases: Record<string, { script: string; lines: string[]; code?: number }> = {
  "closes each window between 'before-quit' and 'will-quit'": {
    script: `app.whenReady().then(async () => {
      await open("a");
      // The two pages may finish unloading in either order.
      (await open("b")).removeAllListeners("closed");
      app.quit();
    });`,
    lines: ["before-quit", "close a", "close b", "closed a", "will-quit", "quit", "exit 0"],
  },
  "preventing 'before-quit' keeps the windows open, and the next quit emits it again": {
    script: `
      app.once("before-quit", (event) => { event.preventDefault(); later().then(() => app.quit()); });
      app.whenReady().then(async () => { await open("a"); app.quit(); });`,
    lines: ["before-quit", "before-quit", "close a", "closed a", "will-quit", "quit", "exit 0"],
  },
  "preventing a window's 'close' cancels the quit": {
    script: `app.whenReady().then(async () => {
      const window = await open("a");
      window.once("close", (event) => event.preventDefault());
      app.quit();
      await later();
      app.quit();
    });`,
    lines: ["before-quit", "close a", "before-quit", "close a", "closed a", "will-quit", "quit", "exit 0"],
  },
  "beforeunload cancels the quit unless 'will-prevent-unload' is prevented": {
    script: `app.whenReady().then(async () => {
      const window = await open("a", unloadBlockingPage);
      window.webContents.once("will-prevent-unload", async () => {
        print("page refuses");
        await later();
        window.webContents.on("will-prevent-unload", (event) => event.preventDefault());
        // app.quit() is ignored until the first attempt has been cancelled, so keep retrying.
        for (;;) { app.quit(); await later(); }
      });
      app.quit();
    });`,
    lines: [
      ...["before-quit", "close a", "page refuses"],
      ...["before-quit", "close a", "closed a", "will-quit", "quit", "exit 0"],
    ],
  },
  "preventing 'will-quit' keeps the application running with no windows": {
    script: `
      app.once("will-quit", (event) => { event.preventDefault(); later().then(() => app.quit()); });
      app.whenReady().then(async () => { await open("a"); app.quit(); });`,
    lines: [
      ...["before-quit", "close a", "closed a", "will-quit"],
      ...["before-quit", "will-quit", "quit", "exit 0"],
    ],
  },
  "closing the last window does not quit once the default listener is removed": {
    script: `
      app.removeAllListeners("window-all-closed");
      app.whenReady().then(async () => {
        const window = await open("a");
        window.close();
        await new Promise((resolve) => window.once("closed", resolve));
        await later();
        print("still here");
        app.exit(3);
      });`,
    lines: ["close a", "closed a", "still here", "quit", "exit 3"],
    code: 3,
  },
  "app.exit() skips the cancellable events and lets the current tick finish": {
    script: `app.whenReady().then(async () => {
      const window = await open("a", unloadBlockingPage);
      app.exit(7);
      print("after exit", window.isDestroyed());
    });`,
    lines: ["closed a", "quit", "after exit true", "exit 7"],
    code: 7,
  },
  "app.exit() in a timer emits the process's 'exit' event, even if the timer is due at once": {
    script: `app.whenReady().then(() => {
      setTimeout(() => app.exit(4), 10);
      for (const start = Date.now(); Date.now() < start + 20; );
    });`,
    lines: ["quit", "exit 4"],
    code: 4,
  },
  "app.exit() before 'ready' exits immediately, without the process's 'exit' event": {
    script: `app.on("ready", () => print("ready")); app.exit(5); print("never");`,
    lines: [""],
    code: 5,
  },
  "app.quit() before 'ready' exits without emitting 'ready'": {
    script: `app.on("ready", () => print("ready")); app.quit();`,
    lines: ["before-quit", "will-quit", "quit", "exit 0"],
  },
};

// Up to four applications run at the same time; they share no quit state, since each has its own
// process.
suite("Quitting", { concurrency: 4 }, () => {
  // A case without `code` expects exit code 0. Only the scripts that call `app.exit` with another
  // number set it.
  for (const [name, { script, lines, code = 0 }] of Object.entries(cases)) {
    test(name, async (context) => {
      const run = createTestApplication(context, prelude + script).start();
      // Compared as a whole list, so a missing, repeated or misplaced event fails as well. A
      // script that prints nothing is expected as `[""]`, one empty line, not as an empty list.
      assert.deepEqual(await readLines(run), lines);
      // `signal: null` means that the process ended through its own exit and was not killed.
      assert.deepEqual(await run.exit, { code, signal: null });
    });
  }

  // Leaves out the prelude, whose own 'window-all-closed' listener would stop the default one from
  // quitting. Here the count is 1, so the default listener calls `quit()`, which finds no open
  // window and goes straight on to 'will-quit'.
  test("the default 'window-all-closed' listener quits", async (context) => {
    const script = `app.whenReady().then(() => { new BrowserWindow().close(); }); process.on("exit", () => print("exit"));`;
    assert.deepEqual(await readLines(createTestApplication(context, script).start()), ["exit"]);
  });

  for (const signal of ["SIGINT", "SIGTERM"] as const) {
    test(`${signal} runs the normal quit sequence`, async (context) => {
      const script = `${prelude} app.whenReady().then(async () => { await open("a"); print("open"); });`;
      const run = createTestApplication(context, script).start();
      // The script prints "open" after its page has loaded, so the signal arrives with a window to
      // close and with the prelude's listeners attached.
      await waitForOutput(run, "open");
      run.process.kill(signal);
      // After the script's own "open", this is the order that `app.quit()` gives with one window.
      // A process killed by the signal would print none of it.
      const expected = ["open", "before-quit", "close a", "closed a", "will-quit", "quit", "exit 0"];
      assert.deepEqual(await readLines(run), expected);
    });
  }

  // The listener refuses every quit, so the stage stays at "running" and the first signal cannot
  // end the application.
  test("a second Ctrl+C exits immediately when the quit was prevented", async (context) => {
    const script = `app.on("before-quit", (event) => { event.preventDefault(); print("no"); }); print("here");
      app.whenReady().then(() => { new BrowserWindow(); });`;
    const run = createTestApplication(context, script).start();
    // "here" is printed after the listener is attached, so the first signal is certain to meet the
    // refusal.
    await waitForOutput(run, "here");
    run.process.kill("SIGINT");
    // Waiting for "no" proves that the first signal has been handled, so the next one counts as
    // the second.
    await waitForOutput(run, "no");
    run.process.kill("SIGINT");
    // 130 is 128 plus 2, the number of SIGINT, as shells report it. The signal is null because the
    // process exits with that code itself.
    assert.deepEqual(await run.exit, { code: 130, signal: null });
  });
});
