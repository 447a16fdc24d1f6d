// biome-ignore-all lint/correctness/noNodejsModules: paths are compared as the system compares them; no page bundles this file.
import { fileURLToPath } from 'node:url'
import { isRecord, type JsonRecord, recordOf } from '../core/json.ts'
import { isInsideRoot, rulesOf } from '../core/pathRules.ts'
import type { RefusalText } from '../texts/refusals.ts'
import { RPC } from './codeBridge.ts'

/** Messages that open a session, with its folder and outside tools, and those that name a folder. */
const OPENING_METHODS = ['session/new', 'session/load', 'session/resume', 'session/fork']
const CWD_METHODS = [...OPENING_METHODS, 'session/list']

/** Whether the agent begins to work in its folder, or goes on there. */
export function opensSession(method: string): boolean {
  return OPENING_METHODS.includes(method)
}

type Confined = { ok: true; message: JsonRecord } | { ok: false; code: number; error: RefusalText }

/**
 * A page's message as the agent may see it: bound to the folder of its connection, whatever the page wrote. The page's
 * own object stays as it is.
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

/** An agent reads files and runs commands itself, under its own rules: never through the page. */
function allowedCapabilities(given: unknown): JsonRecord {
  const elicitation = keptElicitation(given)
  return {
    fs: { readTextFile: false, writeTextFile: false },
    terminal: false,
    ...(elicitation ? { elicitation } : {}),
  }
}

/** The one thing that a page may offer the agent: to show its questions as a form. */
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

/** Why a part of a prompt may not reach the agent, or null. */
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
