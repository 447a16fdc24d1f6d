import { type LinkReader, networkLink } from '../../shared/core/networkLinks.ts'
import { lstatSync, readlinkSync } from './personFiles.ts'

/** The message of the code panels when a path is refused because it leads through a link to the network. */
export const NETWORK_LINK_MESSAGE = 'Ce lien mène sur le réseau : Kivo Desktop ne le suit pas.'

export const diskLinkReader: LinkReader = (path) => {
  try {
    if (!lstatSync(path).isSymbolicLink()) return undefined
  } catch {
    return undefined
  }
  try {
    return readlinkSync(path)
  } catch {
    return null
  }
}

/** Calls `networkLink` with the real disk. */
export function diskNetworkLink(abs: string, folder: string, below?: string): string | undefined {
  return networkLink(abs, diskLinkReader, folder, process.platform, below)
}
