/**
 * Gives the window's page one function, `ask`, which passes a channel and its arguments to
 * `ipcRenderer.invoke` and returns the promise of the answer.
 */
const { contextBridge, ipcRenderer } = require("electron");

contextBridge.exposeInMainWorld("ask", (...request) => ipcRenderer.invoke(...request));
