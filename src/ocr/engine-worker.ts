/** The engine's worker: the package's own code, with faster unpacking and without a cache. */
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
