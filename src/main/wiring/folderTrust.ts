import { app } from 'electron'

import type { AppContext, Application } from '../application.ts'
import { askTrustShown, type FolderTrustOptions } from '../trust/folderTrust.ts'

/** A place that the system does not know is left out. */
function systemFolder(name: 'home' | 'desktop' | 'documents' | 'downloads'): string | undefined {
  try {
    return app.getPath(name)
  } catch {
    return undefined
  }
}

export function folderTrustOptions({ dataFolder }: AppContext): FolderTrustOptions {
  const { OneDrive, OneDriveConsumer, OneDriveCommercial } = process.env
  const others = [
    systemFolder('desktop'),
    systemFolder('documents'),
    systemFolder('downloads'),
    OneDrive,
    OneDriveConsumer,
    OneDriveCommercial,
  ]
  return {
    dir: dataFolder,
    broad: { home: systemFolder('home'), others: others.filter((folder) => folder !== undefined) },
  }
}

/**
 * Asks the person whether they trust a folder, unless they do already. Says whether it is trusted then. `unanswered` is
 * called when it is not because the question ended without an answer.
 */
export function askTrust(
  { approvals, folderTrust }: Application,
  { owner, connId, folder }: { owner: number; connId: string; folder: string },
  unanswered?: () => void,
): Promise<boolean> {
  return askTrustShown(folderTrust, folder, (shown) =>
    approvals.trust(
      {
        owner,
        connId,
        folder: shown.folder,
        outside: shown.outside,
        blocked: shown.blocked,
        broad: folderTrust.onlyItself(shown.folder),
      },
      unanswered,
    ),
  )
}
