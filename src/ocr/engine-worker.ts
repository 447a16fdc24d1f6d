/** The worker that the engine runs in: the package's own, with a quicker unpacking and no cache. */
import { gunzipSync } from 'fflate'
import { dispatchHandlers, setAdapter } from 'tesseract.js/src/worker-script/index.js'

declare const TesseractCore: unknown
declare function importScripts(address: string): void

setAdapter({
  getCore(_lstmOnly, address) {
    importScripts(address)
    return TesseractCore
  },
  gunzip: gunzipSync,
})
addEventListener('message', ({ data }) => dispatchHandlers(data, (answer) => postMessage(answer)))
