import { type Session, session } from 'electron'

import { OCR_ORIGIN, OCR_PARTITION, OCR_SCHEME } from '../../shared/config.ts'
import { OCR_CSP, OCR_TYPES } from '../../shared/core/shellFiles.ts'
import { log } from '../core/log.ts'
import { answerWithFile } from '../core/pageFiles.ts'
import { refusePermissions } from './shellPages.ts'

/** The only addresses that the page may load: its own files and the developer tools. */
const REACHED = [`${OCR_ORIGIN}/`, 'devtools://']

/** Returns the session of the page that reads the text of captures. It can't reach the network. */
export function ocrSession(folder: string): Session {
  const reader = session.fromPartition(OCR_PARTITION)
  const pages = { scheme: OCR_SCHEME, folder, types: OCR_TYPES, policy: OCR_CSP }
  reader.protocol.handle(OCR_SCHEME, (request) => answerWithFile(request, pages))
  reader.webRequest.onBeforeRequest({ urls: ['<all_urls>'] }, ({ url }, verdict) => {
    const isAllowed = REACHED.some((start) => url.startsWith(start))
    if (!isAllowed) log.warn('lecture du texte : requête refusée')
    verdict({ cancel: !isAllowed })
  })
  refusePermissions(reader)
  reader.setDevicePermissionHandler(() => false)
  return reader
}
