/**
 * Runs an Electron application on an installed Chromium: `node runtime/launch.ts dist/main/index.js [arguments]`. From
 * here on, `electron` means `runtime/index.ts`, for the application and for the packages that it uses.
 */
import { enableCompileCache, registerHooks } from 'node:module'
import { join, resolve } from 'node:path'
import { pathToFileURL } from 'node:url'
import { isPackaged } from './system.ts'

const [node = process.execPath, , main, ...args] = process.argv
if (!main) {
  console.error('Usage: node runtime/launch.ts MAIN_FILE [arguments]')
  process.exit(2)
}
// With this cache, the next start doesn't compile everything again.
enableCompileCache()
const file = resolve(main)
const platform = pathToFileURL(join(import.meta.dirname, 'index.ts')).href

registerHooks({
  resolve: (specifier, context, next) =>
    specifier === 'electron'
      ? { url: platform, format: 'module-typescript', shortCircuit: true }
      : next(specifier, context),
})

// As in Electron, the main file is the first argument unless the application is installed.
process.argv = isPackaged() ? [node, ...args] : [node, file, ...args]

if (process.send) {
  const { attendParent } = await import('./desk/attend.ts')
  attendParent()
}
const { start } = await import('./start.ts')
await start(file)
