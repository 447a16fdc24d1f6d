/*
 * Turns a French reason for a failed Kivo CLI installation into the language of the interface. The
 * known reasons are compiled once, at load, into patterns paired with their English text. A
 * disk-full error inside the reason is replaced first, and French gets that result directly. For
 * English, the first pattern that fits passes its captured values to fillText, and a reason that
 * fits none keeps its wording.
 */
import { fillText, type Lang } from './language.ts'

/** The English text for each French reason why Kivo CLI could not be installed. `{…}` matches a value in the reason. */
const ENGLISH_REASONS = {
  'réponse trop grande': 'the answer is too large',
  'adresse refusée (https seulement)': 'address refused (https only)',
  'délai dépassé': 'it took too long',
  'Kivo AI a répondu {status}': 'Kivo AI answered {status}',
  'la signature du manifeste de Kivo CLI n’est pas valable': 'the signature of the Kivo CLI manifest is not valid',
  'le manifeste reçu n’est pas celui du canal attendu': 'the manifest received is not that of the expected channel',
  'Kivo CLI n’est pas publié pour cet ordinateur ({target})': 'Kivo CLI is not published for this computer ({target})',
  'fichier de Kivo CLI trop grand': 'the Kivo CLI file is too large',
  'empreinte du fichier téléchargé invalide': 'the checksum of the downloaded file is wrong',
  'manifeste illisible': 'the manifest cannot be read',
  'manifeste inconnu': 'unknown manifest',
  'manifeste incomplet': 'incomplete manifest',
  'version invalide': 'invalid version',
  'plateformes absentes': 'no platforms',
  'plateforme invalide': 'invalid platform',
  'fichier invalide': 'invalid file',
  'empreinte invalide': 'invalid checksum',
  'taille invalide': 'invalid size',
  'fichier {file} illisible': 'the file {file} cannot be read',
  'empreinte du fichier {file} invalide': 'the checksum of the file {file} is wrong',
  'empreinte du binaire {file} invalide': 'the checksum of the program in {file} is wrong',
  'Kivo CLI n’est pas fourni avec cette version de Kivo Desktop.':
    'Kivo CLI does not come with this version of Kivo Desktop.',
  'La copie de Kivo CLI fournie avec Kivo Desktop n’est pas authentique.':
    'The copy of Kivo CLI that comes with Kivo Desktop is not authentic.',
  'La copie de Kivo CLI fournie avec Kivo Desktop est illisible.':
    'The copy of Kivo CLI that comes with Kivo Desktop cannot be read.',
  'Kivo CLI n’est pas fourni pour cet ordinateur ({target}).': 'There is no Kivo CLI for this computer ({target}).',
  'Kivo CLI ne démarre pas sur cet ordinateur.': 'Kivo CLI does not start on this computer.',
  'Kivo CLI {version} ({target}) ne démarre pas sur cet ordinateur.':
    'Kivo CLI {version} ({target}) does not start on this computer.',
  'Kivo CLI n’a pas pu être mis en place : {reason}': 'Kivo CLI could not be put in place: {reason}',
  'le processus d’installation s’est arrêté': 'the installation process stopped',
  'Demande invalide.': 'Invalid request.',
} as const

const PATTERNS = Object.entries(ENGLISH_REASONS).map(([french, english]) => {
  // Escaping comes before the placeholders: in the other order, the parentheses of the new group
  // would be escaped too. “({target})” becomes “\((?<target>.+)\)”. Just dots and parentheses are
  // escaped, so a reason with another regex sign, such as “?”, needs it added here.
  const pattern = french.replace(/[.()]/g, '\\$&').replace(/\{(\w+)\}/g, '(?<$1>.+)')
  return { pattern: new RegExp(`^${pattern}$`), english }
})

const DISK_FULL = { fr: 'il n’y a plus de place sur le disque', en: 'the disk is full' } as const

/** Returns a reason in the language of the interface. Error messages of the operating system stay as they are. */
export function installReason(lang: Lang, reason: string): string {
  // This runs before the patterns so that the disk text can land in {reason}: in English, “… mis
  // en place : ENOSPC: no space left” becomes “… mis en place : the disk is full”, then “Kivo CLI
  // could not be put in place: the disk is full”.
  const told = reason.replace(/\b(?:ENOSPC|EDQUOT): .*/, () => DISK_FULL[lang])
  if (lang === 'fr') return told
  // Table order matters: “empreinte du fichier téléchargé invalide” also fits the later pattern
  // with {file}, which would keep “téléchargé” as a file name.
  for (const { pattern, english } of PATTERNS) {
    const found = pattern.exec(told)
    // A pattern without placeholders has undefined groups, and fillText then falls back to its
    // empty default.
    if (found) return fillText(english, found.groups)
  }
  return told
}
