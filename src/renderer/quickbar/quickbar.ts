import { applyColors, applySystemTheme, shellApi } from '../common/page.ts'

/** The strip by which the person moves the quick window. */

const shell = shellApi()
applySystemTheme()
shell?.onState((state) => {
  if (state.kind !== 'quickbar') return
  applyColors(state.colors)
  document.documentElement.lang = state.lang
})
shell?.ready()
