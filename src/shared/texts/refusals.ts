/*
 * Turns a refusal message written in French into the text shown to the user, in French or English.
 * The French sentence itself is the lookup key, so no separate message codes are needed. The table
 * serves twice: its keys go into the type of a refusal, and its entries fill a map that is read at
 * run time. For English, the message is looked up in that map and passes through as it is when
 * nothing matches; for another language, the table is not consulted and only the spacing is
 * handled. Two keys and one version number come from the agent's error constants, so these entries
 * follow the constants when they change.
 */
import { MIN_PIN_FOLDER_VERSION, UNTRUSTED_MESSAGE, UPDATE_REQUIRED_MESSAGE } from '../agent/codeErrors.ts'
import { asWritten, frenchSpaces, type Lang, NBSP, type Translated } from './language.ts'

/**
 * The English texts of the French refusal messages. A key must equal the message in the code, with normal spaces and
 * the apostrophe ’. A refusal that contains a value is a text with a placeholder in `MESSAGES` instead.
 */
export const ENGLISH_REFUSALS = {
  'Choisissez un dossier de projet, pas la racine d’un disque.': 'Choose a project folder, not the root of a drive.',
  'Une connexion de Kivo CLI est en cours.': 'A Kivo CLI sign-in is already in progress.',
  'Trop de sessions de Kivo CLI ouvertes : fermez-en une.': 'Too many Kivo CLI sessions are open: close one.',
  'Ce dossier a déjà deux sessions de Kivo CLI ouvertes : fermez-en une.':
    'This folder already has two Kivo CLI sessions open: close one.',
  'Dossier inconnu : choisissez-le à nouveau.': 'Unknown folder: choose it again.',
  'Ce dossier n’existe plus.': 'This folder no longer exists.',
  'Kivo travaille dans ce dossier. Attendez la fin ou arrêtez-le, puis retirez-le de la liste.':
    'Kivo is working in this folder. Wait until it is done or stop it, then remove it from the list.',
  'Un terminal tourne encore dans ce dossier. Fermez-le, puis réessayez.':
    'A terminal is still running in this folder. Close it, then try again.',
  'Retirez le dossier d’un clic.': 'Remove the folder with a click.',
  'Choisissez le nouvel emplacement d’un clic.': 'Choose the new location with a click.',
  'Kivo CLI n’est pas installé sur cet ordinateur.': 'Kivo CLI is not installed on this computer.',
  'Kivo CLI ne répond pas. Réinstallez-le, puis réessayez.':
    'Kivo CLI is not responding. Reinstall it, then try again.',
  'Kivo CLI n’a pas pu démarrer.': 'Kivo CLI could not start.',
  'Méthode inconnue.': 'Unknown method.',
  'Restaurez d’un clic.': 'Restore it with a click.',
  'Ouverture du dossier annulée.': 'Opening the folder was cancelled.',
  'Kivo CLI n’a pas pu passer au workspace ouvert dans Kivo AI.':
    'Kivo CLI could not switch to the workspace open in Kivo AI.',
  'Aucun terminal trouvé sur cet ordinateur.': 'No terminal found on this computer.',
  'Changement de mode refusé dans l’appli.': 'Mode change refused in the app.',
  'Le mode Sans limite n’est pas débloqué pour cette session : débloquez-le dans les réglages avancés de Kivo Desktop, puis rouvrez la session.':
    'No limits mode is not unlocked for this session: unlock it in the advanced settings of Kivo Desktop, then open the session again.',
  'Mode Sans limite non activé : vous venez de refuser, réessayez dans un instant.':
    'No limits mode not turned on: you just refused, try again in a moment.',
  'Mode inchangé : vous venez de refuser, réessayez dans un instant.':
    'Mode unchanged: you just refused, try again in a moment.',
  'Question restée sans réponse : le mode n’a pas changé.': 'The question got no answer: the mode did not change.',
  'Question restée sans réponse : le mode n’est pas gardé.': 'The question got no answer: the mode is not kept.',
  'Un changement de mode est en cours : réessayez dans un instant.':
    'A mode change is in progress: try again in a moment.',
  'Session fermée : le mode Sans limite vient d’être bloqué dans les réglages avancés de Kivo Desktop. Rouvrez-la pour continuer.':
    'Session closed: No limits mode was just locked in the advanced settings of Kivo Desktop. Open it again to continue.',
  'Mode non gardé : refusé dans l’appli.': 'Mode not kept: refused in the app.',
  'Kivo Blur inchangé : refusé dans l’appli.': 'Kivo Blur unchanged: refused in the app.',
  'Une confirmation attend déjà votre réponse.': 'A confirmation is already waiting for your answer.',
  'Réglage annulé.': 'Setting cancelled.',
  'Mode non gardé : vous venez de refuser, réessayez dans un instant.':
    'Mode not kept: you just refused, try again in a moment.',
  'Kivo Blur inchangé : vous venez de refuser, réessayez dans un instant.':
    'Kivo Blur unchanged: you just refused, try again in a moment.',
  'Message trop gros (2 Mo au plus).': 'Message too large (2 MB at most).',
  'Message trop gros (16 Mo au plus).': 'Message too large (16 MB at most).',
  'Message invalide.': 'Invalid message.',
  'Kivo CLI ne lit plus les messages : réessayez.': 'Kivo CLI has stopped reading messages: try again.',
  'Bloc de message invalide.': 'Invalid message block.',
  'Image refusée : seules les images jointes au message sont acceptées.':
    'Image refused: only images attached to the message are accepted.',
  'Fichier refusé : seuls les fichiers du dossier ouvert peuvent être joints.':
    'File refused: only files of the open folder can be attached.',
  'L’aperçu n’existe que dans une fenêtre de l’appli.': 'The preview only exists in an app window.',
  'Demande invalide.': 'Invalid request.',
  'Adresse invalide.': 'Invalid address.',
  'Demande refusée.': 'Request refused.',
  'Une erreur est survenue.': 'Something went wrong.',
  'Aperçu inconnu.': 'Unknown preview.',
  'Seuls les fichiers du dossier de cette session peuvent être affichés.':
    'Only the files of this session’s folder can be shown.',
  'Adresse refusée : seuls localhost, 127.0.0.1, [::1] et les fichiers du dossier sont permis.':
    'Address refused: only localhost, 127.0.0.1, [::1] and the folder’s files are allowed.',
  'Zone invalide.': 'Invalid area.',
  'Aucune session de Code de cette page ne correspond.': 'No Code session of this page matches.',
  'Trop d’aperçus ouverts : fermez-en un.': 'Too many previews are open: close one.',
  'Taille d’écran inconnue.': 'Unknown screen size.',
  'Ouvrez cette adresse dans l’aperçu d’un clic.': 'Open this address in the preview with a click.',
  'Joignez la capture de l’aperçu d’un clic.': 'Attach the capture of the preview with a click.',
  'L’aperçu est caché ou trop petit : montrez-le pour le capturer.':
    'The preview is hidden or too small: show it to capture it.',
  'Adresse non ouverte dans l’aperçu.': 'Address not opened in the preview.',
  'Un autre aperçu ou un panneau de l’outil de code recouvre l’aperçu : montrez-le en entier pour le capturer.':
    'Another preview or a panel of the code tool covers the preview: show all of it to capture it.',
  'L’aperçu vient d’apparaître ou de bouger : recommencez dans un instant.':
    'The preview just appeared or moved: try again in a moment.',
  'Désignez un élément de l’aperçu d’un clic.': 'Pick an element of the preview with a click.',
  'L’aperçu est caché ou trop petit : montrez-le pour y désigner un élément.':
    'The preview is hidden or too small: show it to pick an element in it.',
  'L’aperçu ne répond pas : rechargez-le, puis recommencez.':
    'The preview is not responding: reload it, then try again.',
  'Un autre aperçu ou un panneau de l’outil de code recouvre l’aperçu : montrez-le en entier pour y désigner un élément.':
    'Another preview or a panel of the code tool covers the preview: show all of it to pick an element in it.',
  'Action de Kivo CLI': 'Kivo CLI action',
  'Session inconnue dans ce dossier.': 'Unknown session in this folder.',
  'Une suppression attend déjà votre accord.': 'A deletion is already waiting for your confirmation.',
  'Suppression annulée.': 'Deletion cancelled.',
  'Session inconnue.': 'Unknown session.',
  'Session inconnue : démarrez une session de Kivo CLI d’abord.': 'Unknown session: start a Kivo CLI session first.',
  'Trop de panneaux ouverts.': 'Too many panels are open.',
  'Ce n’est pas un fichier.': 'This is not a file.',
  'Chemin refusé : il n’est pas dans le dossier du projet.': 'Path refused: it is not in the project folder.',
  'Chemin refusé : le dossier .git n’est pas modifiable ici.': 'Path refused: the .git folder cannot be changed here.',
  'Chemin refusé : Kivo Desktop n’ouvre aucun fichier dont le nom contient « : », « \\ » ou un retour à la ligne.':
    'Path refused: Kivo Desktop opens no file whose name contains “:”, “\\” or a line break.',
  'Chemin refusé : il sort du dossier du projet (lien ou raccourci).':
    'Path refused: it leaves the project folder (link or shortcut).',
  [UNTRUSTED_MESSAGE]:
    'This folder is not trusted: Kivo CLI, Git and the terminal don’t start there without your consent.',
  'Ouvrez la question de confiance d’un clic.': 'Open the trust question with a click.',
  [UPDATE_REQUIRED_MESSAGE]: `Code needs Kivo CLI ${MIN_PIN_FOLDER_VERSION} or later: update it.`,
  'Chemin refusé.': 'Path refused.',
  'Ce lien mène sur le réseau : Kivo Desktop ne le suit pas.':
    'This link leads to the network: Kivo Desktop does not follow it.',
} as const

/** The message of a refusal: a French sentence from the table above, or a text that is already translated. */
export type RefusalText = keyof typeof ENGLISH_REFUSALS | Translated

/**
 * Built once, when the module loads, and only read afterwards. The wide `string` key type lets a
 * lookup take a message that is not in the table, which the exact key type of the table would
 * reject. A `Map` also answers `undefined` for a word such as “constructor”, where indexing the
 * plain object would return an inherited member instead of a text. The two computed keys are
 * already resolved here, so the map holds the sentences themselves and not the names of the
 * constants. If one of those constants ever equalled another key, the later entry would silently
 * win.
 */
const english: ReadonlyMap<string, string> = new Map(Object.entries(ENGLISH_REFUSALS))

/** Returns a refusal in the language of the interface. A message that is already translated stays unchanged. */
export function localizeMessage(lang: Lang, message: string): Translated {
  // The keys hold normal spaces, so a message that already carries `NBSP` before its colon must be
  // normalized first, or the lookup would miss. For example, “Dossier inconnu : choisissez-le à
  // nouveau.” with an `NBSP` before the colon becomes the key with a normal space and gives
  // “Unknown folder: choose it again.” The rest must match exactly: a straight apostrophe or a
  // missing full stop finds nothing, and the French sentence then appears in the English interface
  // with no error. The fallback is the original `message`, not the normalized copy, so an
  // unmatched text keeps its own `NBSP` characters.
  return asWritten(lang === 'en' ? (english.get(message.replaceAll(NBSP, ' ')) ?? message) : frenchSpaces(message))
}
