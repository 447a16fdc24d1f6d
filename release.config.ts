/**
 * What a release is built with. Addresses that only the owner of the service knows end in `.example` until they are set.
 */
export const release = {
  appId: 'fr.kivoai.desktop',
  productName: 'Kivo Desktop',
  publisher: 'Kivo AI',
  siteUrl: 'https://app.kivoai.example',
  stagingUrl: 'https://staging.kivoai.example',
  updateUrl: 'https://updates.kivoai.example/desktop',
  updateIntervalHours: 6,
  protocol: 'kivoai',
  helpUrl: 'https://help.kivoai.example',
  contactEmail: 'support@kivoai.example',
  /** Where people download Kivo Desktop, and the server that Kivo CLI comes from. */
  downloadUrl: 'https://download.kivoai.example',
  whatsNewUrl: 'https://help.kivoai.example/nouveautes',
} as const
