import "../runtime/register.ts";

/*
 * Loaded into the application ahead of its own code (`node --import`), this makes two calls possible that no page
 * can make at will: one that comes from a frame within it, and one whose sender takes long to authorise.
 */
const { app, ipcMain } = await import("electron");
const { createValidatedIpcHandler } = await import("../src/ipc/gate.ts");

const handle = ipcMain.handle.bind(ipcMain);
ipcMain.handle = (channel, listener) =>
  handle(channel, (event, ...args) => {
    const [senderFrame] = event.sender.mainFrame.frames;
    return listener(senderFrame ? { ...event, senderFrame } : event, ...args);
  });

app.on("web-contents-created", (_event, contents) => {
  const untilNextDocument = () =>
    new Promise<boolean>((resolve) => contents.once("did-navigate", () => resolve(true)));
  const options = { mainFrameOnly: true, isAllowedSender: untilNextDocument };
  contents.ipc.handle(
    "wcv/preconnect",
    createValidatedIpcHandler("wcv/preconnect", () => {}, options),
  );
});
