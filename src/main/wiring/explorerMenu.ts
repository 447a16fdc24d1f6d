import { app } from 'electron'
import { log } from '../core/log.ts'
import type { Slots } from '../slots.ts'
import { ExplorerMenu, explorerMenuAvailable, regPort } from '../system/explorerMenu.ts'

/** So long after the start that it slows nothing down. */
const SYNC_AFTER_MS = 3000

/** Builds the entries of the Windows Explorer where there can be any, and makes them current a moment later. */
export function addExplorerMenu(slots: Slots): void {
  if (!explorerMenuAvailable(process.platform, slots.basis.installed, process.env)) return
  const menu = new ExplorerMenu({ port: regPort, exe: app.getPath('exe'), lang: slots.basis.lang })
  slots.explorerMenu = menu
  setTimeout(async () => {
    const result = await menu.sync()
    if (result === 'rewritten' || result === 'failed') log.info('clic droit de l’Explorateur : remise à jour', result)
    slots.menus?.refresh()
  }, SYNC_AFTER_MS)
}

/** Whether the person has the entries; null where there can be none, and until they have been read. */
export function explorerMenuValue({ explorerMenu }: Slots): boolean | null {
  const value = explorerMenu?.value ?? 'unknown'
  return value === 'unknown' ? null : value === 'on'
}

/** Adds or removes the entries, and says whether they are then as asked. */
export async function setExplorerMenu(slots: Slots, on: boolean): Promise<boolean> {
  if (!slots.explorerMenu) return false
  const done = await slots.explorerMenu.set(on)
  log.info('clic droit de l’Explorateur', on ? 'ajouté' : 'retiré', ...(done ? [] : ['(échec)']))
  slots.menus?.refresh()
  return done
}
