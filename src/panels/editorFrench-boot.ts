import 'monaco-editor/nls/lang/fr'
