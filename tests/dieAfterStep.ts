// For `--import`: the process is killed as soon as it logs that the step in DIE_AFTER_STEP is done.
const { log, warn } = console;

const dyingAfter =
  (print: typeof log) =>
  (...values: unknown[]) => {
    if (values.join(" ").includes(`"${process.env.DIE_AFTER_STEP}" took`))
      process.kill(process.pid, "SIGKILL");
    print(...values);
  };

console.log = dyingAfter(log);
console.warn = dyingAfter(warn);
