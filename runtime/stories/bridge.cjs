/**
 * Preload script that gives a page functions for the bridge's different cases: calls, failures,
 * callbacks and nested objects. At the end it reports its process and address to the main process.
 */
const { contextBridge, ipcRenderer } = require('electron')

contextBridge.executeInMainWorld({
  func: (factor) => {
    // Runs in the page's own world, before its first script.
    window.early = { factor }
  },
  args: [21],
})
contextBridge.exposeInMainWorld('kivo', {
  ask: (...args) => ipcRenderer.invoke('ask', ...args),
  missing: () => ipcRenderer.invoke('missing'),
  // Drops the event, so the page's listener receives only the sent values.
  onPush: (listener) => ipcRenderer.on('push', (_event, ...args) => listener(...args)),
  fail: () => {
    throw new RangeError('too far')
  },
  nested: { twice: (work) => work(work(1)), later: async () => new Date(0) },
})
ipcRenderer.send('started', {
  argument: process.argv.at(-1),
  address: location.href,
  origin: location.origin,
  isMainFrame: process.isMainFrame,
})
