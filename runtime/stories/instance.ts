/*
 * Takes the single-instance lock and logs the arguments and data of later launches, or quits if
 * another process holds it; once ready, it loads a page.
 */
import { app, BaseWindow, WebContentsView } from 'electron'

app.setPath('userData', process.env.STORY_FOLDER ?? '')
if (app.requestSingleInstanceLock({ words: ['é', 1] })) {
  app.on('second-instance', (_event, argv, _folder, data) => {
    console.log('heard', ...argv.slice(2), JSON.stringify(data))
  })
} else app.quit()

app.whenReady().then(async () => {
  console.log('ready')
  const window = new BaseWindow()
  const view = new WebContentsView()
  window.contentView.addChildView(view)
  await view.webContents.loadURL('data:text/html,x')
  console.log('shown')
})
