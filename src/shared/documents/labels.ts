/** The texts of the document page. In the table of texts, each key begins with `doc.`. */
export const DOC_LABELS = [
  'reveal',
  'close',
  'readOnly',
  'partial',
  'unreadable',
  'empty',
  'textOnly',
  'sheet',
  'kind.pdf',
  'kind.docx',
  'kind.xlsx',
  'kind.csv',
  'kind.image',
  'kind.markdown',
  'kind.text',
  'boolTrue',
  'boolFalse',
] as const
export type DocLabel = (typeof DOC_LABELS)[number]
