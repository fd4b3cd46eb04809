const path = require("node:path");
const { app, BrowserWindow, ipcMain, WebContentsView } = require("electron");

// The least that shows pages as tabs when the window's own page asks for it: what takes longer is Zorbel's own.
app.whenReady().then(() => {
  const window = new BrowserWindow({ webPreferences: { preload: path.join(__dirname, "bridge.js") } });
  const views = [];
  const show = (index) => {
    for (const view of views) view.setVisible(view === views.at(index));
  };
  ipcMain.handle("show", (_event, index) => show(index));
  ipcMain.handle("open", (_event, url) => {
    const view = new WebContentsView({ webPreferences: { partition: "persist:workspace" } });
    views.push(view);
    window.contentView.addChildView(view);
    view.setBounds({ ...window.getContentBounds(), x: 0, y: 0 });
    show(-1);
    view.webContents.loadURL(url);
  });
  ipcMain.handle("close", () => {
    const view = views.pop();
    window.contentView.removeChildView(view);
    view.webContents.close();
  });
  window.loadURL("data:text/html,<title>Bare views</title>");
});
