import { shell } from 'electron'

import { externalUrl } from '../../shared/site/urls.ts'
import { log, safeUrl } from '../core/log.ts'

/** Hands a web or mail address to the system; the one way for an address to leave the application. */
export function openExternal(address: string): void {
  const url = externalUrl(address)
  if (url) shell.openExternal(url).catch((error) => log.warn('ouverture du navigateur en échec', error))
  else log.warn('lien externe refusé', safeUrl(address))
}
