/**
 * Starts the application with a development site and agent. It runs on Electron if its program and a display exist,
 * otherwise on an installed Chromium. `--screenshot FILE` waits for the site's page, takes a picture and quits. All
 * other arguments go to the application.
 */
import { type ChildProcess, spawn } from 'node:child_process'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { devEnvironment } from '../dev/environment.ts'
import { drawInvoice, INVOICE } from '../dev/invoice.ts'
import { type DevSite, startSite } from '../dev/site/server.ts'
import { Running } from '../runtime/control.ts'
import { hasDisplay, systemLanguages } from '../runtime/system.ts'
import { build } from './build.ts'
import { electronProgram, sandboxArgs } from './electronProgram.ts'

const root = join(import.meta.dirname, '..')
/** A fixed port, because the browser stores the person's conversations by the site's address. */
const SITE_PORT = 5173

function exitOf(child: ChildProcess): Promise<number> {
  return new Promise((settle) => {
    child.once('error', () => settle(1))
    child.once('close', (code) => settle(code ?? 1))
  })
}

async function runOnElectron(program: string, args: string[], env: Record<string, string>): Promise<number> {
  const child = spawn(program, [root, ...sandboxArgs(), ...args], { stdio: 'inherit', env: { ...process.env, ...env } })
  for (const signal of ['SIGINT', 'SIGTERM'] as const) process.on(signal, () => child.kill(signal))
  return exitOf(child)
}

/** Shows the desk in its own window. Closing the window ends the application, as at the end of a session. */
async function showDesk(kivo: Running, address: string): Promise<void> {
  const profile = mkdtempSync(join(tmpdir(), 'kivo-desk-'))
  const args = [
    `--app=${address}#window`,
    `--user-data-dir=${profile}`,
    '--no-first-run',
    '--window-size=1440,980',
    `--accept-lang=${systemLanguages().join()}`,
  ]
  // The second switch hides the warning about the first one.
  if (process.getuid?.() === 0) args.push('--no-sandbox', '--test-type')
  const window = spawn('chromium', args, { stdio: 'ignore' })
  const closed = exitOf(window)
  await Promise.race([kivo.ended, closed])
  window.kill()
  await closed
  rmSync(profile, { recursive: true, force: true })
  await kivo.kill()
}

/** Opens a window of another program, so that a screenshot has something to show and to hide. */
async function layInvoice(kivo: Running): Promise<void> {
  const folder = mkdtempSync(join(tmpdir(), 'kivo-invoice-'))
  const file = join(folder, 'invoice.png')
  const language = systemLanguages()[0]?.startsWith('fr') ? 'fr' : 'en'
  writeFileSync(file, drawInvoice(language))
  await kivo.system.openOther(language === 'fr' ? 'Facture' : 'Invoice', file, { x: 30, y: 24, ...INVOICE })
  rmSync(folder, { recursive: true })
}

async function runOnChromium(args: string[], env: Record<string, string>): Promise<number> {
  // The desk shows tray icons, but the application can't detect that, because there is no session bus.
  const kivo = new Running({ args, env: { ...env, KIVOAI_DESKTOP_TRAY: '1' }, shown: true })
  for (const signal of ['SIGINT', 'SIGTERM'] as const) process.on(signal, () => void kivo.kill())
  await kivo.begin()
  await layInvoice(kivo).catch((error) => console.error(error))
  const address = await kivo.address().catch(() => undefined)
  if (address && hasDisplay()) await showDesk(kivo, address)
  else if (address) {
    console.log(`Kivo Desktop runs. Open it in a browser on this computer: ${address}`)
    console.log('A closed tab ends nothing: the same address opens it again. Ctrl+C ends Kivo Desktop.')
  }
  const code = await kivo.ended
  const { instead } = kivo
  if (instead !== undefined) console.log(`Kivo Desktop runs already${instead && `. It is here: ${instead}`}`)
  return code
}

/** Starts a separate instance with its own data, so that a running one and the person's data stay unchanged. */
async function takeScreenshot(file: string, args: string[], env: Record<string, string>): Promise<number> {
  const config = mkdtempSync(join(tmpdir(), 'kivo-start-'))
  // In a test, no window opens by itself over the picture.
  const kivo = new Running({ args, env: { ...env, KIVOAI_DESKTOP_TEST: '1' }, config })
  try {
    await kivo.begin()
    await kivo.find({ role: 'textbox' })
    await kivo.picture(file)
    return await kivo.quit()
  } catch (error) {
    console.error(`${error instanceof Error ? error.message : error}\n${kivo.log}`)
    return 1
  } finally {
    await kivo.kill()
    rmSync(config, { recursive: true, force: true })
  }
}

async function main(): Promise<number> {
  const args = process.argv.slice(2)
  const at = args.indexOf('--screenshot')
  const [, picture] = at < 0 ? [] : args.splice(at, 2)
  if (at >= 0 && !picture) {
    console.error('--screenshot needs the name of a file.')
    return 2
  }
  await build()
  const site: DevSite = await (picture ? startSite() : startSite({ port: SITE_PORT }).catch(() => startSite()))
  // If the environment sets no language, the application uses the one of the browser that showed it last.
  const env = { ...devEnvironment(site), KIVO_DEV_LANGUAGE: systemLanguages()[0] ?? '' }
  try {
    if (picture) return await takeScreenshot(resolve(picture), args, env)
    const electron = hasDisplay() ? await electronProgram(join(root, 'node_modules', 'electron')) : undefined
    if (electron) return await runOnElectron(electron, args, env)
    return await runOnChromium(args, env)
  } finally {
    await site.close()
  }
}

process.exit(await main())
