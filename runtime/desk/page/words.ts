/** What the desk itself says, in the language of the person's system. */
const ENGLISH = {
  ended: 'The application has ended.',
  up: 'Folder above',
  path: 'Path',
  reading: 'Reading…',
  empty: 'Nothing here',
  // Texts with a count or a name are functions, so each language can put the value where its own
  // sentence needs it: `chosen(3)` gives “3 chosen”.
  chosen: (count: number) => `${count} chosen`,
  nothing: 'Choose something in the list, or type its path.',
  noFolder: (name: string) => `There is no folder “${name}”.`,
  noFile: (name: string) => `There is no file “${name}”.`,
  isFile: (name: string) => `“${name}” is a file, not a folder.`,
  refused: (name: string) => `You may not open “${name}”.`,
  readOnly: (name: string) => `You may not save in “${name}”.`,
  exists: (name: string) => `“${name}” exists already.`,
  replace: 'Replace it',
  create: 'Create it',
  copying: (count: number) => `Copying files: ${count}`,
  notCopied: (name: string) => `“${name}” could not be copied.`,
  tooMany: (name: string) => `“${name}” holds too many files to be copied.`,
}

/**
 * The type demands the same keys and the same kinds of values as in ENGLISH, and gives the
 * parameters below their types. A new text therefore has to be added to both, or the type check
 * fails.
 */
const FRENCH: typeof ENGLISH = {
  ended: 'L’application est fermée.',
  up: 'Dossier parent',
  path: 'Chemin',
  reading: 'Lecture…',
  empty: 'Rien ici',
  chosen: (count) => `${count} éléments choisis`,
  nothing: 'Choisissez dans la liste, ou tapez un chemin.',
  noFolder: (name) => `Il n’y a pas de dossier « ${name} ».`,
  noFile: (name) => `Il n’y a pas de fichier « ${name} ».`,
  isFile: (name) => `« ${name} » est un fichier, pas un dossier.`,
  refused: (name) => `Vous ne pouvez pas ouvrir « ${name} ».`,
  readOnly: (name) => `Vous ne pouvez rien enregistrer dans « ${name} ».`,
  exists: (name) => `« ${name} » existe déjà.`,
  replace: 'Remplacer',
  create: 'Créer',
  copying: (count) => `Copie des fichiers : ${count}`,
  notCopied: (name) => `« ${name} » n’a pas pu être copié.`,
  tooMany: (name) => `« ${name} » contient trop de fichiers pour être copié.`,
}

/**
 * Decided once, when the page loads this module. The server writes `fr` or `en` into the page's
 * `lang` attribute, so an exact comparison is enough. Any other value gives English.
 */
export const words = document.documentElement.lang === 'fr' ? FRENCH : ENGLISH
