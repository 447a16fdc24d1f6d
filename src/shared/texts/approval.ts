import type { TextTable } from './language.ts'

/** The texts of the approval view: all questions, their answers and what each answer means. */
export const approvalTexts = {
  // The texts that appear in every question.
  'approval.heading': { fr: 'Kivo demande votre autorisation', en: 'Kivo asks for your permission' },
  'approval.position': { fr: '{n} sur {total}', en: '{n} of {total}' },
  'approval.folderLine': { fr: 'Dossier : {folder}', en: 'Folder: {folder}' },
  'approval.learnMore': { fr: 'En savoir plus', en: 'Learn more' },
  'approval.trust': {
    fr: 'Cette fenêtre est celle de Kivo Desktop : la page ne peut pas répondre à votre place.',
    en: 'This window belongs to Kivo Desktop: the page cannot answer for you.',
  },
  'approval.hidden': {
    fr: 'Attention : cette demande contient des caractères invisibles ou qui changent le sens d’écriture. Ils sont montrés ainsi : ⟨U+202E⟩.',
    en: 'Warning: this request contains invisible or text-direction characters. They are shown like this: ⟨U+202E⟩.',
  },
  'approval.scrollHint': {
    fr: 'Faites défiler pour tout lire avant d’accepter',
    en: 'Scroll to read everything before accepting',
  },
  'approval.refusedHeading': { fr: 'Demande refusée', en: 'Request refused' },
  'approval.close': { fr: 'Fermer', en: 'Close' },
  'approval.portEnter': {
    fr: 'Pour confirmer, écartez le pointeur du bouton, puis revenez cliquer dessus. Au clavier : touche Tab, puis Entrée.',
    en: 'To confirm, move the pointer off the button, then come back and click it. With the keyboard: Tab, then Enter.',
  },
  'approval.tooBig': {
    fr: 'Demande trop grande pour être vérifiée : elle est refusée.',
    en: 'Request too large to be checked: it is refused.',
  },
  'approval.unreadable': { fr: 'Demande illisible : elle est refusée.', en: 'Unreadable request: it is refused.' },
  'approval.connectorArgs': {
    fr: 'Les arguments de ce connecteur sont illisibles : la demande est refusée.',
    en: 'The arguments of this connector are unreadable: the request is refused.',
  },
  'approval.recordFailed': {
    fr: 'L’accord n’a pas pu être enregistré : la demande est refusée.',
    en: 'The approval could not be recorded: the request is refused.',
  },

  // Permission requests: the kind of step, in a few words.
  'approval.step.execute': { fr: 'Lancer une commande', en: 'Run a command' },
  'approval.step.edit': { fr: 'Modifier des fichiers', en: 'Edit files' },
  'approval.step.create': { fr: 'Créer des fichiers', en: 'Create files' },
  'approval.step.read': { fr: 'Lire des fichiers', en: 'Read files' },
  'approval.step.delete': { fr: 'Supprimer des fichiers', en: 'Delete files' },
  'approval.step.move': { fr: 'Déplacer des fichiers', en: 'Move files' },
  'approval.step.search': { fr: 'Chercher dans le dossier', en: 'Search the folder' },
  'approval.step.fetch': { fr: 'Ouvrir une page web', en: 'Open a web page' },
  'approval.step.think': { fr: 'Réfléchir', en: 'Think' },
  'approval.step.other': { fr: 'Une action de Kivo', en: 'An action by Kivo' },
  'approval.family.read': { fr: 'Lire dans {service}', en: 'Read in {service}' },
  'approval.family.send': { fr: 'Envoyer avec {service}', en: 'Send with {service}' },
  'approval.family.create': { fr: 'Créer dans {service}', en: 'Create in {service}' },
  'approval.family.update': { fr: 'Modifier dans {service}', en: 'Update in {service}' },
  'approval.family.cancel': { fr: 'Annuler dans {service}', en: 'Cancel in {service}' },
  'approval.family.delete': { fr: 'Supprimer dans {service}', en: 'Delete in {service}' },
  'approval.family.other': { fr: 'Utiliser {service}', en: 'Use {service}' },

  // Permission requests: the details and the answers.
  'approval.command': { fr: 'Commande', en: 'Command' },
  'approval.commandArgs': { fr: 'Avec', en: 'With' },
  'approval.commandFolder': { fr: 'Lancée dans le dossier', en: 'Run in the folder' },
  'approval.commandEnv': { fr: 'Avec ces variables d’environnement', en: 'With these environment variables' },
  'approval.emptyLines': { fr: '⟨{n} lignes vides⟩', en: '⟨{n} empty lines⟩' },
  'approval.changes': { fr: 'Modifications', en: 'Changes' },
  'approval.args': { fr: 'Détails de la demande', en: 'Details of the request' },
  'approval.otherParams': { fr: 'Autres détails de la demande', en: 'Other details of the request' },
  'approval.allParams': { fr: 'Demande complète', en: 'Full request' },
  'approval.wholeFolder': { fr: 'tout le dossier du projet', en: 'the whole project folder' },
  'approval.files': { fr: 'Fichiers concernés', en: 'Files concerned' },
  'approval.outside': { fr: 'Hors du dossier du projet', en: 'Outside the project folder' },
  'approval.outsideTag': { fr: 'hors du dossier', en: 'outside the folder' },
  'approval.alwaysHelp': {
    fr: '« Toujours autoriser » : Kivo ne redemandera plus pour ce type d’action dans ce dossier.',
    en: '“Always allow”: Kivo will not ask again for this kind of action in this folder.',
  },
  'approval.whatWillBeDone': { fr: 'Ce qui sera fait', en: 'What will be done' },
  'approval.recipients': { fr: '{n} destinataires', en: '{n} recipients' },
  'approval.recipientsOne': { fr: '1 destinataire', en: '1 recipient' },
  'approval.noParams': { fr: 'La demande ne précise rien d’autre.', en: 'The request gives no other details.' },
  'approval.field.recipients': { fr: 'Destinataires', en: 'Recipients' },
  'approval.field.subject': { fr: 'Objet', en: 'Subject' },
  'approval.field.body': { fr: 'Texte', en: 'Text' },
  'approval.field.amount': { fr: 'Montant', en: 'Amount' },
  'approval.field.files': { fr: 'Fichiers', en: 'Files' },
  'approval.field.links': { fr: 'Liens', en: 'Links' },
  'approval.field.other': { fr: 'Détail', en: 'Detail' },
  'approval.allowOnce': { fr: 'Autoriser une fois', en: 'Allow once' },
  'approval.allowAlways': { fr: 'Toujours autoriser', en: 'Always allow' },
  'approval.allowOther': { fr: 'Autoriser : « {name} »', en: 'Allow: “{name}”' },
  'approval.reject': { fr: 'Refuser', en: 'Refuse' },
  'approval.rejectAlways': { fr: 'Toujours refuser', en: 'Always refuse' },

  // Permission requests that delete files.
  'approval.filesDeleteOne': { fr: 'Supprimer ce fichier ?', en: 'Delete this file?' },
  'approval.filesDeleteMany': { fr: 'Supprimer {n} fichiers ?', en: 'Delete {n} files?' },
  'approval.filesDeleteUnknown': { fr: 'Supprimer des fichiers ?', en: 'Delete files?' },
  'approval.filesDeleteTrash': { fr: 'Les fichiers vont à la corbeille.', en: 'The files go to the trash.' },
  'approval.filesDeletePermanent': {
    fr: 'Cette commande peut supprimer ou écraser pour de bon : rien ne passe par la corbeille.',
    en: 'This command can delete or overwrite for good: nothing goes to the trash.',
  },
  'approval.filesDeletePatch': {
    fr: 'Cette modification supprime des fichiers pour de bon : ils ne passent pas par la corbeille.',
    en: 'This change deletes files for good: they do not go to the trash.',
  },
  'approval.filesDeleteUnread': {
    fr: 'La liste complète n’est pas connue : des fichiers qui ne sont pas montrés ici peuvent aussi disparaître.',
    en: 'The full list is not known: files that are not shown here may disappear too.',
  },
  'approval.filesDeleteList': { fr: 'Fichiers et dossiers touchés', en: 'Files and folders affected' },
  'approval.filesDeleteTrashButton': { fr: 'Mettre à la corbeille', en: 'Move to trash' },
  'approval.filesDeleteNowButton': { fr: 'Supprimer', en: 'Delete' },

  // Permission requests that publish. The `publish.…` texts follow “What this command does:” and are joined by
  // `publishAnd`.
  'approval.publishWhat': { fr: 'Ce que fait la commande : {what}.', en: 'What this command does: {what}.' },
  'approval.publishWhy': {
    fr: 'Demandé même en Autonome : cette commande envoie des données vers un serveur.',
    en: 'Asked even in Autonomous mode: this command sends data to a server.',
  },
  'approval.publishHowLocked': {
    fr: 'Seul le mode Sans limite ne pose pas cette question. Il est bloqué ; il se débloque dans les réglages avancés de Kivo Desktop.',
    en: 'Only No limits mode does not ask this question. It is locked; it can be unlocked in the advanced settings of Kivo Desktop.',
  },
  'approval.publishHowUnlocked': {
    fr: 'Seul le mode Sans limite ne pose pas cette question. Il se choisit dans Code.',
    en: 'Only No limits mode does not ask this question. It can be chosen in Code.',
  },
  'approval.publish.git_push': {
    fr: 'envoyer votre code vers un dépôt distant (git push)',
    en: 'send your code to a remote repository (git push)',
  },
  'approval.publish.pr_create': {
    fr: 'proposer vos modifications à d’autres (pull request)',
    en: 'propose your changes to others (pull request)',
  },
  'approval.publish.deploy': {
    fr: 'mettre votre projet en ligne ou envoyer des données vers un serveur',
    en: 'put your project online or send data to a server',
  },
  'approval.publish.package_publish': {
    fr: 'publier un paquet que d’autres pourront installer',
    en: 'publish a package that others can install',
  },
  'approval.publish.forge_write': {
    fr: 'écrire sur le site qui héberge votre code (un ticket ou une version, par exemple)',
    en: 'write to the site that hosts your code (an issue or a release, for example)',
  },
  'approval.publish.unrestricted_launch': {
    fr: 'relancer Kivo CLI en mode Sans limite',
    en: 'restart Kivo CLI in No limits mode',
  },
  'approval.publishWhyRelaunch': {
    fr: 'Demandé même en Autonome : relancé en Sans limite, Kivo agirait sans rien vous demander, publications comprises.',
    en: 'Asked even in Autonomous mode: restarted in No limits mode, Kivo would act without asking you anything, publishing included.',
  },
  'approval.publishWhyBoth': {
    fr: 'Demandé même en Autonome : cette commande envoie des données vers un serveur et relance Kivo en Sans limite, où il agirait sans rien vous demander.',
    en: 'Asked even in Autonomous mode: this command sends data to a server and restarts Kivo in No limits mode, where it would act without asking you anything.',
  },
  'approval.publishAnd': { fr: ' et ', en: ' and ' },

  // Changing a session's permission mode.
  'approval.modeHeading': { fr: 'Changer le mode d’autorisation ?', en: 'Change the permission mode?' },
  'approval.modeEdits': { fr: 'Mode Accepter les modifications', en: 'Accept edits mode' },
  'approval.modeAuto': { fr: 'Mode Autonome', en: 'Autonomous mode' },
  'approval.modeEditsBody': {
    fr: 'Kivo créera et modifiera les fichiers du dossier sans vous demander à chaque fois. Pour le reste, comme lancer une commande, il demandera encore.',
    en: 'Kivo will create and edit the files of the folder without asking you each time. For anything else, such as running a command, it will still ask.',
  },
  'approval.modeAutoBody': {
    fr: 'Kivo modifiera des fichiers et lancera des commandes sans vous demander à chaque fois. Il demandera encore avant de publier ou d’envoyer des données vers un serveur.',
    en: 'Kivo will edit files and run commands without asking you each time. It will still ask before publishing or sending data to a server.',
  },
  'approval.modeAutoDeletes': {
    fr: 'Il peut aussi supprimer ou écraser des fichiers, et pas toujours en passant par la corbeille.',
    en: 'It can also delete or overwrite files, and not always through the trash.',
  },
  'approval.modeAutoWarn': {
    fr: 'À réserver à un projet sauvegardé que vous connaissez. Vous pourrez revenir à « Demander » à tout moment, dans Code.',
    en: 'Keep it for a backed-up project you know. You can go back to “Ask” at any time, in Code.',
  },
  'approval.modeEditsWarn': {
    fr: 'Les modifications sont écrites tout de suite : relisez-les. Vous pourrez revenir à « Demander » à tout moment, dans Code.',
    en: 'Changes are written right away: review them. You can go back to “Ask” at any time, in Code.',
  },
  'approval.modeKept': {
    fr: 'Ce dossier garde son mode : ses prochaines sessions commenceront aussi dans celui-ci.',
    en: 'This folder keeps its mode: its next sessions will start in this one too.',
  },
  'approval.modeAsk': { fr: 'Mode Demander', en: 'Ask mode' },
  'approval.modeUnrestricted': { fr: 'Mode Sans limite', en: 'No limits mode' },
  'approval.modeUnrestrictedBody': {
    fr: 'Kivo agira sans rien vous demander, publications comprises : git push, déploiements, envois vers un serveur. Il demandera encore pour les paiements, les noms de domaine (DNS) et les envois en masse par les connecteurs.',
    en: 'Kivo will act without asking you anything, publishing included: git push, deployments, sending to a server. It will still ask for payments, domain names (DNS) and mass sends through connectors.',
  },
  'approval.modeUnrestrictedRisk': {
    fr: 'Un texte piégé qu’il lirait (e-mail, page web, fichier) peut le pousser à publier votre code ou à envoyer vos données sur un serveur. À réserver à un projet sauvegardé que vous connaissez. Un admin d’organisation peut l’interdire.',
    en: 'A booby-trapped text it reads (email, web page, file) can push it to publish your code or send your data to a server. Keep it for a backed-up project you know. An organization admin can forbid it.',
  },
  'approval.modeUnrestrictedWarn': {
    fr: 'Dans le doute, choisissez « Annuler » : le mode ne change pas. Vous pourrez revenir à un mode plus prudent à tout moment, dans Code.',
    en: 'If in doubt, choose “Cancel”: the mode does not change. You can go back to a more careful mode at any time, in Code.',
  },
  'approval.modeKeptUnrestricted': {
    fr: 'Ce dossier garde son mode : ses prochaines sessions commenceront aussi en Sans limite, sans nouvelle question.',
    en: 'This folder keeps its mode: its next sessions will start in No limits mode too, with no new question.',
  },
  'approval.modeStay': { fr: 'Rester en Demander', en: 'Stay on Ask' },
  'approval.modeConfirmEdits': { fr: 'Accepter les modifications', en: 'Accept edits' },
  'approval.modeConfirmAuto': { fr: 'Passer en Autonome', en: 'Switch to Autonomous' },
  'approval.modeCancel': { fr: 'Annuler', en: 'Cancel' },
  'approval.modeConfirmUnrestricted': { fr: 'Passer en Sans limite', en: 'Switch to No limits' },

  // Keeping a permission mode for the folder.
  'approval.keepBodyUnrestricted': {
    fr: 'Les prochaines sessions de ce dossier commenceront en Sans limite, sans nouvelle question : Kivo y agira sans rien vous demander, publications comprises.',
    en: 'The next sessions of this folder will start in No limits mode, with no new question: Kivo will act there without asking you anything, publishing included.',
  },
  'approval.keepHeading': { fr: 'Garder ce mode pour ce dossier ?', en: 'Keep this mode for this folder?' },
  'approval.keepBodyAuto': {
    fr: 'Les prochaines sessions de ce dossier commenceront en Autonome : Kivo y modifiera des fichiers et lancera des commandes sans vous demander à chaque fois.',
    en: 'The next sessions of this folder will start in Autonomous mode: Kivo will edit files and run commands there without asking you each time.',
  },
  'approval.keepBodyEdits': {
    fr: 'Les prochaines sessions de ce dossier commenceront en « Accepter les modifications » : Kivo y créera et modifiera des fichiers sans vous demander à chaque fois.',
    en: 'The next sessions of this folder will start in “Accept edits”: Kivo will create and edit files there without asking you each time.',
  },
  'approval.keepBodyAsk': {
    fr: 'Les prochaines sessions de ce dossier commenceront en « Demander » : Kivo demandera avant de modifier un fichier ou de lancer une commande.',
    en: 'The next sessions of this folder will start in “Ask”: Kivo will ask before editing a file or running a command.',
  },
  'approval.keepStill': {
    fr: 'Vous pourrez toujours choisir un autre mode dans Code, ou ne plus garder celui-ci.',
    en: 'You can still choose another mode in Code, or stop keeping this one.',
  },
  'approval.keepWarn': {
    fr: 'Ce choix reste valable après la fermeture de Kivo Desktop, jusqu’à ce que vous le changiez.',
    en: 'This choice stays in force after Kivo Desktop is closed, until you change it.',
  },
  'approval.keepConfirm': { fr: 'Garder ce mode', en: 'Keep this mode' },
  'approval.keepCancel': { fr: 'Annuler', en: 'Cancel' },

  // Lowering the protection of data that is sent to the AI models.
  'approval.blurHeading': { fr: 'Baisser Kivo Blur pour ce dossier ?', en: 'Lower Kivo Blur for this folder?' },
  'approval.blur.off': { fr: 'Désactivé', en: 'Off' },
  'approval.blur.detect': { fr: 'Signalement sans masquage', en: 'Pointed out, not masked' },
  'approval.blur.secrets': { fr: 'Masquage des mots de passe', en: 'Passwords masked' },
  'approval.blur.redact': {
    fr: 'Masquage des mots de passe et des données personnelles',
    en: 'Passwords and personal data masked',
  },
  'approval.blur.strict': { fr: 'Masquage maximal', en: 'Maximum masking' },
  'approval.blurBodyOff': {
    fr: 'Kivo Blur ne masquera plus rien : les mots de passe et les données personnelles partiront tels quels vers les modèles d’IA.',
    en: 'Kivo Blur will no longer mask anything: passwords and personal data will go to the AI models as they are.',
  },
  'approval.blurBodyDetect': {
    fr: 'Kivo Blur signalera les mots de passe et les données personnelles, mais ne les masquera plus : ils partiront tels quels vers les modèles d’IA.',
    en: 'Kivo Blur will point out passwords and personal data, but will no longer mask them: they will go to the AI models as they are.',
  },
  'approval.blurBodySecrets': {
    fr: 'Kivo Blur masquera encore les mots de passe, mais plus les données personnelles : elles partiront telles quelles vers les modèles d’IA.',
    en: 'Kivo Blur will still mask passwords, but no longer personal data: it will go to the AI models as it is.',
  },
  'approval.blurBodyRedact': {
    fr: 'Kivo Blur masquera encore les mots de passe et les données personnelles, mais moins largement : plus d’informations partiront telles quelles vers les modèles d’IA.',
    en: 'Kivo Blur will still mask passwords and personal data, but less broadly: more information will go to the AI models as it is.',
  },
  'approval.blurScope': {
    fr: 'Ce réglage vaut pour ce dossier. Vous pourrez remonter la protection à tout moment.',
    en: 'This setting applies to this folder. You can raise the protection again at any time.',
  },
  'approval.blurConfirm': { fr: 'Baisser Kivo Blur', en: 'Lower Kivo Blur' },
  'approval.blurCancel': { fr: 'Garder la protection', en: 'Keep the protection' },

  // Deleting sessions.
  'approval.deleteHeadingOne': { fr: 'Supprimer cette session ?', en: 'Delete this session?' },
  'approval.deleteHeadingMany': { fr: 'Supprimer ces {n} sessions ?', en: 'Delete these {n} sessions?' },
  'approval.deleteStep': {
    fr: 'Une session est une conversation avec Kivo dans ce dossier.',
    en: 'A session is a conversation with Kivo in this folder.',
  },
  'approval.deleteBodyOne': {
    fr: 'La conversation sera effacée pour de bon. Les fichiers du dossier ne changent pas.',
    en: 'The conversation will be erased for good. The files of the folder do not change.',
  },
  'approval.deleteBodyMany': {
    fr: 'Ces conversations seront effacées pour de bon. Les fichiers du dossier ne changent pas.',
    en: 'These conversations will be erased for good. The files of the folder do not change.',
  },
  'approval.deleteMoreOne': { fr: 'et 1 autre', en: 'and 1 other' },
  'approval.deleteMoreMany': { fr: 'et {n} autres', en: 'and {n} others' },
  'approval.deleteConfirm': { fr: 'Supprimer', en: 'Delete' },
  'approval.deleteCancel': { fr: 'Annuler', en: 'Cancel' },
  'approval.deleteUntitled': { fr: 'Session sans titre', en: 'Untitled session' },

  // Trusting a folder.
  'approval.trustHeading': {
    fr: 'Ce dossier vient-il d’une source de confiance ?',
    en: 'Do you trust the source of this folder?',
  },
  'approval.trustBody': {
    fr: 'Un dossier peut contenir une configuration Git qui lance des commandes sur votre ordinateur : Kivo CLI, Git et le terminal n’y démarrent qu’après votre autorisation. Ses sous-dossiers seront aussi de confiance.',
    en: 'A folder can contain a Git configuration that runs commands on your computer: Kivo CLI, Git and the terminal only start there once you allow it. Its subfolders will be trusted too.',
  },
  'approval.trustBodyBroad': {
    fr: 'Un dossier peut contenir une configuration Git qui lance des commandes sur votre ordinateur : Kivo CLI, Git et le terminal n’y démarrent qu’après votre autorisation. Dossier large : seul ce dossier deviendra de confiance, pas ses sous-dossiers (chaque projet qu’il contient aura sa propre question).',
    en: 'A folder can contain a Git configuration that runs commands on your computer: Kivo CLI, Git and the terminal only start there once you allow it. Broad folder: only this folder will be trusted, not its subfolders (each project inside it will be asked separately).',
  },
  'approval.trustOutside': {
    fr: 'Son dépôt Git est ailleurs, et sera aussi de confiance :',
    en: 'Its Git repository is elsewhere, and will be trusted too:',
  },
  'approval.trustHelp': {
    fr: 'Dans le doute, choisissez « Pas maintenant » : rien n’y démarre. Vous pourrez aussi retirer votre confiance plus tard.',
    en: 'If in doubt, choose “Not now”: nothing starts there. You can also stop trusting it later.',
  },
  'approval.trustBlockedHeading': {
    fr: 'Ce dossier ne peut pas devenir de confiance',
    en: 'This folder cannot be trusted',
  },
  'approval.trustBlockedNetwork': {
    fr: 'Son dépôt Git est ailleurs, sur le réseau : Kivo Desktop ne s’y connecte pas.',
    en: 'Its Git repository is elsewhere, on the network: Kivo Desktop does not connect to it.',
  },
  'approval.trustBlockedElsewhere': {
    fr: 'Son dépôt Git est ailleurs, à un endroit que Kivo Desktop ne trouve pas.',
    en: 'Its Git repository is elsewhere, in a place that Kivo Desktop cannot find.',
  },
  'approval.trustBlockedUnreadable': {
    fr: 'Son dépôt Git n’a pas pu être lu : Kivo Desktop ne peut pas le vérifier.',
    en: 'Its Git repository could not be read: Kivo Desktop cannot check it.',
  },
  'approval.trustBlockedInvalid': {
    fr: 'Son dépôt Git devrait être ailleurs, mais il n’y a pas de dépôt à cet endroit.',
    en: 'Its Git repository should be elsewhere, but there is no repository in that place.',
  },
  'approval.trustBlockedBroad': {
    fr: 'Son dépôt Git couvre un endroit trop large, comme votre dossier personnel ou un disque entier.',
    en: 'Its Git repository covers too broad a place, such as your home folder or a whole drive.',
  },
  'approval.trustBlockedHelp': {
    fr: 'Kivo CLI, Git et le terminal n’y démarreront pas. Réparez son dépôt Git, ou choisissez un autre dossier.',
    en: 'Kivo CLI, Git and the terminal will not start there. Repair its Git repository, or choose another folder.',
  },
  'approval.trustConfirm': { fr: 'Faire confiance à ce dossier', en: 'Trust this folder' },
  'approval.trustLater': { fr: 'Pas maintenant', en: 'Not now' },

  // Opening a folder at a page's request.
  'approval.folderHeading': { fr: 'Ouvrir « {name} » dans Code ?', en: 'Open “{name}” in Code?' },
  'approval.folderBody': {
    fr: 'Kivo travaillera dans ce dossier, qui est déjà de confiance.',
    en: 'Kivo will work in this folder, which is already trusted.',
  },
  'approval.folderHelp': {
    fr: '« Ouvrir » démarre Kivo CLI dans ce dossier. « Annuler » : rien ne démarre.',
    en: '“Open” starts Kivo CLI in this folder. “Cancel”: nothing starts.',
  },
  'approval.folderHelpUninvited': {
    fr: 'La page le demande sans clic de votre part. Si vous ne vous y attendiez pas, choisissez « Annuler » : rien ne démarre.',
    en: 'The page asks for this without a click from you. If you did not expect it, choose “Cancel”: nothing starts.',
  },

  // Showing a local address in the preview, and allowing its page to use another service.
  'approval.originHeading': { fr: 'Afficher cette adresse dans l’aperçu ?', en: 'Show this address in the preview?' },
  'approval.originBody': {
    fr: 'Cette adresse est sur votre ordinateur : celle du site que vous développez, par exemple. Ouvrez-la seulement si vous la reconnaissez.',
    en: 'This address is on your computer: that of the site you are developing, for example. Only open it if you recognize it.',
  },
  'approval.originHelp': {
    fr: 'Votre accord vaut pour cette adresse et ce dossier, jusqu’à ce que vous quittiez Kivo Desktop.',
    en: 'Your consent applies to this address and this folder, until you quit Kivo Desktop.',
  },
  'approval.originMore': {
    fr: 'D’autres programmes de votre ordinateur répondent à ce genre d’adresse : une base de données ou un outil d’administration, par exemple. C’est pourquoi l’aperçu n’en ouvre aucune sans votre accord.',
    en: 'Other programs on your computer answer at this kind of address: a database or an administration tool, for example. This is why the preview opens none of them without your consent.',
  },
  'approval.portHeading': { fr: 'Laisser l’aperçu joindre ce service ?', en: 'Let the preview reach this service?' },
  'approval.portBody': {
    fr: 'La page affichée dans l’aperçu veut joindre ce service, que vous n’avez pas ouvert pour ce dossier. Autorisez seulement un service de votre projet, son API par exemple.',
    en: 'The page shown in the preview wants to reach this service, which you have not opened for this folder. Only allow a service of your project, its API for example.',
  },
  'approval.portNetwork': {
    fr: 'Ce service n’est pas sur cet ordinateur, mais sur votre réseau : une box, une imprimante ou un autre ordinateur, par exemple.',
    en: 'This service is not on this computer but on your network: a router, a printer or another computer, for example.',
  },
  'approval.portHelp': {
    fr: 'Autorisé, il le reste pour ce dossier jusqu’à ce que vous quittiez Kivo Desktop, et l’aperçu se recharge. Refusé, il reste bloqué.',
    en: 'If allowed, it stays allowed for this folder until you quit Kivo Desktop, and the preview reloads. If refused, it stays blocked.',
  },
  'approval.portMore': {
    fr: 'Un service peut garder vos données ou commander un appareil. Une page qui le joint pourrait les lire ou les modifier : si vous ne reconnaissez pas cette adresse, refusez.',
    en: 'A service can hold your data or control a device. A page that reaches it could read or change them: if you do not recognize this address, refuse.',
  },
  'approval.originOpen': { fr: 'Ouvrir dans l’aperçu', en: 'Open in the preview' },
  'approval.portAllow': { fr: 'Autoriser pour ce dossier', en: 'Allow for this folder' },

  // Changing a sensitive setting at a page's request.
  'approval.settingStep': {
    fr: 'Un réglage de Kivo Desktop, que la page demande de changer',
    en: 'A Kivo Desktop setting that the page asks to change',
  },
  'approval.settingHelp': {
    fr: '« Annuler » : le réglage ne change pas. Vous pourrez toujours le modifier dans les réglages de Kivo Desktop.',
    en: '“Cancel”: the setting does not change. You can always change it in the Kivo Desktop settings.',
  },

  // Controlling a session from another device.
  'approval.shareHeading': {
    fr: 'Piloter cette session depuis un autre appareil ?',
    en: 'Control this session from another device?',
  },
  'approval.shareSees': {
    fr: 'La page Code de Kivo AI, ouverte sur un autre appareil connecté à votre compte, verra toute cette session : vos messages, les réponses de Kivo et ce qu’il fait.',
    en: 'The Code page of Kivo AI, opened on another device signed in to your account, will see this whole session: your messages, Kivo’s answers and what it does.',
  },
  'approval.shareCan': {
    fr: 'Elle pourra écrire à Kivo et répondre à votre place à ses demandes d’autorisation.',
    en: 'It can write to Kivo and answer its permission requests in your place.',
  },
  'approval.shareNotSees': {
    fr: 'Elle ne verra pas les autres sessions de ce dossier. Mais, par Kivo, elle pourra faire lire les fichiers du dossier et, si elle l’autorise, ceux d’autres dossiers de cet ordinateur ; elle verra aussi les noms de vos commandes et de vos skills.',
    en: 'It will not see the other sessions of this folder. But, through Kivo, it can have the files of the folder read and, if it allows it, those of other folders of this computer; it will also see the names of your commands and skills.',
  },
  'approval.shareWhere': {
    fr: 'Kivo continue de travailler sur cet ordinateur. Les échanges avec l’autre appareil passent par Kivo AI.',
    en: 'Kivo keeps working on this computer. What goes to and from the other device passes through Kivo AI.',
  },
  'approval.shareNext': {
    fr: 'Ensuite, ouvrez Code sur Kivo AI depuis l’autre appareil : la session y est, dans la liste des ordinateurs. Kivo Desktop vous demandera encore votre accord ici avant de laisser une page piloter.',
    en: 'Then open Code on Kivo AI from the other device: the session is there, in the list of computers. Kivo Desktop will ask for your consent here again before it lets a page take control.',
  },
  'approval.shareStop': {
    fr: 'Vous pourrez arrêter à tout moment, depuis la barre de titre ou l’icône de Kivo Desktop.',
    en: 'You can stop at any time, from the title bar or the Kivo Desktop icon.',
  },
  'approval.shareHelp': {
    fr: 'Acceptez seulement si vous venez de le demander vous-même.',
    en: 'Only accept if you have just asked for this yourself.',
  },
  'approval.shareMode.ask': {
    fr: 'Mode Demander : Kivo demandera avant d’agir, et l’accord pourra être donné depuis l’autre appareil.',
    en: 'Ask mode: Kivo will ask before acting, and consent can be given from the other device.',
  },
  'approval.shareMode.edits': {
    fr: 'Mode Accepter les modifications : Kivo créera et modifiera les fichiers du dossier sans demander à chaque fois.',
    en: 'Accept edits mode: Kivo will create and edit the files of the folder without asking each time.',
  },
  'approval.shareMode.auto': {
    fr: 'Mode Autonome : Kivo modifiera des fichiers et lancera des commandes sans demander à chaque fois.',
    en: 'Autonomous mode: Kivo will edit files and run commands without asking each time.',
  },
  'approval.shareBlurHeading': { fr: 'Montrer la conversation sans masque ?', en: 'Show the conversation unmasked?' },
  'approval.shareBlurBody': {
    fr: 'Kivo Blur masque des mots de passe ou des données personnelles avant leur envoi aux modèles d’IA. L’autre appareil, lui, verra la conversation sans ce masque.',
    en: 'Kivo Blur masks passwords or personal data before they are sent to the AI models. The other device will see the conversation without this mask.',
  },
  'approval.shareBlurHelp': {
    fr: '« Annuler » : la session ne sera pas pilotable à distance.',
    en: '“Cancel”: the session cannot be controlled remotely.',
  },
  'approval.shareSession': { fr: 'Session « {session} »', en: 'Session “{session}”' },
  'approval.remoteAnsweredHeading': { fr: 'Répondu à distance', en: 'Answered remotely' },
  'approval.shareAttachHeading': {
    fr: 'Une page veut piloter cette session',
    en: 'A page wants to control this session',
  },
  'approval.shareAttachClient': {
    fr: 'Navigateur annoncé par Kivo AI : {client}',
    en: 'Browser announced by Kivo AI: {client}',
  },
  'approval.shareAttachUnknown': {
    fr: 'Kivo AI n’a pas indiqué de quel navigateur il s’agit.',
    en: 'Kivo AI did not say which browser this is.',
  },
  'approval.shareAttachSees': {
    fr: 'Elle verra toute la session, pourra écrire à Kivo et répondre à votre place à ses demandes d’autorisation.',
    en: 'It will see the whole session, and can write to Kivo and answer its permission requests in your place.',
  },
  'approval.shareAttachOnly': {
    fr: 'Elle ne verra pas les autres sessions de ce dossier.',
    en: 'It will not see the other sessions of this folder.',
  },
  'approval.shareAttachHelp': {
    fr: 'Acceptez seulement si vous venez d’ouvrir cette session sur un autre appareil. Sans réponse dans 2 minutes, la page est refusée.',
    en: 'Only accept if you have just opened this session on another device. Without an answer within 2 minutes, the page is refused.',
  },
  'approval.remoteAnswered.allowed': {
    fr: 'Cette demande a été autorisée depuis l’autre appareil.',
    en: 'This request was allowed from the other device.',
  },
  'approval.remoteAnswered.refused': {
    fr: 'Cette demande a été refusée depuis l’autre appareil.',
    en: 'This request was refused from the other device.',
  },
  'approval.remoteAnswered.cancelled': {
    fr: 'Cette demande a été annulée depuis l’autre appareil.',
    en: 'This request was cancelled from the other device.',
  },
  'approval.shareConfirm': { fr: 'Piloter à distance', en: 'Control remotely' },
  'approval.shareBlurConfirm': { fr: 'Continuer sans masque', en: 'Continue unmasked' },
  'approval.shareAttachConfirm': { fr: 'Laisser piloter', en: 'Let it control' },
  'approval.shareAttachRefuse': { fr: 'Refuser', en: 'Refuse' },

  // Running a task that Kivo Bot offers.
  'approval.offerHeading': { fr: 'Kivo Bot propose une tâche à ce PC', en: 'Kivo Bot offers a task to this PC' },
  'approval.offerOriginFil': {
    fr: 'Cette tâche vient de votre conversation avec Kivo Bot.',
    en: 'This task comes from your conversation with Kivo Bot.',
  },
  'approval.offerOriginTask': {
    fr: 'Cette tâche vient d’un travail que Kivo Bot fait de son côté, pas de votre conversation avec lui.',
    en: 'This task comes from work that Kivo Bot does on its own, not from your conversation with it.',
  },
  'approval.offerPromptLabel': { fr: 'Ce qui est demandé à Kivo', en: 'What Kivo is asked to do' },
  'approval.offerAskOnly': {
    fr: 'Kivo demandera votre accord avant de modifier un fichier ou de lancer une commande.',
    en: 'Kivo will ask for your consent before editing a file or running a command.',
  },
  'approval.offerFolderMode': {
    fr: 'Kivo suivra le mode d’autorisation du dossier choisi : si ce dossier garde un mode comme Autonome, il agira sans vous demander à chaque fois.',
    en: 'Kivo will follow the permission mode of the chosen folder: if this folder keeps a mode such as Autonomous, it will act without asking you each time.',
  },
  'approval.offerChooseBody': {
    fr: 'Choisissez le dossier où Kivo travaillera. Rien ne démarre encore : vous confirmerez ensuite.',
    en: 'Choose the folder where Kivo will work. Nothing starts yet: you will confirm next.',
  },
  'approval.offerLaunchBody': {
    fr: '« Lancer sur ce PC » démarre la tâche dans ce dossier. À la fin, Kivo Bot reçoit la réponse de Kivo et les noms des fichiers modifiés.',
    en: '“Run on this PC” starts the task in this folder. At the end, Kivo Bot gets Kivo’s answer and the names of the changed files.',
  },
  'approval.offerExpires': { fr: 'Expire dans {n} min.', en: 'Expires in {n} min.' },
  'approval.offerPick': { fr: 'Choisir un dossier…', en: 'Choose a folder…' },
  'approval.offerLaunch': { fr: 'Lancer sur ce PC', en: 'Run on this PC' },
  'approval.offerRepick': { fr: 'Autre dossier…', en: 'Another folder…' },
  'approval.offerRefuse': { fr: 'Refuser', en: 'Refuse' },
} as const satisfies TextTable
