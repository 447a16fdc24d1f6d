import { DOWNLOAD_HOST } from '../config.ts'
import type { TextTable } from './language.ts'

/** The texts about background work, downloads and updates, and the questions before closing or quitting. */
export const noticeTexts = {
  'notify.trayHint': { fr: 'Kivo Desktop reste ouvert', en: 'Kivo Desktop is still running' },
  'notify.trayHintBody': {
    fr: 'L’appli continue dans la zone de notification. Vous pouvez changer cela dans Réglages › Kivo Desktop.',
    en: 'The app keeps running in the notification area. You can change this in Settings › Kivo Desktop.',
  },
  'notify.backgroundTitle': { fr: 'Kivo continue en arrière-plan', en: 'Kivo keeps going in the background' },
  'notify.backgroundBody': {
    fr: 'Vous serez prévenu quand il aura fini ou qu’il vous attendra. Rouvrez Kivo Desktop depuis la zone de notification.',
    en: 'You will be told when it is done or waiting for you. Reopen Kivo Desktop from the notification area.',
  },
  'notify.backgroundBodyMac': {
    fr: 'Vous serez prévenu quand il aura fini ou qu’il vous attendra. Rouvrez Kivo Desktop depuis le Dock.',
    en: 'You will be told when it is done or waiting for you. Reopen Kivo Desktop from the Dock.',
  },
  'notify.shortcutTaken': { fr: 'Raccourci indisponible', en: 'Shortcut unavailable' },
  'notify.shortcutTakenBody': {
    fr: '{shortcut} est déjà utilisé par une autre application. Choisissez-en un autre dans Réglages › Kivo Desktop › Raccourcis clavier.',
    en: '{shortcut} is already used by another application. Pick another one in Settings › Kivo Desktop › Keyboard shortcuts.',
  },
  'notify.notOpened': { fr: 'Ouverture impossible', en: 'Could not open it' },
  'notify.notOpenedBody': {
    fr: 'Votre système n’a pas pu ouvrir {target}',
    en: 'Your system could not open {target}',
  },
  'notify.updateReady': { fr: 'Mise à jour prête', en: 'Update ready' },
  'notify.updateReadyBody': {
    fr: 'Kivo Desktop {version} s’installera au prochain redémarrage.',
    en: 'Kivo Desktop {version} will be installed on the next restart.',
  },
  'notify.updateFailed': { fr: 'Mise à jour pas prête', en: 'Update not ready' },
  'notify.updateFailedBody': {
    fr: `La nouvelle version de Kivo Desktop n’a pas pu se préparer. Elle sera retentée plus tard. Vous pouvez aussi la télécharger sur ${DOWNLOAD_HOST}.`,
    en: `The new version of Kivo Desktop could not be prepared. It will be tried again later. You can also download it from ${DOWNLOAD_HOST}.`,
  },
  'notify.updateFailedMove': {
    fr: 'La nouvelle version de Kivo Desktop ne s’installe que depuis le dossier Applications : glissez Kivo Desktop dans Applications, puis rouvrez-la depuis ce dossier.',
    en: 'The new version of Kivo Desktop only installs from the Applications folder: drag Kivo Desktop to Applications, then open it again from there.',
  },
  'activity.answer1': { fr: 'Kivo écrit une réponse', en: 'Kivo is writing an answer' },
  'activity.answerN': { fr: 'Kivo écrit {count} réponses', en: 'Kivo is writing {count} answers' },
  'activity.research': { fr: 'Recherche approfondie en cours', en: 'Deep research in progress' },
  'activity.media': { fr: 'Création en cours', en: 'Creating' },
  'activity.call': { fr: 'Appel en cours', en: 'Call in progress' },
  'finish.title': { fr: 'Kivo a fini', en: 'Kivo is done' },
  'finish.answer': { fr: 'Votre réponse est prête.', en: 'Your answer is ready.' },
  'finish.research': { fr: 'La recherche approfondie est terminée.', en: 'The deep research is done.' },
  'finish.image': { fr: 'L’image est prête.', en: 'The image is ready.' },
  'finish.video': { fr: 'La vidéo est prête.', en: 'The video is ready.' },
  'download.saveTitle': { fr: 'Enregistrer le fichier', en: 'Save file' },
  'download.exportTitle': { fr: 'Exporter la conversation', en: 'Export the conversation' },
  'download.done': { fr: 'Téléchargement terminé', en: 'Download complete' },
  'download.doneBody': { fr: '{name}', en: '{name}' },
  'download.failed': { fr: 'Le téléchargement a échoué', en: 'The download failed' },
  'download.open': { fr: 'Ouvrir', en: 'Open' },
  'download.showInFolder': { fr: 'Afficher dans le dossier', en: 'Show in folder' },
  'update.none': { fr: 'Kivo Desktop est à jour.', en: 'Kivo Desktop is up to date.' },
  'update.noneDetail': { fr: 'Vous avez la version {version}.', en: 'You have version {version}.' },
  'update.available': { fr: 'Une mise à jour est en cours de téléchargement.', en: 'An update is downloading.' },
  'update.availableDetail': {
    fr: 'Kivo Desktop {version} sera prête dans un instant.',
    en: 'Kivo Desktop {version} will be ready in a moment.',
  },
  'update.waits': { fr: 'Une nouvelle version existe.', en: 'There is a new version.' },
  'update.waitsDetail': {
    fr: 'Kivo Desktop {version} s’installera quand les mises à jour automatiques seront activées.',
    en: 'Kivo Desktop {version} will be installed once automatic updates are on.',
  },
  'update.error': { fr: 'La vérification des mises à jour n’a pas abouti.', en: 'The update check did not succeed.' },
  'update.errorDetail': { fr: 'Réessayez plus tard.', en: 'Try again later.' },
  'update.upToDate': { fr: 'Kivo Desktop est à jour.', en: 'Kivo Desktop is up to date.' },
  'update.downloading': { fr: 'La mise à jour se télécharge.', en: 'The update is downloading.' },
  'update.ready': {
    fr: 'La mise à jour est prête : elle s’installera au prochain redémarrage.',
    en: 'The update is ready: it will be installed on the next restart.',
  },
  'update.unavailable': {
    fr: 'Les mises à jour automatiques ne sont pas disponibles dans cette version.',
    en: 'Automatic updates are not available in this version.',
  },
  'update.failed': {
    fr: 'La vérification des mises à jour n’a pas abouti. Réessayez plus tard.',
    en: 'The update check did not succeed. Try again later.',
  },
  'leave.titleKivo': { fr: 'Kivo travaille encore dans cette fenêtre', en: 'Kivo is still working in this window' },
  'leave.titleTerminal': {
    fr: 'Un terminal tourne encore dans cette fenêtre',
    en: 'A terminal is still running in this window',
  },
  'leave.titleTerminals': {
    fr: 'Des terminaux tournent encore dans cette fenêtre',
    en: 'Terminals are still running in this window',
  },
  'leave.appTitleKivo': { fr: 'Kivo travaille encore', en: 'Kivo is still working' },
  'leave.appTitleTerminal': {
    fr: 'Un terminal tourne encore dans l’outil de code',
    en: 'A terminal is still running in the code tool',
  },
  'leave.appTitleTerminals': {
    fr: 'Des terminaux tournent encore dans l’outil de code',
    en: 'Terminals are still running in the code tool',
  },
  'leave.titleRecording': { fr: 'Une réunion est en cours d’enregistrement', en: 'A meeting is being recorded' },
  'leave.recording': {
    fr: 'L’enregistrement de la réunion s’arrêtera.',
    en: 'The recording of the meeting will stop.',
  },
  'leave.titleUnsaved': { fr: '« {name} » n’est pas enregistré', en: '“{name}” is not saved' },
  'leave.titleUnsavedMany': { fr: '{n} fichiers ne sont pas enregistrés', en: '{n} files are not saved' },
  'leave.unsaved': {
    fr: 'Ce que vous avez écrit dans l’éditeur sans l’enregistrer sera perdu.',
    en: 'What you wrote in the editor and did not save will be lost.',
  },
  'leave.whatKivo': { fr: 'Kivo au milieu de son travail', en: 'Kivo in the middle of its work' },
  'leave.whatTerminal': {
    fr: 'le terminal de l’outil de code et ce qui y tourne',
    en: 'the code tool terminal and what runs in it',
  },
  'leave.whatTerminals': {
    fr: 'les terminaux de l’outil de code et ce qui y tourne',
    en: 'the code tool terminals and what runs in them',
  },
  'leave.whatBoth': { fr: 'Kivo et les terminaux de l’outil de code', en: 'Kivo and the code tool terminals' },
  'leave.reload': { fr: 'Recharger la page arrête {what}.', en: 'Reloading the page stops {what}.' },
  'leave.close': { fr: 'Fermer la fenêtre arrête {what}.', en: 'Closing the window stops {what}.' },
  'leave.quit': { fr: 'Quitter Kivo Desktop arrête {what}.', en: 'Quitting Kivo Desktop stops {what}.' },
  'leave.update': {
    fr: 'Redémarrer pour la mise à jour arrête {what}.',
    en: 'Restarting for the update stops {what}.',
  },
  'leave.history': {
    fr: 'Changer de page recharge cette fenêtre et arrête {what}.',
    en: 'Changing page reloads this window and stops {what}.',
  },
  'leave.kept': { fr: 'Les fichiers déjà modifiés restent tels quels.', en: 'Files already changed stay as they are.' },
  'leave.updateLater': {
    fr: 'Sinon, la mise à jour s’installera à la fermeture de Kivo Desktop.',
    en: 'Otherwise, the update will be installed when Kivo Desktop closes.',
  },
  'leave.reloadYes': { fr: 'Recharger quand même', en: 'Reload anyway' },
  'leave.closeYes': { fr: 'Fermer quand même', en: 'Close anyway' },
  'leave.background': { fr: 'Finir en arrière-plan', en: 'Finish in the background' },
  'leave.backgroundDetail': {
    fr: '« Finir en arrière-plan » cache la fenêtre : Kivo continue et vous prévient quand il a fini, attend votre autorisation ou a une question.',
    en: '“Finish in the background” hides the window: Kivo keeps going and lets you know when it is done, waits for your permission or has a question.',
  },
  'leave.quitYes': { fr: 'Quitter quand même', en: 'Quit anyway' },
  'leave.updateYes': { fr: 'Redémarrer quand même', en: 'Restart anyway' },
  'leave.historyYes': { fr: 'Changer de page quand même', en: 'Change page anyway' },
} as const satisfies TextTable
