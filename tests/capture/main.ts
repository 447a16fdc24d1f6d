/** The application with a reader that knows the text of its pictures beforehand. The story says when it has read. */

import type { Application } from '../../src/main/application.ts'
import { launch } from '../../src/main/launch.ts'
import { start } from '../../src/main/start.ts'
import type { OcrResult } from '../../src/shared/capture/ocr.ts'

let application: Application
let finish: (result: OcrResult | null) => void = () => {}

launch((launched) => {
  application = start(launched)
  application.localOcr = {
    read: () =>
      new Promise((resolve) => {
        finish = resolve
      }),
    close: () => finish(null),
  }
})

export const read = (result: OcrResult | null) => finish(result)
