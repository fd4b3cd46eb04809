// Loaded with `node --import`. Kills this process and its process group when the IPC channel to the parent
// closes, however the parent exits.
const group = process.platform === "win32" ? process.pid : 0;
process.once("disconnect", () => process.kill(group, "SIGKILL"));
// The parent sends signals over IPC because a relaunched process inherits the channel but has a new pid.
process.on("message", (signal: NodeJS.Signals) => process.kill(process.pid, signal));
process.channel?.unref();
