/** The settings of a release. An address that ends in `.example` must still be set by the owner of the service. */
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
  /** The page from which people download Kivo Desktop, and the server from which Kivo CLI is installed. */
  downloadUrl: 'https://download.kivoai.example',
  whatsNewUrl: 'https://help.kivoai.example/nouveautes',
} as const
