// biome-ignore-all lint/correctness/noNodejsModules: paths are compared as the system compares them; no page bundles this file.
import { fileURLToPath } from 'node:url'
import { isRecord, type JsonRecord, recordOf } from '../core/json.ts'
import { isInsideRoot, rulesOf } from '../core/pathRules.ts'
import type { RefusalText } from '../texts/refusals.ts'
import { RPC } from './codeBridge.ts'

/** The methods that open a session, and below them all methods that name a folder. */
const OPENING_METHODS = ['session/new', 'session/load', 'session/resume', 'session/fork']
const CWD_METHODS = [...OPENING_METHODS, 'session/list']

/** Returns true when the method starts or continues a session, so that the agent works in its folder. */
export function opensSession(method: string): boolean {
  return OPENING_METHODS.includes(method)
}

type Confined = { ok: true; message: JsonRecord } | { ok: false; code: number; error: RefusalText }

/**
 * Returns the page's message, confined to the folder of its connection, or the reason to refuse it. The page's own
 * object is not changed.
 */
export function confineToFolder(message: JsonRecord, folder: string): Confined {
  const { method } = message
  if (typeof method !== 'string') return { ok: true, message }
  const given = isRecord(message.params) ? message.params : undefined

  if (method === 'session/prompt') {
    const error = promptRefusal(given?.prompt, folder)
    if (error !== null) return { ok: false, code: RPC.invalidParams, error }
  }

  const { additionalDirectories: _, ...params } = given ?? {}
  if (method === 'initialize') params.clientCapabilities = allowedCapabilities(params.clientCapabilities)
  if (CWD_METHODS.includes(method) || Object.hasOwn(params, 'cwd')) params.cwd = folder
  if (OPENING_METHODS.includes(method) || Object.hasOwn(params, 'mcpServers')) params.mcpServers = []
  return { ok: true, message: given || Object.keys(params).length > 0 ? { ...message, params } : message }
}

/** The agent reads files and runs commands itself, under its own rules, so the page may not offer to do it. */
function allowedCapabilities(given: unknown): JsonRecord {
  const elicitation = keptElicitation(given)
  return {
    fs: { readTextFile: false, writeTextFile: false },
    terminal: false,
    ...(elicitation ? { elicitation } : {}),
  }
}

/** Keeps the only capability that a page may offer the agent: showing its questions as a form. */
function keptElicitation(clientCapabilities: unknown): { form: JsonRecord } | undefined {
  const elicitation = recordOf(clientCapabilities).elicitation
  return isRecord(elicitation) && isRecord(elicitation.form) ? { form: {} } : undefined
}

function promptRefusal(prompt: unknown, folder: string): RefusalText | null {
  if (!Array.isArray(prompt)) return 'Message invalide.'
  for (const block of prompt) {
    const refusal = promptBlockRefusal(block, folder)
    if (refusal !== null) return refusal
  }
  return null
}

/** Returns why a block of a prompt may not reach the agent, or null when it may. */
export function promptBlockRefusal(block: unknown, folder: string): RefusalText | null {
  if (!isRecord(block)) return 'Bloc de message invalide.'
  const { type, data, uri } = block
  if (type === 'image' || type === 'audio') {
    const attached = (typeof data === 'string' && data !== '') || (typeof uri === 'string' && uri.startsWith('data:'))
    return attached ? null : 'Image refusée : seules les images jointes au message sont acceptées.'
  }
  if (type === 'resource_link' && !(typeof uri === 'string' && leadsInto(folder, uri))) {
    return 'Fichier refusé : seuls les fichiers du dossier ouvert peuvent être joints.'
  }
  return null
}

function leadsInto(folder: string, uri: string): boolean {
  if (URL.parse(uri)?.protocol !== 'file:') return false
  try {
    return isInsideRoot(folder, fileURLToPath(uri), rulesOf(process.platform))
  } catch {
    return false
  }
}
