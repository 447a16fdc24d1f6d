import { app } from 'electron'

import type { AppContext, Application } from '../application.ts'
import { askTrustShown, type FolderTrustOptions } from '../trust/folderTrust.ts'

/** Returns one of the system's folders for the person, or nothing when the system doesn't know it. */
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
 * Asks the person whether they trust a folder, unless they already do. Returns true if it is trusted afterwards. If the
 * question ends without an answer, calls `unanswered` and returns false.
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
