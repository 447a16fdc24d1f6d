/*
 * Passes recognition jobs from the main process to a callback of the page, and sends results,
 * failures and a ready signal back. Results and failures share one channel, and each carries the
 * id of its job.
 */
import { contextBridge, ipcRenderer } from 'electron'

import { type KivoaiOcr, OCR_IPC } from '../shared/capture/ocrPage.ts'
import { OCR_ORIGIN } from '../shared/config.ts'
import { isRecord, recordOf } from '../shared/core/json.ts'

/** Exposes the API of text recognition to the page that does it, and to no other page. */

const idOf = (id: unknown) => String(id ?? '')

const ocr: { [Name in keyof KivoaiOcr]: (...args: unknown[]) => void } = {
  onJob(callback) {
    if (typeof callback !== 'function') return
    ipcRenderer.on(OCR_IPC.job, (_event, job: unknown) => {
      const { id, png } = recordOf(job)
      if (typeof id === 'string' && png instanceof Uint8Array) callback(id, png)
    })
  },
  // A result that isn't a record goes out as null, so the job still gets an answer.
  result: (id, result) =>
    ipcRenderer.send(OCR_IPC.result, { id: idOf(id), result: isRecord(result) ? structuredClone(result) : null }),
  failed: (id) => ipcRenderer.send(OCR_IPC.result, { id: idOf(id), error: true }),
  ready: () => ipcRenderer.send(OCR_IPC.ready),
}

if (`${location.protocol}//${location.host}` === OCR_ORIGIN) contextBridge.exposeInMainWorld('kivoaiOcr', ocr)
