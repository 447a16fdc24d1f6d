/*
 * Reads the switches and the command line, then runs one command of the agent. Most commands read
 * or change the store, print a line and let the process end by itself. `acp` checks the account
 * and the workspace, then hands the standard streams to `serve` until the input closes. The
 * switches that affect the whole process, such as ignored signals, are applied before any command
 * starts.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { login } from './login.ts'
import { store } from './store.ts'
import { readSwitches } from './switches.ts'

/** A scripted agent in place of Kivo CLI. It speaks the whole protocol, works in a folder, and misbehaves on demand. */

const switches = readSwitches(process.argv.slice(2), process.env.KIVO_DEV_WITH)
const [command, ...args] = switches.args
/**
 * A `version:` switch wins over the version that `update` stored, and the number here is the last
 * resort.
 */
const version = switches.value('version') ?? store.version() ?? '0.7.0'

/**
 * The return type `never` tells the compiler that nothing after a call runs, so callers need no
 * `return`.
 */
function fail(code: number, ...lines: string[]): never {
  console.error(lines.join('\n'))
  process.exit(code)
}

/**
 * A pending timer keeps the event loop alive, and with it the process.
 */
function stayForEver(): void {
  setInterval(() => {}, 60_000)
}

if (switches.has('ignore-signals')) {
  // A listener, even an empty one, replaces Node's default of ending the process on the signal.
  for (const signal of ['SIGTERM', 'SIGINT', 'SIGHUP'] as const) process.on(signal, () => {})
}
if (switches.has('grandchild')) {
  const script =
    "for (const s of ['SIGTERM', 'SIGINT', 'SIGHUP']) process.on(s, () => {}); setInterval(() => {}, 60000)"
  // This process inherits the agent's streams, so a reader sees their end only when this process has ended, too.
  spawn(process.execPath, ['-e', script], { stdio: ['ignore', 'inherit', 'inherit'] }).unref()
}

async function protocolMode(): Promise<void> {
  if (!store.account(switches.has('signed-out')).signedIn) fail(1, 'KIVO_NEEDS_LOGIN login_required')
  // Without the option, `indexOf` gives -1 and this reads the first argument instead, so the value
  // counts only after the `includes` check below.
  const workspace = args[args.indexOf('--workspace') + 1] ?? ''
  if (args.includes('--workspace')) refuseForeign(workspace)
  if (switches.has('silent')) {
    // A paused stream never reports its end, so the input must flow although nobody reads it.
    await once(process.stdin.resume(), 'end')
    process.exit(0)
  }
  // Loaded here so that the short commands start without the protocol and its SDK.
  const { serve } = await import('./protocol.ts')
  await serve({
    version,
    unrestricted: args.includes('--allow-unrestricted'),
    pauseMs: switches.has('quick') ? 0 : 25,
    listsSessions: !switches.has('no-list'),
  })
  if (switches.has('hang')) stayForEver()
  else process.exit(0)
}

/** Refuses a workspace whose id begins with "autre", as if it belonged to another account. */
function refuseForeign(workspace: string): void {
  if (workspace.startsWith('autre')) fail(1, `✗ Le workspace ${workspace} n’est pas l’un des vôtres.`)
}

function whoami(): void {
  const account = store.account(switches.has('signed-out'))
  if (!switches.has('words')) {
    console.log(JSON.stringify(account))
    return
  }
  if (!account.signedIn) fail(1, 'Non connecté. Lancez « kivo login ».')
  console.log(`Connecté · ${account.email}`)
  console.log(`Workspace · ${account.workspace?.name} · ${account.workspace?.plan} · ✓ accès complet`)
}

const commands: Record<string, () => unknown> = {
  '--version': () => console.log(`Kivo CLI ${version}`),
  '--lock-unrestricted': () => console.log(`KIVO_UNRESTRICTED_LOCKED ${store.lockFolders()}`),
  whoami,
  login: () => login(switches.has('pieces')),
  logout: () => store.signOut(),
  workspace: () => {
    refuseForeign(args[1] ?? '')
    console.log('✓ Workspace choisi.')
  },
  update: () => {
    // `update:0.8.0` stores that number. `--version` shows it from the next run on, because
    // `version` is read at the start.
    const next = switches.value('update')
    if (next) store.setVersion(next)
    console.log(next ? `✓ Kivo CLI ${next} est installé.` : '✓ Kivo CLI est à jour.')
  },
  acp: protocolMode,
}

const run = commands[command ?? '']
// With `hang`, a short command doesn't run at all. `acp` is left out because `protocolMode` hangs
// only after its input has closed.
if (switches.has('hang') && command !== 'acp') stayForEver()
else if (run) await run()
else fail(2, `✗ Commande inconnue : ${command ?? ''}`, `Commandes : ${Object.keys(commands).join(', ')}`)
