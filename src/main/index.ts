import { runInstallerSwitches } from './onboarding/setupHelper.ts'
import { setupSurroundings } from './wiring/setupSurroundings.ts'

const installerCode = await runInstallerSwitches(process.argv, setupSurroundings)
if (installerCode !== undefined) process.exit(installerCode)

// Awaited here, so that Electron doesn't become ready before all of this has run.
const [{ launch }, { start }] = await Promise.all([import('./launch.ts'), import('./start.ts')])
launch(start)
