import { type Session, session } from 'electron'

import { PREVIEW_SCHEME } from '../../shared/core/shellFiles.ts'
import { log } from '../core/log.ts'
import type { SessionRules } from '../previews/manager.ts'

/** Returns the session of all previews. It writes nothing to the disk. */
export const previewSession = (): Session => session.fromPartition('kivoai-preview')

/** Restricts the session to what the rules allow. Called once, before any of its pages exists. */
export async function openPreviewSession(rules: SessionRules): Promise<void> {
  const previews = previewSession()
  // Without the bypass rule, Chromium would reach this computer's own servers without the proxy.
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
