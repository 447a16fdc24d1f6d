import type { TextTable } from './language.ts'

/** The texts of the Code page's features: folders, trust, previews, remote control and agent notifications. */
export const codeTexts = {
  'code.chooseFolder': { fr: 'Choisir le dossier du projet', en: 'Choose the project folder' },
  'code.chooseFolderButton': { fr: 'Ouvrir ce dossier', en: 'Open this folder' },
  'code.authorizeTitle': { fr: 'Relier Kivo CLI à votre compte', en: 'Link Kivo CLI to your account' },
  'code.trustGesture': {
    fr: 'Ouvrez la question de confiance d’un clic.',
    en: 'Open the trust question with a click.',
  },
  'code.onlyCodePage': { fr: 'Ouvrez la page Code pour utiliser Kivo CLI.', en: 'Open the Code page to use Kivo CLI.' },
  'code.terminalGesture': { fr: 'Ouvrez le terminal d’un clic.', en: 'Open the terminal with a click.' },
  'code.editorGesture': { fr: 'Ouvrez l’éditeur d’un clic.', en: 'Open the editor with a click.' },
  'code.revealGesture': { fr: 'Ouvrez le dossier d’un clic.', en: 'Open the folder with a click.' },
  'code.trashGesture': { fr: 'Ouvrez la corbeille d’un clic.', en: 'Open the trash with a click.' },
  'code.trashUnavailable': {
    fr: 'La corbeille du système n’a pas pu être ouverte.',
    en: 'The system trash could not be opened.',
  },
  'code.lostTitle': { fr: 'Kivo s’est arrêté · {folder}', en: 'Kivo stopped · {folder}' },
  'code.lostBody': {
    fr: 'Il n’a pas pu finir. Ouvrez Kivo Desktop pour reprendre.',
    en: 'It could not finish. Open Kivo Desktop to go on.',
  },
  'code.permissionTitle': {
    fr: 'Kivo attend votre autorisation · {folder}',
    en: 'Kivo is waiting for your permission · {folder}',
  },
  'code.permissionBody': {
    fr: '{step}. Ouvrez Kivo Desktop pour répondre.',
    en: '{step}. Open Kivo Desktop to answer.',
  },
  'code.questionTitle': { fr: 'Kivo a une question · {folder}', en: 'Kivo has a question · {folder}' },
  'code.questionBody': { fr: 'Ouvrez Kivo Desktop pour répondre.', en: 'Open Kivo Desktop to answer.' },
  'code.doneTitle': { fr: 'Kivo a fini · {folder}', en: 'Kivo is done · {folder}' },
  'code.doneBody': { fr: 'Ouvrez Kivo Desktop pour voir le résultat.', en: 'Open Kivo Desktop to see the result.' },
  'code.instructionsGesture': { fr: 'Ouvrez les consignes d’un clic.', en: 'Open the instructions with a click.' },
  'code.instructionsNoEditor': {
    fr: 'Ouvrez d’abord l’éditeur de l’outil de code.',
    en: 'Open the editor of the code tool first.',
  },
  'code.signInGesture': {
    fr: 'Reliez Kivo CLI d’un clic dans la page.',
    en: 'Link Kivo CLI with a click in the page.',
  },
  'code.tooManyStarts': {
    fr: 'Trop de lancements de Kivo CLI : réessayez dans un instant.',
    en: 'Too many starts of Kivo CLI: try again in a moment.',
  },
  'code.tooManyOpenings': {
    fr: 'Trop d’ouvertures d’un coup : réessayez dans un instant.',
    en: 'Too much opened at once: try again in a moment.',
  },
  'code.copyPathGesture': { fr: 'Copiez le chemin d’un clic.', en: 'Copy the path with a click.' },
  'kivoCli.updatedNotice': {
    fr: 'Kivo CLI {version} est installé ; il servira à la prochaine session de Code.',
    en: 'Kivo CLI {version} is installed; it will be used for the next Code session.',
  },
  'openFolder.title': { fr: 'Kivo Desktop n’a pas ouvert ce dossier', en: 'Kivo Desktop did not open this folder' },
  'openFolder.drive_root': {
    fr: 'Choisissez un dossier de projet, pas la racine d’un disque.',
    en: 'Choose a project folder, not the root of a drive.',
  },
  'openFolder.network': {
    fr: 'Un dossier réseau (\\\\serveur\\partage) ne s’ouvre pas depuis l’Explorateur : passez par sa lettre de lecteur, ou ouvrez-le dans Code avec « Ouvrir un dossier ».',
    en: 'A network folder (\\\\server\\share) does not open from File Explorer: use its drive letter, or open it in Code with “Open a folder”.',
  },
  'openFolder.device': {
    fr: 'Ce chemin désigne un périphérique, pas un dossier de projet.',
    en: 'This path is a device, not a project folder.',
  },
  'openFolder.invalid': { fr: 'Ce chemin n’est pas valable.', en: 'This path is not valid.' },
  'openFolder.too_long': { fr: 'Ce chemin est trop long.', en: 'This path is too long.' },
  'openFolder.missing': { fr: 'Ce dossier n’existe pas ou plus.', en: 'This folder does not exist.' },
  'openFolder.not_folder': { fr: 'Ce chemin n’est pas un dossier.', en: 'This path is not a folder.' },
  'trust.reducedTitle': { fr: 'Dossiers de confiance', en: 'Trusted folders' },
  'trust.reducedOne': {
    fr: '« {name} » est un dossier large : il reste de confiance, mais plus ses sous-dossiers. Chaque projet qu’il contient aura sa propre question.',
    en: '“{name}” is a broad folder: it stays trusted, but its subfolders no longer are. Each project inside it will be asked separately.',
  },
  'trust.reducedMany': {
    fr: '{n} dossiers larges ({names}) restent de confiance, mais plus leurs sous-dossiers. Chaque projet qu’ils contiennent aura sa propre question.',
    en: '{n} broad folders ({names}) stay trusted, but their subfolders no longer are. Each project inside them will be asked separately.',
  },
  'trust.reducedShortOne': {
    fr: 'Dossiers de confiance : « {name} » ne couvre plus ses sous-dossiers.',
    en: 'Trusted folders: “{name}” no longer covers its subfolders.',
  },
  'trust.reducedShortMany': {
    fr: 'Dossiers de confiance : {n} dossiers larges ne couvrent plus leurs sous-dossiers.',
    en: 'Trusted folders: {n} broad folders no longer cover their subfolders.',
  },
  'trusted.title': { fr: 'Dossiers de confiance', en: 'Trusted folders' },
  'trusted.intro': {
    fr: 'Kivo CLI, Git et le terminal ne travaillent que dans ces dossiers et leurs sous-dossiers. Un dossier retiré n’est plus de confiance : la question sera posée de nouveau à sa prochaine ouverture.',
    en: 'Kivo CLI, Git and the terminal only work in these folders and their subfolders. A removed folder is no longer trusted: the question will be asked again the next time it opens.',
  },
  'trusted.empty': {
    fr: 'Aucun dossier de confiance. La question est posée quand vous ouvrez un dossier dans Code.',
    en: 'No trusted folder. The question is asked when you open a folder in Code.',
  },
  'trusted.exact': { fr: 'ce dossier seulement', en: 'this folder only' },
  'trusted.remove': { fr: 'Retirer', en: 'Remove' },
  'trusted.removeLabel': { fr: 'Retirer la confiance à {name}', en: 'Stop trusting {name}' },
  'trusted.clear': { fr: 'Tout retirer…', en: 'Remove all…' },
  'trusted.clearQuestion': { fr: 'Retirer la confiance aux {n} dossiers ?', en: 'Stop trusting the {n} folders?' },
  'trusted.clearQuestionOne': { fr: 'Retirer la confiance à ce dossier ?', en: 'Stop trusting this folder?' },
  'trusted.clearYes': { fr: 'Tout retirer', en: 'Remove all' },
  'trusted.cancel': { fr: 'Annuler', en: 'Cancel' },
  'trusted.close': { fr: 'Fermer', en: 'Close' },
  'preview.openRefused': { fr: 'Ouvrez le navigateur d’un clic.', en: 'Open the browser with a click.' },
  'preview.captureName': { fr: 'Aperçu {date}', en: 'Preview {date}' },
  'preview.elementName': { fr: 'Élément {date}', en: 'Element {date}' },
  'remote.attachNotifyTitle': { fr: 'Une page veut piloter une session', en: 'A page wants to control a session' },
  'remote.attachNotifyBody': {
    fr: 'Ouvrez Kivo Desktop pour l’accepter ou la refuser. Sans réponse dans 2 minutes, le pilotage s’arrête.',
    en: 'Open Kivo Desktop to accept or refuse it. Without an answer within 2 minutes, remote control stops.',
  },
  'remote.hiddenNotifyTitle': { fr: 'Le pilotage à distance continue', en: 'Remote control goes on' },
  'remote.hiddenNotifyBody': {
    fr: 'La fenêtre est fermée, mais la session reste pilotable. Arrêtez-le depuis l’icône de Kivo Desktop.',
    en: 'The window is closed, but the session can still be controlled. Stop it from the Kivo Desktop icon.',
  },
  'remote.clickToShare': {
    fr: 'Choisissez « Piloter depuis un autre appareil » d’un clic.',
    en: 'Choose “Control from another device” with a click.',
  },
  'remote.agentTooOld': {
    fr: 'Mettez Kivo CLI à jour : piloter depuis un autre appareil demande Kivo CLI {version} ou plus récent.',
    en: 'Update Kivo CLI: controlling from another device needs Kivo CLI {version} or later.',
  },
  'remote.openSessionFirst': {
    fr: 'Ouvrez d’abord cette session dans Kivo Desktop.',
    en: 'Open this session in Kivo Desktop first.',
  },
  'remote.otherQuestion': {
    fr: 'Une autre question attend votre réponse dans la fenêtre de Kivo Desktop.',
    en: 'Another question is waiting for your answer in the Kivo Desktop window.',
  },
  'remote.cancelled': { fr: 'Pilotage à distance annulé.', en: 'Remote control cancelled.' },
  'remote.noReply': { fr: 'Kivo CLI n’a pas répondu.', en: 'Kivo CLI did not answer.' },
  'remote.unknownMode': {
    fr: 'Mode d’autorisation inconnu de Kivo Desktop : pilotage à distance refusé.',
    en: 'Kivo Desktop does not know this permission mode: remote control refused.',
  },
  'remote.refusedByAgent': {
    fr: 'Pilotage à distance refusé par Kivo CLI.',
    en: 'Remote control refused by Kivo CLI.',
  },
  'remote.notUnrestricted': {
    fr: 'Le mode Sans limite ne se pilote pas à distance : choisissez un autre mode pour cette session.',
    en: 'No limits mode cannot be controlled remotely: choose another mode for this session.',
  },
} as const satisfies TextTable
