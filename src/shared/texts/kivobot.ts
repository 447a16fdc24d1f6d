import type { TextTable } from './language.ts'

/** The texts about the link between this computer and Kivo Bot. */
export const kivobotTexts = {
  'kivobot.title': { fr: 'Kivo Bot', en: 'Kivo Bot' },
  'kivobot.state.active': { fr: 'Kivo Bot est en veille', en: 'Kivo Bot is on watch' },
  'kivobot.state.paused': { fr: 'Kivo Bot est en pause', en: 'Kivo Bot is paused' },
  'kivobot.pending': { fr: 'À valider ({n})', en: 'To approve ({n})' },
  'kivobot.pendingNone': { fr: 'À valider', en: 'To approve' },
  'kivobot.write': { fr: 'Écrire à Kivo Bot', en: 'Write to Kivo Bot' },
  'kivobot.pauseWatch': { fr: 'Pause de la veille 1 h', en: 'Pause the watch for 1 h' },
  'kivobot.pcLinked': { fr: 'Ce PC : relié', en: 'This PC: linked' },
  'kivobot.pcPairing': { fr: 'Ce PC : liaison en cours', en: 'This PC: linking' },
  'kivobot.pcOffline': { fr: 'Ce PC : relié, hors ligne', en: 'This PC: linked, offline' },
  'kivobot.pcUnlinked': { fr: 'Ce PC : non relié', en: 'This PC: not linked' },
  'kivobot.unlink': { fr: 'Délier ce PC', en: 'Unlink this PC' },
  'kivobot.link': { fr: 'Relier ce PC…', en: 'Link this PC…' },
  'kivobot.unread': { fr: 'Nouveautés : {n}', en: 'News: {n}' },
  'kivobot.notice.title': { fr: 'Kivo Bot vous propose une tâche', en: 'Kivo Bot offers you a task' },
  'kivobot.notice.body': {
    fr: 'Ouvrez Kivo Desktop pour la lire et l’accepter.',
    en: 'Open Kivo Desktop to read and accept it.',
  },
  'kivobot.linkConfirm.title': { fr: 'Relier ce PC à Kivo Bot ?', en: 'Link this PC to Kivo Bot?' },
  'kivobot.linkConfirm.body': {
    fr: 'Kivo Bot pourra proposer des tâches à cet ordinateur. Chaque tâche s’affichera en entier ici et ne démarrera qu’après votre clic. Un code s’affichera pour confirmer sur le site.',
    en: 'Kivo Bot will be able to offer tasks to this computer. Each task is shown in full here and only starts after your click. A code will appear to confirm on the site.',
  },
  'kivobot.linkConfirm.ok': { fr: 'Relier', en: 'Link' },
  'kivobot.code.title': { fr: 'Code de liaison : {code}', en: 'Link code: {code}' },
  'kivobot.code.body': {
    fr: 'Saisissez ce code sur le site, dans Kivo Bot, Votre PC. Il est valable 10 minutes.',
    en: 'Type this code on the site, in Kivo Bot, Your PC. It is valid for 10 minutes.',
  },
  'kivobot.unlinkConfirm.title': { fr: 'Délier ce PC de Kivo Bot ?', en: 'Unlink this PC from Kivo Bot?' },
  'kivobot.unlinkConfirm.body': {
    fr: 'Kivo Bot ne pourra plus lui proposer de tâches. Pour le relier de nouveau, recommencez depuis le site.',
    en: 'Kivo Bot will no longer be able to offer it tasks. To link it again, start over from the site.',
  },
  'kivobot.unlinkConfirm.ok': { fr: 'Délier', en: 'Unlink' },
  'kivobot.keychain': {
    fr: 'Le trousseau du système n’est pas disponible : ce PC ne peut pas être relié (la clé ne serait pas protégée).',
    en: 'The system keychain is not available: this PC cannot be linked (the key would not be protected).',
  },
  'kivobot.linkFailed': {
    fr: 'La liaison a échoué. Vérifiez votre connexion et votre forfait, puis réessayez.',
    en: 'Linking failed. Check your connection and your plan, then try again.',
  },
  'kivobot.linkRefused': {
    fr: 'Connectez-vous à Kivo AI dans cette fenêtre, ouvrez Kivo Bot, puis réessayez.',
    en: 'Sign in to Kivo AI in this window, open Kivo Bot, then try again.',
  },
  'kivobot.notDone.kivo_cli_missing': {
    fr: 'La tâche n’a pas pu être faite : Kivo CLI n’est pas installé sur ce PC, ou il est trop ancien.',
    en: 'The task could not be done: Kivo CLI is not installed on this PC, or it is too old.',
  },
  'kivobot.notDone.needs_login': {
    fr: 'La tâche n’a pas pu être faite : Kivo CLI n’est relié à aucun compte sur ce PC.',
    en: 'The task could not be done: Kivo CLI is not linked to an account on this PC.',
  },
  'kivobot.notDone.wrong_account': {
    fr: 'La tâche n’a pas pu être faite : Kivo CLI est relié à un autre compte sur ce PC.',
    en: 'The task could not be done: Kivo CLI is linked to another account on this PC.',
  },
  'kivobot.notDone.folder_missing': {
    fr: 'La tâche n’a pas pu être faite : le dossier choisi n’existe plus.',
    en: 'The task could not be done: the chosen folder no longer exists.',
  },
  'kivobot.notDone.timeout': {
    fr: 'La tâche a été arrêtée au bout de 30 minutes.',
    en: 'The task was stopped after 30 minutes.',
  },
  'kivobot.notDone.hash_mismatch': { fr: 'La tâche n’a pas pu être faite.', en: 'The task could not be done.' },
  'kivobot.notDone.error': { fr: 'La tâche n’a pas pu être faite.', en: 'The task could not be done.' },
  'kivobot.notDone.expired': {
    fr: 'La tâche proposée a expiré avant d’être lancée.',
    en: 'The offered task expired before it was started.',
  },
  'kivobot.notDone.offline': {
    fr: 'Kivo Bot n’est pas joignable pour le moment. La tâche reste à valider.',
    en: 'Kivo Bot cannot be reached right now. The task still needs your approval.',
  },
  'kivobot.notDone.busy': {
    fr: 'Une autre tâche est en cours sur ce PC. Celle-ci reste à valider.',
    en: 'Another task is running on this PC. This one still needs your approval.',
  },
  'kivobot.taskRunning': { fr: 'Tâche en cours sur ce PC', en: 'Task running on this PC' },
  'kivobot.taskStop': { fr: 'Arrêter la tâche', en: 'Stop the task' },
} as const satisfies TextTable
