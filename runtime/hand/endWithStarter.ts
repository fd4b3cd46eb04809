// For `node --import`: whoever started this process over a channel takes it along, however that one ends.
process.once("disconnect", () => process.kill(process.pid, "SIGKILL"));
// A signal that the starter sends this way reaches whoever has taken this process's place by now.
process.on("message", (signal: NodeJS.Signals) => process.kill(process.pid, signal));
process.channel?.unref();
