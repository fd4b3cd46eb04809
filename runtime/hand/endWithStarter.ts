// For `node --import`: whoever started this process over a channel takes it along, however that one ends.
process.once("disconnect", () => process.kill(process.pid, "SIGKILL"));
process.channel?.unref();
