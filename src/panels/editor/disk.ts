import type { ReadResult } from '../../shared/panels/contract.ts'
import { panelBridge } from '../common/bridge.ts'
import { t } from '../common/texts.ts'
import { type Changes, dirName } from '../common/tools.ts'
import { compareWithDisk } from './diffs.ts'
import {
  baseOf,
  type EditorDocument,
  isDirty,
  markClean,
  NO_VERSION,
  type TextOnDisk,
  takeVersion,
} from './documents.ts'
import { mergeWithDisk, withOwnLineEnds } from './merge.ts'
import type { Workbench } from './workbench.ts'

/** Updates the open documents when their files change. Unsaved text is never replaced without the person's consent. */

/** Checks the documents whose file or parent folder has changed. */
export async function checkDisk(bench: Workbench, { paths, all }: Changes): Promise<void> {
  const isConcerned = (path: string) => {
    for (let place = path; place !== ''; place = dirName(place)) if (paths.has(place)) return true
    return all
  }
  // The watcher reports a change under the file's real path, not under the path of a link to it.
  const changed = bench.documents.all.filter(({ path, target }) => isConcerned(path) || isConcerned(target ?? path))
  for (const document of changed) {
    await bench.saved(document)
    const { path } = document
    const stamp = await panelBridge.call('stamp', { path }).catch(() => undefined)
    if (stamp === undefined) continue
    const { versions, missing } = document
    // A deleted file may come back with the same content, so the fingerprint alone is not enough.
    if (missing !== (stamp === null)) await syncFromDisk(bench, path)
    else if (stamp === baseOf(document).fingerprint) {
      versions.latest = stamp
      if (bench.hasWarning(document) && !missing) bench.setDocumentBar(document)
    } else if (stamp !== versions.latest) await syncFromDisk(bench, path)
  }
}

/** Reads the file from the disk. Repeats it when a save or a rename has happened during the read. */
async function readStill(bench: Workbench, document: EditorDocument): Promise<ReadResult | undefined> {
  for (;;) {
    await bench.saved(document)
    const { saves, path } = document
    const reply = await panelBridge.call('read', { path }).catch(() => undefined)
    if (document.saves === saves && document.path === path) return reply
  }
}

/** Updates a document from the disk. With `force`, it also replaces the person's unsaved text. */
export async function syncFromDisk(bench: Workbench, path: string, force = false): Promise<void> {
  const document = bench.documents.get(path)
  const reply = document && (await readStill(bench, document))
  if (!reply || bench.documents.get(document.path) !== document) return
  if (reply.kind !== 'missing') document.target = reply.target
  if (reply.kind === 'missing') markMissing(bench, document)
  else if (!document.model) await reload(bench, document)
  else if (reply.kind === 'text') onText(bench, document, reply, force)
}

/** Notifies the person that the file was deleted, and offers to create it again. */
export function markMissing(bench: Workbench, document: EditorDocument): void {
  if (document.missing) return
  document.missing = true
  // Without force, because a rename may have given the document the name of a file that exists.
  const again = { label: t('editor.recreate'), run: () => void bench.saveDocument(document.path) }
  bench.setDocumentBar(document, {
    kind: 'warn',
    text: t('editor.deletedOnDisk'),
    actions: document.model ? [again] : [],
  })
}

/** Reads a file again that could not be shown as text, because its content may have changed. */
async function reload(bench: Workbench, document: EditorDocument): Promise<void> {
  const { path } = document
  bench.setDocumentBar(document)
  await bench.documents.reload(path).catch(() => undefined)
  bench.refresh(path)
}

function onText(bench: Workbench, document: EditorDocument, reply: TextOnDisk, force: boolean): void {
  const { model } = document
  if (!model) return
  const wasMissing = document.missing
  document.missing = false
  const base = baseOf(document)
  if (reply.fingerprint === base.fingerprint && !force) {
    if (wasMissing) bench.setDocumentBar(document)
    return
  }
  if (force || !isDirty(document)) {
    take(bench, document, reply)
    return
  }
  const merged = mergeWithDisk(base.text, model.getValue(), reply.text)
  if (merged === undefined) {
    askWhich(bench, document, reply, wasMissing)
    return
  }
  takeVersion(document, reply, merged)
  if (withOwnLineEnds(reply.text, merged) === reply.text) markClean(document)
  bench.setDocumentBar(
    document,
    isDirty(document)
      ? {
          kind: 'info',
          text: t('editor.merged'),
          actions: [{ label: t('editor.save'), primary: true, run: () => void bench.saveDocument(document.path) }],
        }
      : undefined,
  )
  bench.onDocumentState()
}

function take(bench: Workbench, document: EditorDocument, reply: TextOnDisk): void {
  document.encoding = reply.encoding
  const { readOnly } = document
  document.readOnly = reply.readOnly
  takeVersion(document, reply, reply.text)
  markClean(document)
  bench.setDocumentBar(document)
  bench.onDocumentState()
  if (readOnly !== reply.readOnly) bench.refresh(document.path)
}

/** Both sides changed the same lines, so the person must choose. Until then, no save replaces the file. */
function askWhich(bench: Workbench, document: EditorDocument, reply: TextOnDisk, isNew: boolean): void {
  document.theirs = reply
  // An open question applies to every later version, too. New buttons could appear under the person's pointer.
  if (!isNew && bench.hasWarning(document)) return
  const keepMine = () => {
    const { model, theirs, versions } = document
    if (model && theirs) versions.settle(model.getAlternativeVersionId(), theirs)
    document.savedVersion = NO_VERSION
    document.theirs = undefined
    bench.setDocumentBar(document)
    bench.onDocumentState()
  }
  bench.setDocumentBar(document, {
    kind: 'warn',
    text: t('editor.conflict'),
    actions: [
      { label: t('editor.compare'), run: () => void compareWithDisk(bench, document, document.theirs?.text) },
      { label: t('editor.keepMine'), run: keepMine },
      { label: t('editor.takeDisk'), primary: true, run: () => void syncFromDisk(bench, document.path, true) },
    ],
  })
}
