import { basename } from 'node:path'

import { mustNotOpenDownload } from '../../shared/documents/files.ts'
import type { Lang } from '../../shared/texts/language.ts'
import { t } from '../../shared/texts/messages.ts'
import { log } from '../core/log.ts'
import type { AppNotice } from './notifications.ts'

interface System {
  /** Gives why not, or "". */
  openPath(path: string): Promise<string>
  showItemInFolder(path: string): void
}

/** Tells that a file has come, and leads to it. A program can only be shown. */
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
