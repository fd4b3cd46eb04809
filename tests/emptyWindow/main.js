const { app, BrowserWindow } = require("electron");

// Shown once painted, as Zorbel's is: what is left of the difference is Zorbel's own.
app.whenReady().then(() => {
  const window = new BrowserWindow({ show: false });
  window.once("ready-to-show", () => {
    window.show();
    console.log("The window is shown");
  });
  window.loadURL("about:blank");
});
