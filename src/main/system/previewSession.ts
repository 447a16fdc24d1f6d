import { type Session, session } from 'electron'

import { PREVIEW_SCHEME } from '../../shared/core/shellFiles.ts'
import { log } from '../core/log.ts'
import type { SessionRules } from '../previews/manager.ts'

/** The session of all previews. Nothing of it is written to the disk. */
export const previewSession = (): Session => session.fromPartition('kivoai-preview')

/** Closes it to everything that the rules do not let pass. Called once, before any page of it exists. */
export async function openPreviewSession(rules: SessionRules): Promise<void> {
  const previews = previewSession()
  // Without the second rule a browser goes to its own computer directly.
  await previews.setProxy({
    proxyRules: `socks5://127.0.0.1:${rules.relayPort}`,
    proxyBypassRules: '<-loopback>',
  })
  previews.setPermissionRequestHandler((_contents, permission, answer, { requestingUrl }) =>
    answer(rules.grants(permission, requestingUrl)),
  )
  previews.setPermissionCheckHandler((_contents, permission, origin) => rules.grants(permission, origin))
  previews.setDevicePermissionHandler(() => false)
  previews.setDisplayMediaRequestHandler((_request, answer) => answer(null))
  previews.on('will-download', (event, _item, contents) => {
    event.preventDefault()
    rules.onDownload(contents?.id)
    log.info('aperçu : téléchargement refusé')
  })
  const urls = ['http://*/*', 'https://*/*', 'ws://*/*', 'wss://*/*']
  previews.webRequest.onBeforeRequest({ urls }, ({ url, webContentsId, resourceType }, answer) => {
    const isFrame = resourceType === 'mainFrame' || resourceType === 'subFrame'
    rules.refuses({ url, page: webContentsId, isFrame }).then(
      (cancel) => answer({ cancel }),
      () => answer({ cancel: true }),
    )
  })
  previews.protocol.handle(PREVIEW_SCHEME, (request) => rules.serve(request))
}
