/*
 * Lets an editor panel keep or abandon what the agent changed, for a whole file or for one hunk.
 * Keeping moves the baseline in `reviews.changes` and leaves the file alone. Abandoning writes the
 * baseline's content back, or puts the file in the trash if it didn't exist before, and then
 * updates the baseline. These writes run inside `reviews.byPerson`. For a baseline, null means
 * that there was no file, and undefined that the earlier content isn't known, so the two must not
 * be mixed up.
 */
import { HUNK_CHANGED, PanelError } from '../../shared/panels/contract.ts'
import { keepHunk, revertHunk, reviewHunks } from '../../shared/panels/hunks.ts'
import { encodeText } from '../../shared/panels/text.ts'
import { lstatSync } from '../core/personFiles.ts'
import type { OperationCall, OperationTable } from './operations.ts'
import { isLink } from './reviews.ts'

/**
 * In bytes. `nowOf` returns undefined for a larger file, so its content doesn't become a baseline.
 */
const MAX_SETTLED = 8 * 1024 * 1024

/** Reads a file, whose content becomes the baseline of the agent's next change. Null means that it was deleted. */
async function nowOf({ conn }: OperationCall, path: string): Promise<Uint8Array | null | undefined> {
  // A file that is too big must not look like a deleted one, so it gives undefined, and a missing
  // file gives null.
  const bytes = await conn.ws.bytesUpTo(path, MAX_SETTLED)
  return bytes === 'too_big' ? undefined : (bytes ?? null)
}

function isFolder(abs: string): boolean {
  // A link to a folder is not a folder here, because `lstatSync` doesn't follow it. A missing path
  // gives false.
  return lstatSync(abs, { throwIfNoEntry: false })?.isDirectory() === true
}

/** The operations with which the person keeps or abandons the agent's changes. */
export const reviewOperations = {
  keep: {
    kinds: ['editor'],
    gesture: true,
    run: async (call) => {
      const { reviews, conn, args } = call
      const path = conn.ws.rel(args.path)
      await reviews.caughtUp(conn)
      reviews.changes.keep(conn.connId, path, await nowOf(call, path))
      return null
    },
  },
  revert: {
    kinds: ['editor'],
    trusted: true,
    gesture: true,
    run: async ({ reviews, conn, args }) => {
      const { connId, ws } = conn
      const path = ws.rel(args.path)
      const before = await reviews.baseline(conn, path)
      if (before === undefined) throw new PanelError('La version d’avant n’est pas connue : utilisez Git ou /undo.')
      // A folder may have replaced the agent's file. It can contain the person's files, so it is never deleted.
      if (isFolder(ws.resolve(path, { follow: false }).abs)) {
        // The earlier content can't be written where a folder is. If there was no earlier file,
        // nothing has to be restored, and forgetting the change is enough.
        if (before !== null) throw new PanelError('C’est un dossier.')
        reviews.changes.forget(connId, path)
        return { deleted: false, trashed: false }
      }
      const canRun = await reviews.changes.couldRun(connId, path)
      const trashed = await reviews.byPerson(conn, [path], async () => {
        // Writing to a link would change its target, which is another file. So the link itself is removed first.
        const goes = before === null || (await isLink(ws.resolve(path, { follow: false }).abs))
        if (goes) await ws.trash(path)
        if (before === null) return true
        // A link is already in the trash at this point, so `goes` reports it even if replacing
        // found no file to keep a copy of.
        return (await ws.versions.replaceKeepingCopy(path, before, undefined, canRun)).trashed || goes
      })
      reviews.changes.forget(connId, path, before)
      return { deleted: before === null, trashed }
    },
  },
  reviewHunks: {
    kinds: ['editor'],
    run: async ({ reviews, conn, args, trusted }) => {
      // A panel without trust gets the same answer as for a file that has no review, not an error.
      const review = trusted ? await reviews.review(conn, conn.ws.rel(args.path)) : null
      if (!review) return { available: false }
      const hunks = review.hunks.map(({ added: _, removed: __, ...hunk }) => hunk)
      return { available: true, stamp: review.stamp, hunks }
    },
  },
  keepHunk: {
    kinds: ['editor'],
    trusted: true,
    gesture: true,
    run: async (call) => {
      const { reviews, conn, args } = call
      const path = conn.ws.rel(args.path)
      const { review, hunk } = await reviews.hunkFor(conn, path, args)
      // The kept hunk goes into the baseline. With two hunks, keeping one leaves `remaining` at 1,
      // and the file is not written.
      const base = keepHunk(review.base, review.current, hunk)
      const remaining = reviewHunks(base, review.current)?.length ?? 0
      // While hunks remain, the baseline keeps its own encoding, so abandoning the last one can
      // still restore it. After the last hunk, the file's present bytes become the baseline, with
      // their encoding.
      if (remaining > 0) reviews.changes.setBase(conn.connId, path, encodeText(base, review.baseEncoding))
      else reviews.changes.keep(conn.connId, path, await nowOf(call, path))
      return { remaining }
    },
  },
  revertHunk: {
    kinds: ['editor'],
    trusted: true,
    gesture: true,
    run: async ({ host, reviews, conn, args }) => {
      const { connId, ws } = conn
      const path = ws.rel(args.path)
      const { review, hunk } = await reviews.hunkFor(conn, path, args)
      const text = revertHunk(review.base, review.current, hunk)
      // If the agent created the file and no text is left, the file is removed instead of staying
      // behind empty.
      if (!review.baseExists && text === '') {
        // `trash` takes no stamp, so the comparison is made here. `replaceKeepingCopy` below
        // receives the stamp itself.
        if ((await ws.stamp(path)) !== review.stamp) throw new PanelError(HUNK_CHANGED)
        await reviews.byPerson(conn, [path], () => ws.trash(path))
        reviews.changes.forget(connId, path, null)
        host.toKinds(connId, ['editor'], { type: 'deleted', path })
        return { remaining: 0, deleted: true }
      }
      // The agent may also have changed the encoding. Abandoning its last hunk restores it.
      const bytes = encodeText(text, text === review.base ? review.baseEncoding : review.writeEncoding)
      const canRun = await reviews.changes.couldRun(connId, path)
      const replace = () => ws.versions.replaceKeepingCopy(path, bytes, review.stamp, canRun)
      const { trashed } = await reviews.byPerson(conn, [path], replace)
      const remaining = reviewHunks(review.base, text)?.length ?? 0
      if (remaining === 0) reviews.changes.forget(connId, path, bytes)
      return { remaining, deleted: false, trashed }
    },
  },
} satisfies OperationTable
