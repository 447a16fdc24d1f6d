import { writeSync } from 'node:fs'

/**
 * The switches with which the application's installer runs this executable. They are handled while the main script
 * loads, before there is any window, lock or log. So this file must not import Electron or anything slow.
 */

const SETUP_ARG = '--kivoai-setup='
export const SETUP_ACTIONS = ['install-kivo-cli', 'upgrade-kivo-cli'] as const
export type SetupAction = (typeof SETUP_ACTIONS)[number]

const EXPLORER_MENU_SETUP_ON = `${SETUP_ARG}explorer-menu-on`
const EXPLORER_MENU_SETUP_OFF = `${SETUP_ARG}explorer-menu-off`

const EXIT_INVALID = 2
const EXIT_FAILED = 30

const setupArguments = (argv: readonly string[]) => argv.filter((argument) => argument.startsWith(SETUP_ARG))

/** Returns "invalid" also when there are several switches, because the installer asks for one thing at a time. */
export function setupActionFromArgv(argv: readonly string[]): SetupAction | 'invalid' | undefined {
  const [first, ...others] = setupArguments(argv)
  if (first === undefined) return undefined
  if (others.length > 0) return 'invalid'
  return SETUP_ACTIONS.find((action) => first === SETUP_ARG + action) ?? 'invalid'
}

export function explorerMenuSetupAction(argv: readonly string[]): 'on' | 'off' | undefined {
  const [first, ...others] = setupArguments(argv)
  if (others.length > 0) return undefined
  if (first === EXPLORER_MENU_SETUP_ON) return 'on'
  return first === EXPLORER_MENU_SETUP_OFF ? 'off' : undefined
}

/** What Electron knows about this process. */
export interface SetupSurroundings {
  readonly packaged: boolean
  readonly resourcesPath: string
  readonly appPath: string
  /** Adds or removes the entries in the Windows Explorer. Returns the exit code. */
  explorerMenu(on: boolean): Promise<number>
}

/** Does what the installer asked for and returns the exit code. Returns nothing at an ordinary start. */
export async function runInstallerSwitches(
  argv: readonly string[],
  surroundings: () => SetupSurroundings,
): Promise<number | undefined> {
  const entries = explorerMenuSetupAction(argv)
  const action = setupActionFromArgv(argv)
  if (action === undefined) return undefined
  try {
    if (entries) return await surroundings().explorerMenu(entries === 'on')
    return action === 'invalid' ? EXIT_INVALID : await setUp(action, surroundings())
  } catch {
    return EXIT_FAILED
  }
}

async function setUp(action: SetupAction, { packaged, resourcesPath, appPath }: SetupSurroundings): Promise<number> {
  const { bundleDirFor, exitCodeFor, runSetupAction, setupContext } = await import('./setupActions.ts')
  const bundleDir = bundleDirFor(packaged, resourcesPath, appPath, process.platform)
  const result = runSetupAction(action, setupContext({ bundleDir, packaged }))
  const code = exitCodeFor(result)
  try {
    // Written synchronously, because the process exits next.
    writeSync(1, `${JSON.stringify(result)}\n`)
  } catch {}
  return code
}
