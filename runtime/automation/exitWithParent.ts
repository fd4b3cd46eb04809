// For `node --import`: whoever started this process over a channel takes it along, however that one ends, and with
// it whatever it has started in its group.
const group = process.platform === "win32" ? process.pid : 0;
process.once("disconnect", () => process.kill(group, "SIGKILL"));
// A signal that the starter sends this way reaches whoever has taken this process's place by now.
process.on("message", (signal: NodeJS.Signals) => process.kill(process.pid, signal));
process.channel?.unref();
