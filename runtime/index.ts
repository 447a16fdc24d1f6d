// biome-ignore-all lint/performance/noBarrelFile: this file is the package `electron` for the application.
export { app } from './app.ts'
export { ipcMain } from './messages.ts'
export { nativeTheme } from './native-theme.ts'
export { protocol } from './protocol.ts'
export { session } from './session.ts'
export { View, WebContentsView } from './views.ts'
export { webContents } from './web-contents.ts'
export { BaseWindow, BrowserWindow } from './windows.ts'
