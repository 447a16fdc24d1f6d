import { app } from 'electron'

import { log } from '../core/log.ts'
import type { Basis, Slots } from '../slots.ts'
import { FolderTrust, migrateRecentFolders, reducedTrustNotice } from '../trust/folderTrust.ts'

/** A place that the system does not know is left out. */
function systemFolder(name: 'home' | 'desktop' | 'documents' | 'downloads'): string | undefined {
  try {
    return app.getPath(name)
  } catch {
    return undefined
  }
}

export function createFolderTrust({ dataFolder, settings }: Basis): FolderTrust {
  const { OneDrive, OneDriveConsumer, OneDriveCommercial } = process.env
  const others = [
    systemFolder('desktop'),
    systemFolder('documents'),
    systemFolder('downloads'),
    OneDrive,
    OneDriveConsumer,
    OneDriveCommercial,
  ]
  const trust = new FolderTrust({
    dir: dataFolder,
    broad: { home: systemFolder('home'), others: others.filter((folder) => folder !== undefined) },
  })
  const { codeFolders } = settings.get()
  const taken = migrateRecentFolders(
    trust,
    {
      migrated: () => settings.get().codeTrustMigrated,
      markMigrated: () => settings.set('codeTrustMigrated', true, { quiet: true }),
    },
    codeFolders.map(({ path }) => path),
  )
  if (taken.length > 0) log.info('confiance des dossiers : dossiers récents repris', taken.length)
  return trust
}

const NOTICE_AFTER_MS = 3000
const NOTICE_MS = 60_000

/** Tells the person, soon after they first see the application, that broad folders are trusted no further than themselves. */
export function tellReducedTrust(slots: Slots): void {
  const { lang, settings } = slots.basis
  const reduced = slots.folderTrust.takeReduced()
  const win = slots.windows.current()?.win
  if (reduced.length === 0 || !win) return
  const tell = () => {
    const { title, body, short } = reducedTrustNotice(lang, reduced)
    if (settings.get().notifications) slots.notifications.notice({ title, body })
    for (const window of slots.windows.all) window.showNotice(short, NOTICE_MS)
  }
  const tellSoon = () => void setTimeout(tell, NOTICE_AFTER_MS)
  if (win.isVisible()) tellSoon()
  else win.once('show', tellSoon)
}
