/** The person's conversations, kept by the browser. */
export interface Chat {
  id: string
  messages: { mine: boolean; text: string }[]
}

const KEY = 'chats'

export function allChats(): Chat[] {
  return JSON.parse(localStorage.getItem(KEY) ?? '[]') as Chat[]
}

export function chatOf(id: string): Chat | undefined {
  return allChats().find((chat) => chat.id === id)
}

export function titleOf(chat: Chat): string {
  return chat.messages[0]?.text.slice(0, 60) ?? ''
}

/** Adds a question and its answer; without an id in a new chat. */
export function say(id: string | undefined, question: string, answer: string): Chat {
  const chats = allChats()
  const chat = chats.find((one) => one.id === id) ?? { id: id ?? crypto.randomUUID(), messages: [] }
  chat.messages.push({ mine: true, text: question }, { mine: false, text: answer })
  localStorage.setItem(KEY, JSON.stringify([chat, ...chats.filter((one) => one.id !== chat.id)]))
  return chat
}
