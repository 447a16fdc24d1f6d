/** The application as it is. What the Code page got of a picked element can be taken out of the page. */
import { webContents } from 'electron'

const TAKE = `(() => {
  const figure = document.querySelector('.previews figure')
  const message = document.querySelector('.composer textarea')
  if (!figure) return null
  const said = message.value.trim()
  message.value = ''
  figure.remove()
  return { said, picture: figure.querySelector('img').src }
})()`

export function takePicked(): unknown {
  const site = webContents.getAllWebContents().find((contents) => contents.getURL().includes('/code'))
  return site?.executeJavaScript(TAKE)
}

await import('../../src/main/index.ts')
