/** Loads the editor's messages in the page's language before the editor, which reads them only while it loads. */

function load(file: string): void {
  const script = document.createElement('script')
  script.src = file
  // The scripts must run in the order in which they are added.
  script.async = false
  document.body.append(script)
}

if (new URLSearchParams(location.search).get('lang') === 'fr') load('editorFrench-boot.js')
load('editor.js')
