import type { TextTable } from './language.ts'

/** The texts of the settings, of refused changes and of the questions before a sensitive change. */
export const settingsTexts = {
  'settings.closeToTray': {
    fr: 'Garder Kivo Desktop dans la zone de notification à la fermeture',
    en: 'Keep Kivo Desktop in the notification area when closed',
  },
  'settings.launchAtLogin': {
    fr: 'Lancer Kivo Desktop au démarrage de l’ordinateur',
    en: 'Open Kivo Desktop when the computer starts',
  },
  'settings.notifications': {
    fr: 'Afficher les notifications de Kivo Desktop',
    en: 'Show the notifications of Kivo Desktop',
  },
  'settings.shortcutOff': { fr: 'Aucun', en: 'None' },
  'settings.startHidden': {
    fr: 'Démarrer réduit dans la zone de notification',
    en: 'Start minimized in the notification area',
  },
  'settings.quickShortcut': { fr: 'Raccourci de la fenêtre rapide', en: 'Quick window shortcut' },
  'settings.captureShortcut': { fr: 'Raccourci de la capture d’écran', en: 'Screenshot shortcut' },
  'settings.shortcutTaken': {
    fr: 'Ce raccourci est déjà utilisé par une autre application.',
    en: 'This shortcut is already used by another application.',
  },
  'settings.shortcutInvalid': {
    fr: 'Ce raccourci n’est pas valable : choisissez une touche avec Ctrl, Alt ou Cmd.',
    en: 'This shortcut is not valid: pick a key with Ctrl, Alt or Cmd.',
  },
  'settings.shortcutSame': {
    fr: 'Chaque raccourci de l’appli doit être différent des autres.',
    en: 'Each app shortcut must be different from the others.',
  },
  'settings.shortcutReserved': {
    fr: 'Ce raccourci est réservé au système.',
    en: 'This shortcut is reserved by the system.',
  },
  'settings.quickOnTop': {
    fr: 'Fenêtre rapide au-dessus des autres fenêtres',
    en: 'Keep the quick window on top of other windows',
  },
  'settings.autoUpdate': { fr: 'Mettre à jour Kivo Desktop automatiquement', en: 'Update Kivo Desktop automatically' },
  'settings.kivoCliAutoUpdate': { fr: 'Mettre à jour Kivo CLI automatiquement', en: 'Update Kivo CLI automatically' },
  'settings.invalid': { fr: 'Réglage invalide.', en: 'Invalid setting.' },
  'settings.shortcutEditing': {
    fr: 'Ce raccourci sert déjà à écrire (copier, coller, annuler…) : choisissez-en un autre.',
    en: 'This shortcut is already used for editing (copy, paste, undo…): pick another one.',
  },
  'settings.refused': { fr: 'Changement annulé.', en: 'Change cancelled.' },
  'settings.shortcutWeak': {
    fr: 'Ce raccourci doit avoir deux touches de modification, dont Alt ou Maj (par exemple Alt+Maj+Espace).',
    en: 'This shortcut needs two modifier keys, one of them Alt or Shift (for example Alt+Shift+Space).',
  },
  'settings.shortcutAltGr': {
    fr: 'Ctrl+Alt est la touche AltGr sur beaucoup de claviers (€, @, #) : choisissez un autre raccourci.',
    en: 'Ctrl+Alt is the AltGr key on many keyboards (€, @, #): pick another shortcut.',
  },
  'settings.unavailable': {
    fr: 'Ce réglage n’existe pas sur cet ordinateur.',
    en: 'This setting does not exist on this computer.',
  },
  'settings.noGesture': {
    fr: 'Changez ce réglage d’un clic dans la page des réglages.',
    en: 'Change this setting with a click in the settings page.',
  },
  'settings.busy': {
    fr: 'Une autre question attend votre réponse dans Kivo Desktop.',
    en: 'Another question is waiting for your answer in Kivo Desktop.',
  },
  'settings.oneAtATime': {
    fr: 'Un seul réglage de ce genre à la fois.',
    en: 'Only one setting of this kind at a time.',
  },
  'settings.notHere': {
    fr: 'Changez ce réglage dans Réglages › Kivo Desktop.',
    en: 'Change this setting in Settings › Kivo Desktop.',
  },
  'settings.refusedRecently': {
    fr: 'Vous avez refusé ce changement il y a peu. Réessayez dans quelques minutes.',
    en: 'You refused this change a moment ago. Try again in a few minutes.',
  },
  'settings.tooMany': {
    fr: 'Trop de questions de réglage. Relancez Kivo Desktop pour en poser d’autres.',
    en: 'Too many setting questions. Restart Kivo Desktop to ask more.',
  },
  'settings.notCalm': {
    fr: 'Kivo Desktop pose sa question quand vous ne tapez plus dans la page. Réessayez.',
    en: 'Kivo Desktop asks its question once you stop typing in the page. Try again.',
  },
  'settings.explorerRemove': {
    fr: 'Retirer « Ouvrir dans Kivo Desktop » de l’Explorateur',
    en: 'Remove “Open in Kivo Desktop” from File Explorer',
  },
  'settings.trustedManage': { fr: 'Dossiers de confiance…', en: 'Trusted folders…' },
  'settings.unrestricted': { fr: 'Débloquer le mode Sans limite', en: 'Unlock No limits mode' },
  'confirm.moveToApplicationsTitle': {
    fr: 'Déplacer Kivo Desktop dans Applications ?',
    en: 'Move Kivo Desktop to Applications?',
  },
  'confirm.moveToApplicationsBody': {
    fr: 'Kivo Desktop ne peut se mettre à jour que depuis le dossier Applications. L’appli se rouvrira de là.',
    en: 'Kivo Desktop can only update itself from the Applications folder. The app will reopen from there.',
  },
  'confirm.moveToApplicationsOk': { fr: 'Déplacer dans Applications', en: 'Move to Applications' },
  'confirm.notNow': { fr: 'Pas maintenant', en: 'Not now' },
  'confirm.moveFailedTitle': { fr: 'Kivo Desktop n’a pas pu se déplacer', en: 'Kivo Desktop could not move' },
  'confirm.moveFailedBody': {
    fr: 'Fermez Kivo Desktop, glissez son icône dans le dossier Applications, puis rouvrez-la de là.',
    en: 'Quit Kivo Desktop, drag its icon to the Applications folder, then open it again from there.',
  },
  'confirm.open': { fr: 'Ouvrir', en: 'Open' },
  'confirm.autoUpdateTitle': { fr: 'Couper les mises à jour automatiques ?', en: 'Turn off automatic updates?' },
  'confirm.autoUpdateBody': {
    fr: 'Kivo Desktop ne recevra plus les corrections, dont celles de sécurité, tant que vous ne les rallumez pas.',
    en: 'Kivo Desktop will no longer get fixes, security fixes included, until you turn them back on.',
  },
  'confirm.openAtLoginTitle': {
    fr: 'Lancer Kivo Desktop au démarrage de l’ordinateur ?',
    en: 'Start Kivo Desktop when the computer starts?',
  },
  'confirm.openAtLoginBody': {
    fr: 'Kivo Desktop s’ouvrira à chaque ouverture de session.',
    en: 'Kivo Desktop will open each time you sign in.',
  },
  'confirm.yes': { fr: 'Confirmer', en: 'Confirm' },
  'confirm.clipboardShortcutTitle': {
    fr: 'Lire le presse-papiers avec {shortcut} ?',
    en: 'Read the clipboard with {shortcut}?',
  },
  'confirm.clipboardShortcutBody': {
    fr: 'À chaque appui sur ce raccourci, Kivo Desktop lira ce que vous avez copié et le joindra dans la fenêtre rapide. Rien n’est envoyé sans Envoyer.',
    en: 'Each time you press this shortcut, Kivo Desktop will read what you copied and attach it in the quick window. Nothing is sent without Send.',
  },
  'confirm.dictateShortcutTitle': {
    fr: 'Ouvrir le micro avec {shortcut} ?',
    en: 'Open the microphone with {shortcut}?',
  },
  'confirm.dictateShortcutBody': {
    fr: 'Tant que vous tenez ce raccourci, Kivo Desktop écoute le micro et écrit le texte dans la fenêtre rapide. Rien n’est envoyé sans Envoyer.',
    en: 'While you hold this shortcut, Kivo Desktop listens to the microphone and writes the text in the quick window. Nothing is sent without Send.',
  },
  'confirm.pinnedTitlesTitle': {
    fr: 'Montrer les titres des conversations épinglées ?',
    en: 'Show the titles of pinned chats?',
  },
  'confirm.pinnedTitlesBody': {
    fr: 'Ils paraîtront dans le menu de l’icône. Sous Windows, ce menu est gardé sur le disque de l’ordinateur.',
    en: 'They will show in the icon menu. On Windows, this menu is kept on the computer’s disk.',
  },
  'confirm.unrestrictedTitle': { fr: 'Débloquer le mode Sans limite ?', en: 'Unlock No limits mode?' },
  'confirm.unrestrictedBody': {
    fr: 'Vous pourrez alors choisir le mode Sans limite dans Code : pour une session, avec une confirmation à chaque passage ; ou pour un dossier (« Garder le mode choisi »), avec une confirmation, et les sessions suivantes de ce dossier y démarreront ensuite sans nouvelle question. Kivo y agit sans rien vous demander, publications comprises : git push, déploiements, envois vers un serveur. Seuls les paiements, le DNS et les envois en masse par les connecteurs restent demandés. Un texte piégé qu’il lirait (e-mail, page web, fichier) peut le pousser à publier votre code ou à envoyer vos données sur un serveur.\n\nLe déblocage vaut sur cet ordinateur, pour les sessions de Code ouvertes ensuite. Une organisation qui interdit le mode Autonome interdit aussi celui-ci. Le couper ferme les sessions de Code ouvertes avec lui et ramène en Autonome les dossiers qui gardaient ce mode.',
    en: 'You will then be able to choose No limits mode in Code: for one session, with a confirmation each time; or for a folder (“Keep the chosen mode”), with a confirmation, after which the next sessions of this folder will start in it with no new question. In it, Kivo acts without asking you anything, publishing included: git push, deployments, sending to a server. Only payments, DNS and mass sends through connectors are still asked. A booby-trapped text it reads (email, web page, file) can push it to publish your code or send your data to a server.\n\nThe unlock applies on this computer, to the Code sessions opened afterwards. An organization that forbids Autonomous mode forbids this one too. Turning it off closes the Code sessions opened with it and brings the folders that kept this mode back to Autonomous.',
  },
  'confirm.unrestrictedOk': { fr: 'Débloquer', en: 'Unlock' },
  'confirm.unrestrictedKeptLeftTitle': { fr: 'Mode Sans limite bloqué', en: 'No limits mode locked' },
  'confirm.unrestrictedKeptLeftBody': {
    fr: 'Kivo CLI n’a pas pu ramener en Autonome les dossiers qui gardaient le mode Sans limite. Ils n’y démarrent plus tant que le mode reste bloqué, et Kivo Desktop les ramènera en Autonome avant toute session de Code dès que Kivo CLI {version} ou plus récent sera là.',
    en: 'Kivo CLI could not bring the folders that kept No limits mode back to Autonomous. They no longer start in it while the mode stays locked, and Kivo Desktop will bring them back to Autonomous before any Code session as soon as Kivo CLI {version} or later is there.',
  },
  'confirm.unrestrictedOldBody': {
    fr: 'Le mode Sans limite demande Kivo CLI {version} ou plus récent sur cet ordinateur. Mettez Kivo CLI à jour (Kivo Desktop le fait chaque jour, ou « kivo update » dans un terminal), puis réessayez.',
    en: 'No limits mode needs Kivo CLI {version} or later on this computer. Update Kivo CLI (Kivo Desktop does it every day, or “kivo update” in a terminal), then try again.',
  },
  'confirm.unrestrictedMissingBody': {
    fr: 'Kivo CLI n’est pas installé sur cet ordinateur, ou ne répond pas. Le mode Sans limite demande Kivo CLI {version} ou plus récent.',
    en: 'Kivo CLI is not installed on this computer, or is not responding. No limits mode needs Kivo CLI {version} or later.',
  },
  'confirm.unrestrictedUnlockFailedTitle': { fr: 'Mode Sans limite pas débloqué', en: 'No limits mode not unlocked' },
  'confirm.unrestrictedUnlockFailedBody': {
    fr: 'Kivo CLI n’a pas pu ramener d’abord en Autonome les dossiers qui gardaient le mode Sans limite. Rien n’a changé : réessayez dans un instant.',
    en: 'Kivo CLI could not first bring the folders that kept No limits mode back to Autonomous. Nothing changed: try again in a moment.',
  },
  'confirm.autoUpdateOk': { fr: 'Couper les mises à jour', en: 'Turn off updates' },
  'confirm.openAtLoginOk': { fr: 'Lancer au démarrage', en: 'Start with the computer' },
  'confirm.clipboardShortcutOk': { fr: 'Utiliser ce raccourci', en: 'Use this shortcut' },
  'confirm.dictateShortcutOk': { fr: 'Utiliser ce raccourci', en: 'Use this shortcut' },
  'confirm.pinnedTitlesOk': { fr: 'Montrer les titres', en: 'Show the titles' },
  'confirm.kivoCliAutoUpdateTitle': {
    fr: 'Ne plus mettre à jour Kivo CLI automatiquement ?',
    en: 'Stop updating Kivo CLI automatically?',
  },
  'confirm.kivoCliAutoUpdateBody': {
    fr: 'Kivo CLI ne recevra plus ses corrections, dont celles de sécurité, tant que vous ne rallumez pas ce réglage.',
    en: 'Kivo CLI will no longer get its fixes, security fixes included, until you turn this setting back on.',
  },
  'confirm.kivoCliAutoUpdateOk': { fr: 'Couper la mise à jour', en: 'Turn off the update' },
  'confirm.microphoneTitle': {
    fr: 'Laisser Kivo AI ouvrir le micro sans demander ?',
    en: 'Let Kivo AI open the microphone without asking?',
  },
  'confirm.microphoneBody': {
    fr: 'Le site pourra ouvrir le micro (dictée, appel vocal, réunion) sans vous poser la question à chaque fois. Vous pourrez revenir à « Demander » dans les réglages.',
    en: 'The site will be able to open the microphone (dictation, voice call, meeting) without asking you each time. You can go back to “Ask” in the settings.',
  },
  'confirm.microphoneOk': { fr: 'Autoriser le micro', en: 'Allow the microphone' },
  'confirm.cameraTitle': {
    fr: 'Laisser Kivo AI ouvrir la caméra sans demander ?',
    en: 'Let Kivo AI open the camera without asking?',
  },
  'confirm.cameraBody': {
    fr: 'Le site pourra ouvrir la caméra sans vous poser la question à chaque fois. Vous pourrez revenir à « Demander » dans les réglages.',
    en: 'The site will be able to open the camera without asking you each time. You can go back to “Ask” in the settings.',
  },
  'confirm.cameraOk': { fr: 'Autoriser la caméra', en: 'Allow the camera' },
  'confirm.explorerMenuTitle': {
    fr: 'Ajouter « Ouvrir dans Kivo Desktop » à l’Explorateur ?',
    en: 'Add “Open in Kivo Desktop” to File Explorer?',
  },
  'confirm.explorerMenuBody': {
    fr: 'Le clic droit sur un dossier proposera de l’ouvrir dans Code. Kivo Desktop l’écrit dans les réglages Windows de votre compte.',
    en: 'Right-clicking a folder will offer to open it in Code. Kivo Desktop writes it in the Windows settings of your account.',
  },
  'confirm.explorerMenuOk': { fr: 'Ajouter', en: 'Add' },
  'permission.micTitle': {
    fr: 'Autoriser Kivo Desktop à utiliser le micro ?',
    en: 'Allow Kivo Desktop to use the microphone?',
  },
  'permission.camTitle': {
    fr: 'Autoriser Kivo Desktop à utiliser la caméra ?',
    en: 'Allow Kivo Desktop to use the camera?',
  },
  'permission.micCamTitle': {
    fr: 'Autoriser Kivo Desktop à utiliser le micro et la caméra ?',
    en: 'Allow Kivo Desktop to use the microphone and camera?',
  },
  'permission.body': {
    fr: 'Votre réponse est gardée ; vous pourrez la changer dans Réglages › Kivo Desktop.',
    en: 'Your answer is kept; you can change it in Settings › Kivo Desktop.',
  },
  'permission.allow': { fr: 'Autoriser', en: 'Allow' },
  'permission.deny': { fr: 'Refuser', en: 'Deny' },
  'explorerMenu.failedBody': {
    fr: 'Windows a refusé la modification. Réessayez, ou réinstallez Kivo Desktop avec l’option « Ouvrir dans Kivo Desktop ».',
    en: 'Windows refused the change. Try again, or reinstall Kivo Desktop with the “Open in Kivo Desktop” option.',
  },
} as const satisfies TextTable
