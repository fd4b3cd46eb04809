// For `--import`: with CHANGE_DELAY="10000:200", the main process's timers of ten seconds take a fifth of one.
const [usual, changed] = process.env.CHANGE_DELAY!.split(":").map(Number);

globalThis.setTimeout = new Proxy(setTimeout, {
  apply: (start, _this, [run, delay, ...values]) => start(run, delay === usual ? changed : delay, ...values),
});
