/** A conversation. The browser stores all of them. */
export interface Chat {
  id: string
  messages: { mine: boolean; text: string }[]
}

const KEY = 'chats'
const MAX_TITLE = 60

export function allChats(): Chat[] {
  return JSON.parse(localStorage.getItem(KEY) ?? '[]') as Chat[]
}

export function chatOf(id: string): Chat | undefined {
  return allChats().find((chat) => chat.id === id)
}

export function titleOf(chat: Chat): string {
  return titleFrom(chat.messages[0]?.text ?? '')
}

/** Returns the beginning of a first message as the title. */
export function titleFrom(text: string): string {
  const line = text.split('\n', 1)[0] ?? ''
  return line.length > MAX_TITLE ? `${line.slice(0, MAX_TITLE).trimEnd()}…` : line
}

/** Adds a question and its answer to a chat, or to a new one. Returns undefined if the browser's storage is full. */
export function say(id: string | undefined, question: string, answer: string): Chat | undefined {
  const chats = allChats()
  const chat = chats.find((one) => one.id === id) ?? { id: id ?? crypto.randomUUID(), messages: [] }
  chat.messages.push({ mine: true, text: question }, { mine: false, text: answer })
  try {
    localStorage.setItem(KEY, JSON.stringify([chat, ...chats.filter((one) => one.id !== chat.id)]))
    return chat
  } catch {
    return undefined
  }
}
