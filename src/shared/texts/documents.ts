import type { TextTable } from './language.ts'

/** The texts of the document window. */
export const documentTexts = {
  'doc.windowTitle': { fr: 'Aperçu · {name}', en: 'Preview · {name}' },
  'doc.reveal': { fr: 'Afficher dans le dossier', en: 'Show in folder' },
  'doc.close': { fr: 'Fermer', en: 'Close' },
  'doc.readOnly': { fr: 'Aperçu en lecture seule', en: 'Read-only preview' },
  'doc.partial': {
    fr: 'Aperçu partiel : le document est trop long pour être montré en entier.',
    en: 'Partial preview: the document is too long to be shown in full.',
  },
  'doc.unreadable': {
    fr: 'Ce document n’a pas pu être lu pour l’aperçu.',
    en: 'This document could not be read for the preview.',
  },
  'doc.empty': { fr: 'Ce document est vide.', en: 'This document is empty.' },
  'doc.textOnly': {
    fr: 'Cet aperçu montre seulement le texte : ouvrez le document pour voir aussi ses images, ses notes et ses équations.',
    en: 'This preview shows the text only: open the document to see its pictures, notes and equations too.',
  },
  'doc.sheet': { fr: 'Feuille {n}', en: 'Sheet {n}' },
  'doc.kind.pdf': { fr: 'Document PDF', en: 'PDF document' },
  'doc.kind.docx': { fr: 'Document Word', en: 'Word document' },
  'doc.kind.xlsx': { fr: 'Classeur Excel', en: 'Excel workbook' },
  'doc.kind.csv': { fr: 'Fichier CSV', en: 'CSV file' },
  'doc.kind.image': { fr: 'Image', en: 'Image' },
  'doc.kind.markdown': { fr: 'Markdown', en: 'Markdown' },
  'doc.kind.text': { fr: 'Texte', en: 'Text' },
  'doc.boolTrue': { fr: 'VRAI', en: 'TRUE' },
  'doc.boolFalse': { fr: 'FAUX', en: 'FALSE' },
  'doc.gesture': { fr: 'Ouvrez l’aperçu d’un clic.', en: 'Open the preview with a click.' },
  'doc.unsupported': { fr: 'Format non pris en charge pour l’aperçu.', en: 'This format cannot be previewed.' },
  'doc.tooBig': {
    fr: 'Fichier trop grand pour l’aperçu (50 Mo au plus).',
    en: 'File too large to preview (50 MB at most).',
  },
  'doc.notFile': { fr: 'Ce fichier n’existe pas (ou plus).', en: 'This file does not exist (any more).' },
  'doc.mismatch': {
    fr: 'Ce fichier ne ressemble pas à son format : pas d’aperçu.',
    en: 'This file does not match its format: no preview.',
  },
} as const satisfies TextTable
