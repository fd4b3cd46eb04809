import "../runtime/register.ts";

/*
 * Loaded into the application ahead of its own code (`node --import`), this prints everything that the main
 * process sends to a page or answers it.
 */
const { app, ipcMain } = await import("electron");

function tell(channel: string, ...values: unknown[]): void {
  console.log(`A page received ${channel}: ${JSON.stringify(values)}`);
}

app.on("web-contents-created", (_event, contents) => {
  const send = contents.send.bind(contents);
  contents.send = (channel, ...values) => {
    tell(channel, ...values);
    send(channel, ...values);
  };
});

const handle = ipcMain.handle.bind(ipcMain);
ipcMain.handle = (channel, listener) =>
  handle(channel, async (...call) => {
    const reply = await listener(...call);
    tell(channel, reply);
    return reply;
  });
