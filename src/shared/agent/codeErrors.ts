/** The oldest Kivo CLI that supports `--pin-folder`, which the Code page needs. */
export const MIN_PIN_FOLDER_VERSION = '0.3.0'

export const UNTRUSTED_MESSAGE =
  'Ce dossier n’est pas de confiance : Kivo CLI, Git et le terminal n’y démarrent pas sans votre accord.'
export const UPDATE_REQUIRED_MESSAGE = `Code demande Kivo CLI ${MIN_PIN_FOLDER_VERSION} ou plus récent : mettez-le à jour.`
