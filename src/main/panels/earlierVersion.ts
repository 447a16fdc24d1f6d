import { MAX_EDITOR_FILE } from '../../shared/panels/contract.ts'
import type { EarlierVersion } from '../../shared/panels/operations.ts'
import { decodeText } from '../../shared/panels/text.ts'
import type { OperationCall } from './operations.ts'

/**
 * Returns an earlier version of a file in the form that the editor compares. `bytes` is undefined if there was no file.
 */
function asText(bytes: Uint8Array | undefined): EarlierVersion {
  if (!bytes) return { available: true, exists: false, text: '', binary: false }
  const decoded = bytes.length > MAX_EDITOR_FILE ? undefined : decodeText(bytes)
  const text = decoded?.kind === 'text' ? decoded.text : undefined
  return { available: true, exists: true, text: text ?? '', binary: text === undefined }
}

/** Returns the file from the last commit or from the index. */
export async function gitBaseline({ conn, args, trusted }: OperationCall): Promise<EarlierVersion> {
  const path = conn.ws.rel(args.path)
  if (!trusted || !(await conn.git.repo().catch(() => undefined))) return { available: false }
  return asText(await conn.git.blob(args.source === 'head' ? 'HEAD' : '', path))
}

/** Returns the file as it was before the agent changed it. */
export async function agentBaseline({ reviews, conn, args, trusted }: OperationCall): Promise<EarlierVersion> {
  const path = conn.ws.rel(args.path)
  const bytes = trusted ? await reviews.baseline(conn, path) : undefined
  return bytes === undefined ? { available: false } : asText(bytes ?? undefined)
}
