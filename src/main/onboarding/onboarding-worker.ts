import { messageOf } from '../../shared/core/messageOf.ts'
import { failed, isRequest, runSetupAction, type SetupResult, setupContext } from './setupActions.ts'

/** The install worker: a process that handles one request, because an installation would block the application. */

/** How long the process waits before it exits, so that the answer is sent. */
const EXIT_AFTER_MS = 50

function answer(request: unknown): SetupResult {
  if (!isRequest(request)) return failed('Demande invalide.')
  try {
    return runSetupAction(request.action, setupContext(request))
  } catch (error) {
    return failed(messageOf(error))
  }
}

process.parentPort.once('message', ({ data }) => {
  process.parentPort.postMessage(answer(data))
  setTimeout(() => process.exit(0), EXIT_AFTER_MS)
})
