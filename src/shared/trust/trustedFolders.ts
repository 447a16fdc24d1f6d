import { trustDetails } from '../approvals/details.ts'
import { visible } from '../approvals/visible.ts'
import { isRecord } from '../core/json.ts'
import type { TrustedFolderRow } from '../windows/localPage.ts'
import type { TrustEntry } from './folderTrust.ts'

/** The rows of the window that lists the trusted folders, and the actions of its page. */

/** Returns the entries as rows, newest first. The page only gets a row's id, so it can't name any other path. */
export function trustedRows(
  entries: readonly TrustEntry[],
  newId: () => string,
): { row: TrustedFolderRow; path: string }[] {
  return [...entries]
    .sort((a, b) => b.at - a.at)
    .map(({ path, exact }) => {
      const [{ name, hidden }, shown] = [trustDetails(path, []), visible(path)]
      return {
        row: { id: newId(), name, path: shown.text, exact: exact === true, hidden: hidden || shown.found },
        path,
      }
    })
}

export type TrustedAction = { kind: 'remove'; id: string } | { kind: 'clear' | 'close' }

const ROW_ID = /^t_[a-f0-9]{16}$/

export function readTrustedAction(value: unknown): TrustedAction | undefined {
  if (!isRecord(value)) return undefined
  const { kind, id } = value
  if (kind === 'clear' || kind === 'close') return { kind }
  return kind === 'remove' && typeof id === 'string' && ROW_ID.test(id) ? { kind, id } : undefined
}
