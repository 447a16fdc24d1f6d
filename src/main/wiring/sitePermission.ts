/*
 * Puts the site's request for a camera or microphone to the person in a native dialog. The running
 * questions are kept in the slots by device, and the answer goes into the settings.
 */
import type { WebContents } from 'electron'

import { t } from '../../shared/texts/messages.ts'
import { log } from '../core/log.ts'
import { confirmOptions } from '../core/native.ts'
import type { MediaDevice } from '../site/siteSession.ts'
import type { Slots } from '../slots.ts'
import { askNative } from './native.ts'

/** Asks the person whether the site may use these devices, and keeps the answer. Pages that ask the same at once share it. */
export function askSitePermission(slots: Slots, devices: readonly MediaDevice[], page: WebContents): Promise<boolean> {
  const { permissionAsks } = slots
  // Order and repeats don't matter: microphone, camera, camera gives "camera+microphone", the same
  // key as camera, microphone.
  const key = [...new Set(devices)].sort().join('+')
  const running = permissionAsks.get(key)
  if (running) return running
  // Removed after a failure too, or later requests would keep getting the same rejected promise.
  const answer = ask(slots, key, devices, page).finally(() => permissionAsks.delete(key))
  permissionAsks.set(key, answer)
  return answer
}

async function ask(slots: Slots, key: string, devices: readonly MediaDevice[], page: WebContents): Promise<boolean> {
  const { lang, settings } = slots.basis
  const camera = devices.includes('camera')
  const both = camera && devices.includes('microphone')
  const question = confirmOptions(
    t(lang, both ? 'permission.micCamTitle' : camera ? 'permission.camTitle' : 'permission.micTitle'),
    t(lang, 'permission.body'),
    t(lang, 'permission.allow'),
    t(lang, 'permission.deny'),
  )
  const allowed = await askNative(slots, page, question)
  const answers = Object.fromEntries(devices.map((device) => [device, allowed]))
  // One answer covers all devices asked for. The spread keeps earlier answers for the others, so
  // allowing the camera doesn't erase the microphone's.
  settings.set('sitePermissions', { ...settings.get().sitePermissions, ...answers }, { quiet: true })
  slots.menus?.refresh()
  log.info('autorisation du site', key, allowed ? 'accordée' : 'refusée')
  return allowed
}
