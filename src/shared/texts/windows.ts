import { PUBLISHER } from '../config.ts'
import type { TextTable } from './language.ts'

/** The texts of the application's own windows, and of the page that replaces the site when it can't be shown. */
export const windowTexts = {
  'about.title': { fr: 'À propos de Kivo Desktop', en: 'About Kivo Desktop' },
  'about.version': { fr: 'Version {version}', en: 'Version {version}' },
  'about.engine': { fr: 'Electron {electron} · Chromium {chrome}', en: 'Electron {electron} · Chromium {chrome}' },
  'about.copyright': { fr: `© {year} ${PUBLISHER}`, en: `© {year} ${PUBLISHER}` },
  'about.licenses': { fr: 'Licences', en: 'Licenses' },
  'about.copy': { fr: 'Copier les informations', en: 'Copy the information' },
  'about.copied': { fr: 'Informations copiées', en: 'Information copied' },
  'about.close': { fr: 'Fermer', en: 'Close' },
  'start.dataFolder': {
    fr: 'Kivo Desktop ne peut rien enregistrer dans son dossier de données : {folder}\n\n{reason}',
    en: 'Kivo Desktop cannot save anything in its data folder: {folder}\n\n{reason}',
  },
  'shortcuts.dialogTitle': { fr: 'Kivo Desktop', en: 'Kivo Desktop' },
  'shortcuts.title': { fr: 'Raccourcis de l’appli', en: 'App shortcuts' },
  'shortcuts.quick': { fr: 'Fenêtre rapide (partout)', en: 'Quick window (anywhere)' },
  'shortcuts.capture': { fr: 'Capture d’écran (partout)', en: 'Screenshot (anywhere)' },
  'shortcuts.newWindow': { fr: 'Nouvelle fenêtre', en: 'New window' },
  'shortcuts.newChat': { fr: 'Nouvelle conversation', en: 'New chat' },
  'shortcuts.reload': {
    fr: 'Recharger la page (arrête Kivo et les terminaux de l’outil de code)',
    en: 'Reload the page (stops Kivo and the code tool terminals)',
  },
  'shortcuts.zoom': { fr: 'Zoom avant, arrière, taille réelle', en: 'Zoom in, out, actual size' },
  'shortcuts.fullscreen': { fr: 'Plein écran', en: 'Full screen' },
  'shortcuts.back': { fr: 'Précédent, suivant', en: 'Back, forward' },
  'shortcuts.closeWindow': { fr: 'Fermer la fenêtre', en: 'Close the window' },
  'shortcuts.menu': { fr: 'Menu de l’appli', en: 'App menu' },
  'shortcuts.off': { fr: 'aucun', en: 'none' },
  'shortcuts.clipboard': { fr: 'Kivo avec ce que j’ai copié (partout)', en: 'Kivo with what I copied (anywhere)' },
  'shortcuts.dictate': {
    fr: 'Dicter : maintenir, parler, relâcher (partout)',
    en: 'Dictate: hold, speak, release (anywhere)',
  },
  'window.tooMany': {
    fr: 'Trop de fenêtres ouvertes : fermez-en une d’abord.',
    en: 'Too many windows open: close one first.',
  },
  'setup.noGesture': {
    fr: 'Ouvrez l’assistant d’un clic dans la page, ou par Aide › Assistant de bienvenue.',
    en: 'Open the assistant with a click in the page, or with Help › Welcome assistant.',
  },
  'offline.title': { fr: 'Pas de connexion internet', en: 'No internet connection' },
  'offline.body': {
    fr: 'Vérifiez votre connexion. Kivo Desktop se reconnecte tout seul dès qu’elle revient.',
    en: 'Check your connection. Kivo Desktop reconnects by itself as soon as it is back.',
  },
  'offline.retry': { fr: 'Réessayer', en: 'Try again' },
  'offline.retrying': { fr: 'Reconnexion…', en: 'Reconnecting…' },
  'unreachable.title': { fr: 'Kivo AI ne répond pas', en: 'Kivo AI is not responding' },
  'unreachable.body': {
    fr: 'Le service est momentanément injoignable. Kivo Desktop réessaie tout seul ; vous pouvez aussi réessayer maintenant.',
    en: 'The service cannot be reached right now. Kivo Desktop retries by itself; you can also try again now.',
  },
  'crashed.title': { fr: 'La page s’est arrêtée', en: 'The page stopped' },
  'crashed.body': {
    fr: 'Kivo Desktop a rencontré un problème d’affichage.',
    en: 'Kivo Desktop ran into a display problem.',
  },
  'splash.label': { fr: 'Chargement de Kivo AI', en: 'Loading Kivo AI' },
  'common.cancel': { fr: 'Annuler', en: 'Cancel' },
  'common.ok': { fr: 'OK', en: 'OK' },
} as const satisfies TextTable
