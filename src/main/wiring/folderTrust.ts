import { app } from 'electron'

import type { AppContext } from '../application.ts'
import type { FolderTrustOptions } from '../trust/folderTrust.ts'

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
