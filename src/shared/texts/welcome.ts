/*
 * Keeps the French and English wording side by side under one key and gives out one of the two,
 * with its values filled in. `as const` keeps each sentence as a literal type while `satisfies`
 * checks the shape of the table, so both the list of keys and the placeholders that a key accepts
 * are derived from the sentences themselves. Two kinds of insertion meet here: `${…}` puts a host
 * from the configuration in once, when the module loads, while `{…}` waits for a value at each
 * call of `wt`. Both languages of an entry must therefore use the same placeholder names.
 */
import { DOWNLOAD_HOST, GIT_HOST } from '../config.ts'
import { fillText, frenchSpaces, type Lang, type PlaceholderOf, type TextTable, type Values } from './language.ts'

/** The texts of the welcome assistant, of its entry in the Help menu, and of the page shown while the site loads. */
export const WELCOME_TEXTS = {
  'welcome.window': { fr: 'Bienvenue dans {product}', en: 'Welcome to {product}' },
  'welcome.title': { fr: 'Bienvenue dans {product}', en: 'Welcome to {product}' },
  'welcome.subtitle': {
    fr: 'Quelques réglages pour bien démarrer. Chaque étape peut être passée.',
    en: 'A few settings to get you started. Every step can be skipped.',
  },
  'welcome.stepOf': { fr: 'Étape {n} sur {total}', en: 'Step {n} of {total}' },
  'welcome.skip': { fr: 'Passer', en: 'Skip' },
  'welcome.next': { fr: 'Continuer', en: 'Continue' },
  'welcome.back': { fr: 'Retour', en: 'Back' },
  'welcome.finish': { fr: 'Terminer', en: 'Finish' },
  'welcome.copy': { fr: 'Copier', en: 'Copy' },
  'welcome.copied': { fr: 'Copié', en: 'Copied' },
  'welcome.footnote': {
    fr: 'Cet assistant se rouvre depuis le menu Aide. Rien n’est envoyé à Kivo AI, sauf la connexion à votre compte.',
    en: 'This assistant reopens from the Help menu. Nothing is sent to Kivo AI, except signing in to your account.',
  },
  'welcome.footnoteMenu': {
    fr: 'Cet assistant se rouvre depuis le menu ☰ › Aide. Rien n’est envoyé à Kivo AI, sauf la connexion à votre compte.',
    en: 'This assistant reopens from the ☰ › Help menu. Nothing is sent to Kivo AI, except signing in to your account.',
  },
  'status.done': { fr: 'Fait', en: 'Done' },
  'status.todo': { fr: 'À faire', en: 'To do' },
  'status.skipped': { fr: 'Passée', en: 'Skipped' },
  'status.working': { fr: 'En cours', en: 'In progress' },
  'status.error': { fr: 'À reprendre', en: 'Needs attention' },
  'status.blocked': { fr: 'Plus tard', en: 'Later' },
  'menu.welcome': { fr: 'Assistant de bienvenue…', en: 'Welcome assistant…' },
  'account.title': { fr: 'Se connecter à Kivo AI', en: 'Sign in to Kivo AI' },
  'account.body': {
    fr: 'Connectez-vous à votre compte Kivo AI dans {product}. La page de connexion s’ouvre dans la fenêtre de l’appli ; cet assistant revient ensuite.',
    en: 'Sign in to your Kivo AI account in {product}. The sign-in page opens in the app window; this assistant comes back afterwards.',
  },
  'account.signedIn': { fr: 'Vous êtes connecté.', en: 'You are signed in.' },
  'account.signedOut': { fr: 'Vous n’êtes pas encore connecté.', en: 'You are not signed in yet.' },
  'account.signIn': { fr: 'Se connecter', en: 'Sign in' },
  'account.recheck': { fr: 'Vérifier', en: 'Check again' },
  'account.waiting': {
    fr: 'Connectez-vous dans la fenêtre de {product}. Cet assistant revient quand c’est fait.',
    en: 'Sign in in the {product} window. This assistant comes back when you are done.',
  },
  'account.noProtocol': {
    fr: 'Les liens kivoai:// ne sont pas associés à {product} : après une connexion par Google, Apple, Microsoft ou GitHub, le navigateur ne pourra pas revenir dans l’appli. Utilisez l’e-mail et le mot de passe, ou réinstallez {product} avec cette option.',
    en: 'kivoai:// links are not associated with {product}: after signing in with Google, Apple, Microsoft or GitHub, the browser cannot come back to the app. Use your email and password, or reinstall {product} with this option.',
  },
  'kivo.title': { fr: 'Kivo CLI', en: 'Kivo CLI' },
  'kivo.body': {
    fr: 'Kivo CLI est l’agent de code de Kivo AI : il travaille dans vos dossiers, dans le terminal ou depuis Code dans {product}. Il se met ensuite à jour tout seul.',
    en: 'Kivo CLI is the Kivo AI coding agent: it works in your folders, in the terminal or from Code in {product}. It then keeps itself up to date.',
  },
  'kivo.installed': { fr: 'Kivo CLI {version} est installé.', en: 'Kivo CLI {version} is installed.' },
  'kivo.installedNoVersion': {
    fr: 'Kivo CLI est installé, mais sa version n’a pas pu être lue.',
    en: 'Kivo CLI is installed, but its version could not be read.',
  },
  'kivo.missing': { fr: 'Kivo CLI n’est pas installé.', en: 'Kivo CLI is not installed.' },
  'kivo.bundled': { fr: '{product} fournit Kivo CLI {version}.', en: '{product} comes with Kivo CLI {version}.' },
  'kivo.download': {
    fr: `Kivo CLI sera téléchargé depuis ${DOWNLOAD_HOST}, vérifié par sa signature, puis installé pour votre compte et disponible dans tout nouveau terminal. Rien n’est téléchargé sans votre accord.`,
    en: `Kivo CLI will be downloaded from ${DOWNLOAD_HOST}, checked by its signature, then installed for your account and available in any new terminal. Nothing is downloaded without your consent.`,
  },
  'kivo.downloadInstall': { fr: 'Télécharger et installer Kivo CLI', en: 'Download and install Kivo CLI' },
  'kivo.downloading': {
    fr: `Téléchargement de Kivo CLI depuis ${DOWNLOAD_HOST}…`,
    en: `Downloading Kivo CLI from ${DOWNLOAD_HOST}…`,
  },
  'kivo.downloadFailed': {
    fr: 'Kivo CLI n’a pas pu être téléchargé ({reason}). Vérifiez votre connexion, puis réessayez.',
    en: 'Kivo CLI could not be downloaded ({reason}). Check your connection, then try again.',
  },
  'kivo.troubleshooting': { fr: 'Dépannage', en: 'Troubleshooting' },
  'kivo.failedWindows': {
    fr: 'Si Windows l’a bloqué (Smart App Control), la page de dépannage explique quoi faire.',
    en: 'If Windows blocked it (Smart App Control), the troubleshooting page explains what to do.',
  },
  'kivo.install': { fr: 'Installer Kivo CLI', en: 'Install Kivo CLI' },
  'kivo.update': { fr: 'Mettre à jour Kivo CLI', en: 'Update Kivo CLI' },
  'kivo.docs': { fr: 'Comment l’installer', en: 'How to install it' },
  'kivo.where': {
    fr: 'Kivo CLI sera installé pour votre compte et disponible dans tout nouveau terminal.',
    en: 'Kivo CLI will be installed for your account and available in any new terminal.',
  },
  'kivo.updateRequired': {
    fr: 'Code demande Kivo CLI {min} ou plus récent.',
    en: 'Code needs Kivo CLI {min} or later.',
  },
  'kivo.upToDate': {
    fr: 'Kivo CLI {version} est la dernière version publiée. Code demandera une mise à jour dès qu’une version plus récente sera disponible.',
    en: 'Kivo CLI {version} is the latest published version. Code will ask for an update as soon as a newer version is available.',
  },
  'kivo.updated': { fr: 'Kivo CLI est passé à la version {version}.', en: 'Kivo CLI is now version {version}.' },
  'kivo.installedNow': {
    fr: 'C’est fait : ouvrez un nouveau terminal pour vous servir de Kivo CLI.',
    en: 'Done: open a new terminal to use Kivo CLI.',
  },
  'kivo.pathFailed': {
    fr: 'Kivo CLI est installé, mais son dossier n’a pas pu être ajouté au PATH : ajoutez {dir} à la main.',
    en: 'Kivo CLI is installed, but its folder could not be added to the PATH: add {dir} yourself.',
  },
  'kivo.kept': {
    fr: 'Une version plus récente de Kivo CLI ({version}) est déjà installée : elle est gardée.',
    en: 'A newer version of Kivo CLI ({version}) is already installed: it is kept.',
  },
  'kivo.failed': {
    fr: 'Kivo CLI n’a pas pu être installé : {reason}',
    en: 'Kivo CLI could not be installed: {reason}',
  },
  'kivo.unavailable': { fr: '{reason}', en: '{reason}' },
  'link.title': { fr: 'Relier Kivo CLI à votre compte', en: 'Link Kivo CLI to your account' },
  'link.body': {
    fr: 'Kivo CLI utilise le même compte Kivo AI que {product}. Une page d’autorisation s’ouvre : un clic sur « Autoriser » suffit. L’appli ne voit jamais le jeton.',
    en: 'Kivo CLI uses the same Kivo AI account as {product}. An authorization page opens: one click on “Authorize” is enough. The app never sees the token.',
  },
  'link.linked': { fr: 'Kivo CLI est relié au compte {account}.', en: 'Kivo CLI is linked to {account}.' },
  'link.linkedNoAccount': { fr: 'Kivo CLI est relié à votre compte.', en: 'Kivo CLI is linked to your account.' },
  'link.notLinked': {
    fr: 'Kivo CLI n’est pas encore relié à votre compte.',
    en: 'Kivo CLI is not linked to your account yet.',
  },
  'link.link': { fr: 'Relier Kivo CLI', en: 'Link Kivo CLI' },
  'link.needKivo': {
    fr: 'Installez d’abord Kivo CLI (étape précédente).',
    en: 'Install Kivo CLI first (previous step).',
  },
  'link.needAccount': {
    fr: 'Connectez-vous d’abord à Kivo AI (première étape).',
    en: 'Sign in to Kivo AI first (first step).',
  },
  'link.failed': {
    fr: 'La connexion de Kivo CLI n’a pas abouti. Réessayez.',
    en: 'Kivo CLI sign-in did not finish. Try again.',
  },
  'link.otherAccount': {
    fr: 'Si Kivo CLI est relié à un autre compte, changez-le depuis Code (« Se déconnecter »).',
    en: 'If Kivo CLI is linked to another account, change it from Code (“Sign out”).',
  },
  'git.title': { fr: 'Git', en: 'Git' },
  'git.body': {
    fr: 'Git garde l’historique de vos projets. Kivo CLI s’en sert pour suivre ses modifications et vous laisser revenir en arrière.',
    en: 'Git keeps the history of your projects. Kivo CLI uses it to track its changes and let you go back.',
  },
  'git.present': { fr: 'Git {version} est installé.', en: 'Git {version} is installed.' },
  'git.presentNoVersion': { fr: 'Git est installé.', en: 'Git is installed.' },
  'git.missing': { fr: 'Git n’est pas installé.', en: 'Git is not installed.' },
  'git.installWinget': { fr: 'Installer Git', en: 'Install Git' },
  'git.wingetHow': {
    fr: 'Git pour Windows (licence GPL v2) est installé par winget, depuis la source officielle, pour votre compte seulement.',
    en: 'Git for Windows (GPL v2 license) is installed by winget, from the official source, for your account only.',
  },
  'git.needsMachine': {
    fr: 'Git ne peut être installé ici que pour tous les utilisateurs de l’ordinateur. Windows va vous demander l’autorisation (fenêtre « Contrôle de compte d’utilisateur ») : acceptez-la pour continuer.',
    en: 'Git can only be installed here for all users of the computer. Windows will ask for permission (“User Account Control” window): accept it to continue.',
  },
  'git.installMachine': { fr: 'Installer pour tous les utilisateurs', en: 'Install for all users' },
  'git.noWinget': {
    fr: `winget n’est pas disponible sur cet ordinateur. Téléchargez Git sur le site officiel, ${GIT_HOST}.`,
    en: `winget is not available on this computer. Download Git from the official site, ${GIT_HOST}.`,
  },
  'git.openSite': { fr: `Ouvrir ${GIT_HOST}`, en: `Open ${GIT_HOST}` },
  'git.xcode': {
    fr: 'Sur Mac, Git vient avec les outils de ligne de commande d’Apple. Une fenêtre d’Apple s’ouvre : choisissez « Installer ».',
    en: 'On Mac, Git comes with Apple’s command line tools. An Apple window opens: choose “Install”.',
  },
  'git.installXcode': { fr: 'Installer les outils d’Apple', en: 'Install Apple’s tools' },
  'git.xcodeWaiting': {
    fr: 'Suivez la fenêtre d’Apple. Cette étape se met à jour quand l’installation est finie.',
    en: 'Follow the Apple window. This step updates when the installation is done.',
  },
  'git.linuxHow': {
    fr: 'Installez Git avec le gestionnaire de paquets de votre système, dans un terminal :',
    en: 'Install Git with your system’s package manager, in a terminal:',
  },
  'git.installed': { fr: 'Git est installé.', en: 'Git is installed.' },
  'git.cancelled': { fr: 'L’installation de Git a été annulée.', en: 'Git installation was cancelled.' },
  'git.failed': {
    fr: `Git n’a pas pu être installé (code {code}). Vous pouvez le télécharger sur ${GIT_HOST}.`,
    en: `Git could not be installed (code {code}). You can download it from ${GIT_HOST}.`,
  },
  'git.installing': {
    fr: 'Installation de Git par winget (une minute environ)…',
    en: 'Installing Git with winget (about a minute)…',
  },
  'shortcuts.title': { fr: 'Les gestes de {product}', en: 'The gestures of {product}' },
  'shortcuts.body': {
    fr: 'Faites-les une fois, pour de vrai : chaque geste se coche quand {product} le voit.',
    en: 'Do each one once, for real: it is checked as soon as {product} sees it.',
  },
  'shortcuts.gestureQuick': {
    fr: 'Ouvrir la fenêtre rapide, de n’importe où',
    en: 'Open the quick window, from anywhere',
  },
  'shortcuts.gestureCapture': { fr: 'Joindre une capture d’écran', en: 'Attach a screenshot' },
  'shortcuts.gesturePalette': {
    fr: 'Ouvrir la palette dans la fenêtre principale',
    en: 'Open the palette in the main window',
  },
  'shortcuts.gestureDone': { fr: 'Fait', en: 'Done' },
  'shortcuts.gestureNow': { fr: 'À vous', en: 'Your turn' },
  'shortcuts.gestureOff': { fr: 'Sans raccourci', en: 'No shortcut' },
  'shortcuts.allDone': { fr: 'C’est bon : vous connaissez l’essentiel.', en: 'All set: you know the essentials.' },
  'shortcuts.clipboardToggle': { fr: 'Kivo avec ce que j’ai copié', en: 'Kivo with what I copied' },
  'shortcuts.dictateToggle': { fr: 'Dicter en maintenant les touches', en: 'Dictate while holding the keys' },
  'shortcuts.taken': {
    fr: '{shortcut} est déjà pris par une autre appli (ChatGPT ou Copilot, par exemple).',
    en: '{shortcut} is already used by another app (ChatGPT or Copilot, for example).',
  },
  'shortcuts.takenNone': {
    fr: '{shortcut} est déjà pris par une autre appli : choisissez un autre raccourci dans les réglages.',
    en: '{shortcut} is already used by another app: pick another shortcut in the settings.',
  },
  'shortcuts.useFallback': { fr: 'Prendre {shortcut}', en: 'Use {shortcut}' },
  'shortcuts.fallbackDone': {
    fr: 'La fenêtre rapide s’ouvre maintenant avec {shortcut}.',
    en: 'The quick window now opens with {shortcut}.',
  },
  'shortcuts.change': { fr: 'Modifier les raccourcis', en: 'Change shortcuts' },
  'startup.title': { fr: 'Démarrage', en: 'Startup' },
  'startup.body': {
    fr: '{product} peut s’ouvrir avec votre session, prêt quand vous en avez besoin. Vous pourrez changer d’avis dans les réglages de l’appli.',
    en: '{product} can open with your session, ready when you need it. You can change your mind in the app settings.',
  },
  'startup.atLogin': {
    fr: 'Lancer {product} au démarrage de l’ordinateur',
    en: 'Start {product} when the computer starts',
  },
  'startup.hidden': {
    fr: 'Démarrer réduit dans la zone de notification',
    en: 'Start minimized in the notification area',
  },
  'startup.hiddenMac': {
    fr: 'Démarrer sans fenêtre (dans la barre des menus)',
    en: 'Start without a window (in the menu bar)',
  },
  'splash.connecting': { fr: 'Chargement de Kivo AI…', en: 'Loading Kivo AI…' },
  'splash.reconnecting': { fr: 'Reconnexion…', en: 'Reconnecting…' },
  'splash.slow': { fr: 'Le chargement prend plus de temps que prévu.', en: 'Loading is taking longer than usual.' },
  'splash.retry': { fr: 'Réessayer', en: 'Try again' },
} as const satisfies TextTable

/**
 * Derived from the table, so adding an entry is enough to make its key usable, and removing or
 * renaming one makes the compiler report the calls that still use it. A cast to this type would
 * lose that check, which is why `sources.test.ts` refuses such casts. A key built from a template,
 * such as `status.…`, is still checked when the part that completes it is a union of known words.
 */
export type WelcomeKey = keyof typeof WELCOME_TEXTS

/** Returns the text for a key. A placeholder without a value stays as it is. */
export function wt<K extends WelcomeKey>(
  lang: Lang,
  key: K,
  values?: Values<PlaceholderOf<(typeof WELCOME_TEXTS)[K]['fr']>>,
): string {
  // The names accepted in `values` are read from the French sentence, even when the English one is
  // shown, so a name that stood only in the English would be unknown to this signature. `values`
  // is optional for all keys, so the compiler does not report a call that forgets it. For example,
  // 'welcome.stepOf' in English with 2 for `n` and 5 for `total` gives "Step 2 of 5". For
  // 'kivo.unavailable' the sentence is nothing but `{reason}`, so the caller supplies the whole
  // text, already in the right language.
  const filled = fillText(WELCOME_TEXTS[key][lang], values)
  // Comes after the filling so that the inserted values pass through `frenchSpaces` together with
  // the sentence around them, such as the `{reason}` that ends 'kivo.failed'. In the other order
  // they would be left as the caller wrote them. The table can therefore be written with ordinary
  // spaces. English text is returned just as it was filled.
  return lang === 'fr' ? frenchSpaces(filled) : filled
}
