import { RecordError } from '@/core/errors'
import { passwordFields } from '@/data/clientRow'
import type { ClientRecord } from '@/data/contract/clients'
import { platform } from '@/platform'

/** Tells a sealed password from one that an older version stored as it was typed. */
const mark = 'sealed:'

const seal = async (text: string): Promise<string> => (text ? mark + (await platform.secrets.encrypt(text)) : text)

async function open(text: string): Promise<string> {
  if (!text.startsWith(mark)) return text
  // Whoever cleared the browser's keys has lost it. Empty means unchanged, whereas the sealed text would become the password.
  return platform.secrets.decrypt(text.slice(mark.length)).catch((failure: unknown) => (RecordError(failure), ''))
}

type Stored = Partial<ClientRecord>

async function eachPassword(client: Stored, change: (text: string) => Promise<string>): Promise<Stored> {
  const copy = JSON.parse(JSON.stringify(client)) as Stored
  for (const part of [copy, ...(copy.Holdings ?? [])] as Record<string, unknown>[]) {
    for (const field of passwordFields) if (typeof part[field] === 'string') part[field] = await change(part[field])
  }
  return copy
}

/** For the row: the same fields with their passwords sealed. */
export const sealPasswords = (client: Stored): Promise<Stored> => eachPassword(client, seal)

export const openPasswords = (client: Stored): Promise<Stored> => eachPassword(client, open)
