/** Installs the release in `STORY_RELEASE` with the install worker of the application in `STORY_APP`. */
import { app } from 'electron'
import { appPaths } from '../../src/main/core/paths.ts'
import { InstallQueue } from '../../src/main/onboarding/installQueue.ts'
import { installQueueDeps } from '../../src/main/wiring/installQueue.ts'

const { STORY_APP = '', STORY_RELEASE = '' } = process.env

app.whenReady().then(async () => {
  const deps = installQueueDeps({ installed: true, paths: appPaths(STORY_APP) })
  const queue = new InstallQueue(deps)
  // Both are requested before either is awaited, so the queue has to put them in order. The second
  // finds 1.2.3 already installed.
  const results = [queue.setup('install-kivo-cli', STORY_RELEASE), queue.setup('upgrade-kivo-cli', STORY_RELEASE)]
  console.log(JSON.stringify(await Promise.all(results)))

  const worker = deps.startWorker()
  worker.once('message', (answer) => console.log(JSON.stringify(answer)))
  worker.once('exit', () => app.exit())
  const request = { action: 'install-kivo-cli', bundleDir: STORY_RELEASE, packaged: 'yes' }
  // `Reflect.apply` accepts arguments that the type of `postMessage` could forbid. `packaged` is a
  // text here, and the test expects a refusal.
  Reflect.apply(worker.postMessage, worker, [request])
})
