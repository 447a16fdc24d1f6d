/*
 * Builds the label sets of the capture and the editor by turning each name of a shared list into a
 * message key and translating it.
 */
import type { Lang } from '../../shared/texts/language.ts'
import { t } from '../../shared/texts/messages.ts'
import {
  CAPTURE_LABELS,
  type CaptureEditState,
  type CaptureState,
  EDIT_LABELS,
} from '../../shared/windows/localPage.ts'

export function captureLabels(lang: Lang): CaptureState['labels'] {
  // Partial while the loop fills it. The cast at the end holds only while CAPTURE_LABELS names
  // each label.
  const labels: Partial<Record<keyof CaptureState['labels'], string>> = {}
  for (const name of CAPTURE_LABELS) labels[name] = t(lang, `capture.${name}`)
  return labels as CaptureState['labels']
}

/** Returns the editor's texts. Its page fills their placeholders. */
export function editLabels(lang: Lang): CaptureEditState['labels'] {
  const labels: Partial<Record<keyof CaptureEditState['labels'], string>> = {}
  // The editor has no cancel text of its own and borrows capture.cancel.
  for (const name of EDIT_LABELS) labels[name] = t(lang, name === 'cancel' ? 'capture.cancel' : `capture.edit.${name}`)
  return labels as CaptureEditState['labels']
}
