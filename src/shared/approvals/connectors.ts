/*
 * Turns a connector tool's title and raw input into what a person can read before approving the
 * call. `connectorOf` handles the title: it strips the common prefix, finds the service, and picks
 * a family from the words of the action. `previewOf` handles the input: it gives each field a
 * kind, mostly by the field's name, turns the value into text, and groups the fields by kind.
 * `totalRecipients` then adds up the counts stored in those fields, while `filesOf` searches a
 * value for file names on its own. Several lookups take the first match, so the order of the
 * tables matters.
 */
import { isRecord } from '../core/json.ts'
import { textOf } from './visible.ts'

/** The external services that the agent's connector tools reach, by the start of the tool's name. */
const SERVICES = {
  microsoft_teams: 'Microsoft Teams',
  gmail: 'Gmail',
  github: 'GitHub',
  notion: 'Notion',
  slack: 'Slack',
  slackbot: 'Slack',
  jira: 'Jira',
  gitlab: 'GitLab',
  linear: 'Linear',
  gcal: 'Google Calendar',
  googlecalendar: 'Google Calendar',
  gdrive: 'Google Drive',
  googledrive: 'Google Drive',
  discord: 'Discord',
  discordbot: 'Discord',
  telegram: 'Telegram',
  whatsapp: 'WhatsApp',
  stripe: 'Stripe',
  sentry: 'Sentry',
  figma: 'Figma',
  meta: 'Meta',
  facebook: 'Facebook',
  qonto: 'Qonto',
  pennylane: 'Pennylane',
  instagram: 'Instagram',
  linkedin: 'LinkedIn',
  hubspot: 'HubSpot',
  outlook: 'Outlook',
  grafana: 'Grafana',
  trello: 'Trello',
  asana: 'Asana',
  intercom: 'Intercom',
  zendesk: 'Zendesk',
  salesforce: 'Salesforce',
  calendly: 'Calendly',
  dropbox: 'Dropbox',
  one_drive: 'OneDrive',
  youtube: 'YouTube',
  googlesheets: 'Google Sheets',
  googledocs: 'Google Docs',
  googleslides: 'Google Slides',
  googletasks: 'Google Tasks',
  airtable: 'Airtable',
  confluence: 'Confluence',
  monday: 'monday.com',
  clickup: 'ClickUp',
  quickbooks: 'QuickBooks',
  mailchimp: 'Mailchimp',
  zoom: 'Zoom',
  bitbucket: 'Bitbucket',
  reddit: 'Reddit',
  todoist: 'Todoist',
  cal: 'Cal.com',
  twitter: 'X',
  tiktok: 'TikTok',
  pipedrive: 'Pipedrive',
  attio: 'Attio',
  folk: 'folk',
  zoho: 'Zoho CRM',
  capsule_crm: 'Capsule CRM',
  lemlist: 'lemlist',
  hunter: 'Hunter',
  freshdesk: 'Freshdesk',
  zoho_desk: 'Zoho Desk',
  gorgias: 'Gorgias',
  help_scout: 'Help Scout',
  shopify: 'Shopify',
  webflow: 'Webflow',
  gocardless_mcp: 'GoCardless',
  zoho_books: 'Zoho Books',
  zoho_invoice: 'Zoho Invoice',
  brevo: 'Brevo',
  mailerlite: 'MailerLite',
  klaviyo: 'Klaviyo',
  kit: 'Kit',
  google_analytics: 'Google Analytics',
  google_search_console: 'Google Search Console',
  posthog: 'PostHog',
  typeform: 'Typeform',
  tally: 'Tally',
  wrike: 'Wrike',
  miro: 'Miro',
  coda: 'Coda',
  excel: 'Microsoft Excel',
  microsoft_todo: 'Microsoft To Do',
  onenote: 'OneNote',
  harvest: 'Harvest',
  toggl: 'Toggl Track',
  box: 'Box',
  share_point: 'SharePoint',
  canva: 'Canva',
  pexels: 'Pexels',
  vercel: 'Vercel',
  supabase: 'Supabase',
  cloudflare: 'Cloudflare',
  better_stack: 'Better Stack',
  bamboohr: 'BambooHR',
  personio: 'Personio',
  workable: 'Workable',
  recruitee: 'Recruitee',
  googlemeet: 'Google Meet',
  fathom: 'Fathom',
  fireflies: 'Fireflies.ai',
  email: 'E-mail',
} as const

/** Sorted by length, longest first, so that `zoho_books_` is not mistaken for `zoho_`. */
const CONNECTORS = Object.entries(SERVICES)
  .map(([name, service]) => [`${name}_`, service] as const)
  .sort(([a], [b]) => b.length - a.length)

/**
 * In lower case, because `connectorOf` lowers the title before it compares.
 */
const TOOL_PREFIX = 'kivoai_'
/**
 * The id between the underscores has exactly eight hex digits: `mcp_0a1b2c3d_create_issue` leaves
 * `create_issue`.
 */
const MCP_TOOL_RE = /^mcp_[0-9a-f]{8}_/

/** The words that name an action's family. The first family with a matching word wins. */
const FAMILY_WORDS = {
  read: 'list get fetch search find read query retrieve view download lookup describe count check',
  send: 'send reply forward post publish share invite notify',
  create: 'create add insert upload new schedule draft make generate copy duplicate',
  update: 'update edit modify patch move rename set mark label star assign archive',
  cancel: 'cancel',
  delete: 'delete remove trash clear unsubscribe',
} as const

/**
 * `other` stands for an action in which no listed word occurs.
 */
export type ConnectorFamily = keyof typeof FAMILY_WORDS | 'other'

/**
 * `action` has spaces instead of underscores and is empty when the title names only a service, as
 * in `kivoai_solo`.
 */
export interface Connector {
  service: string
  action: string
  family: ConnectorFamily
}

/** The order in which the fields of a call are shown: recipients and content first, details last. */
const PREVIEW_ORDER = ['recipients', 'subject', 'body', 'amount', 'files', 'links', 'other'] as const
/**
 * Derived from the display order, so a new kind can't be added without also giving it a place
 * there. `previewOf` would drop a field whose kind had none.
 */
type FieldKind = (typeof PREVIEW_ORDER)[number]

export interface ConnectorField {
  key: string
  kind: FieldKind
  text: string
  /** The number of recipients in `text`. */
  count?: number
}

/** The kind of a field by its name. The first matching pattern wins. */
const FIELD_NAMES: readonly (readonly [FieldKind, RegExp])[] = [
  ['subject', /^(subject|title|name|summary|topic|headline|email_subject)$/i],
  [
    'body',
    /^(body|text|message|content|html|html_body|plain_text|description|comment|note|notes|markdown|caption|reply|prompt|email_body)$/i,
  ],
  [
    'recipients',
    /(^|_)(to|cc|bcc)($|_)|recipient|attendee|invitee|guest|participant|member|email|phone|assignee|reply_to|send_to|^users?$|^user_ids?$|^channels?$|^channel_ids?$/i,
  ],
  ['amount', /(amount|price|total|cost|refund|fee|currency|quantity|value_cents|cents)$/i],
  [
    'files',
    /^(files?|paths?|file_paths?|filenames?|file_names?|attachments?|attachment_file_ids|attachment_ids|documents?|folder|folder_id|file_id|file_ids|destination)$/i,
  ],
  ['links', /^(url|urls|link|links|href|website|webhook(_url)?|redirect_uri|callback_url|image_url)$/i],
]
/**
 * The whole value must be one address without spaces; a sentence that contains a link doesn't
 * match.
 */
const WEB_ADDRESS = /^https?:\/\/\S+$/i

/**
 * A run of underscores becomes one space, so `delete_all__items` reads `delete all items`.
 */
function spaced(text: string): string {
  return text.replace(/_+/g, ' ').trim()
}

function humanised(text: string): string {
  const words = spaced(text)
  return words.charAt(0).toUpperCase() + words.slice(1)
}

/** Splits a connector tool's name, without the common prefix, into the service and the action. */
function splitTool(name: string): [service: string, action: string] {
  // Tried before the table of services, because the id would otherwise be read as part of the
  // action.
  const mcp = MCP_TOOL_RE.exec(name)
  if (mcp) return ['MCP', name.slice(mcp[0].length)]
  const known = CONNECTORS.find(([prefix]) => name.startsWith(prefix))
  if (known) return [known[1], name.slice(known[0].length)]
  // A double underscore, when there is one, ends the service's name, so that name may contain
  // single ones. Otherwise the first underscore ends it: the captured group keeps the rest whole,
  // so `acme_get_item` gives `acme` and `get_item`. The limit of 2 drops the empty piece that the
  // split leaves at the end.
  const [service = '', ...actions] = name.includes('__') ? name.split('__') : name.split(/_(.*)/s, 2)
  return [humanised(service), actions.join(' ')]
}

/** Returns the external service and the action that a tool's title names, or undefined for any other tool. */
export function connectorOf(title: unknown): Connector | undefined {
  const tool = typeof title === 'string' ? title.trim().toLowerCase() : ''
  if (!tool.startsWith(TOOL_PREFIX) || tool === TOOL_PREFIX) return undefined
  const [service, rest] = splitTool(tool.slice(TOOL_PREFIX.length))
  const action = spaced(rest)
  // Whole words are compared, so `budget` doesn't count as `get`.
  const words = action.split(' ')
  const families = Object.entries(FAMILY_WORDS) as [ConnectorFamily, string][]
  const family = families.find(([, list]) => list.split(' ').some((word) => words.includes(word)))
  return { service, action, family: family?.[0] ?? 'other' }
}

/**
 * Returns a value as text for fields other than recipients. Flat lists of strings and numbers
 * become one line, `['a', 1]` giving `a, 1`; other objects become indented JSON.
 */
function valueText(value: unknown): string {
  if (typeof value !== 'object' || value === null) return textOf(value)
  if (Array.isArray(value) && value.every((item) => typeof item === 'string' || typeof item === 'number')) {
    return value.join(', ')
  }
  try {
    // `JSON.stringify` throws on circular references and on a BigInt, and returns undefined when a
    // `toJSON` method does. Both cases fall back to `textOf`.
    return JSON.stringify(value, null, 2) ?? textOf(value)
  } catch {
    return textOf(value)
  }
}

/**
 * Returns one entry per recipient, because `previewOf` counts the entries. Lists are flattened at
 * any depth, strings are split at commas, semicolons and line breaks, and null adds nothing.
 */
function recipientsOf(value: unknown): string[] {
  if (value === undefined || value === null) return []
  if (Array.isArray(value)) return value.flatMap(recipientsOf)
  if (typeof value === 'string') {
    return value
      .split(/[,;\n]/)
      .map((piece) => piece.trim())
      .filter((piece) => piece !== '')
  }
  if (!isRecord(value)) return [textOf(value)]
  const address = value.email ?? value.address ?? value.emailAddress ?? value.phone ?? value.id
  // A record without a text address still counts as one recipient and is shown whole, so the
  // person sees what is sent.
  if (typeof address !== 'string') return [valueText(value)]
  const name = [value.name, value.displayName].find((text) => typeof text === 'string' && text !== '')
  return [name === undefined ? address : `${name} <${address}>`]
}

/**
 * Undefined means that the name says nothing. `previewOf` then looks at the value, and `filesOf`
 * skips the field.
 */
function kindOfName(key: string): FieldKind | undefined {
  return FIELD_NAMES.find(([, pattern]) => pattern.test(key))?.[0]
}

/** Returns the files that a connector call names. Looks into nested records, because an attachment is often one. */
export function filesOf(value: unknown): string[] {
  if (Array.isArray(value)) return value.flatMap(filesOf)
  if (isRecord(value)) {
    // Only fields whose own name means files are followed: `{ attachments: [{ file_name: 'a.pdf',
    // size: 3 }] }` gives `a.pdf`, and `size` is left out.
    return Object.entries(value).flatMap(([key, inner]) => (kindOfName(key) === 'files' ? filesOf(inner) : []))
  }
  const names = textOf(value).split(/[\r\n,]+/)
  return names.map((name) => name.trim()).filter((name) => name !== '')
}

/** Returns the fields that a connector call will send, in the order in which the person needs them. */
export function previewOf(rawInput: unknown): ConnectorField[] | undefined {
  if (!isRecord(rawInput)) return undefined
  const fields = Object.entries(rawInput).map(([key, value]): ConnectorField => {
    const kind = kindOfName(key) ?? (typeof value === 'string' && WEB_ADDRESS.test(value.trim()) ? 'links' : 'other')
    if (kind !== 'recipients') return { key, kind, text: valueText(value) }
    // The count comes from the list and not from the joined text, since a record shown as JSON
    // takes several lines but is one recipient.
    const recipients = recipientsOf(value)
    return { key, kind, text: recipients.join('\n'), count: recipients.length }
  })
  // Each field has exactly one kind, so none is lost or shown twice. Within a kind the order of
  // the input remains.
  return PREVIEW_ORDER.flatMap((kind) => fields.filter((field) => field.kind === kind))
}

/**
 * Adds the counts without comparing addresses: one that is in both `to` and `cc` counts twice.
 * Fields of other kinds have no count and add 0.
 */
export function totalRecipients(fields: readonly ConnectorField[]): number {
  return fields.reduce((total, { count = 0 }) => total + count, 0)
}
