/** The editor component reads its messages while it loads, so those of the page's language must be there before. */

function load(file: string): void {
  const script = document.createElement('script')
  script.src = file
  // In the order given, never side by side.
  script.async = false
  document.body.append(script)
}

if (new URLSearchParams(location.search).get('lang') === 'fr') load('editorFrench-boot.js')
load('editor.js')
