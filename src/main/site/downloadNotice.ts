import { basename } from 'node:path'

import { mustNotOpenDownload } from '../../shared/documents/files.ts'
import type { Lang } from '../../shared/texts/language.ts'
import { t } from '../../shared/texts/messages.ts'
import { log } from '../core/log.ts'
import type { AppNotice } from './notifications.ts'

interface System {
  /** Resolves to the reason for a failure, or to "". */
  openPath(path: string): Promise<string>
  showItemInFolder(path: string): void
}

/** Returns the notice for a finished download. Its buttons open the file or its folder; a program's only the folder. */
export function doneNotice(lang: Lang, file: string, system: System): AppNotice {
  const show = { text: t(lang, 'download.showInFolder'), run: () => system.showItemInFolder(file) }
  const open = {
    text: t(lang, 'download.open'),
    run: async () => {
      const refusal = await system.openPath(file)
      if (refusal) log.warn('téléchargement : ouverture en échec', refusal)
    },
  }
  return {
    title: t(lang, 'download.done'),
    body: t(lang, 'download.doneBody', { name: basename(file) }),
    onClick: show.run,
    actions: mustNotOpenDownload(file) ? [show] : [open, show],
  }
}

export function failedNotice(lang: Lang, name: string): AppNotice {
  return { title: t(lang, 'download.failed'), body: t(lang, 'download.doneBody', { name }) }
}
