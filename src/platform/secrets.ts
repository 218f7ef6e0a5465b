/*
 * Seals text with AES-GCM and keeps named secrets in IndexedDB in that form. The key lies in the
 * same object store under '#key', so no secret may bear that name. It is loaded or made at first
 * use, and later calls share its promise. `set` seals before it stores and `get` unseals what it
 * finds, while `encrypt` and `decrypt` leave the keeping to the caller.
 */
import type { Secrets } from './types'

const toText = (bytes: Uint8Array) => btoa(String.fromCharCode(...bytes))
const toBytes = (text: string) => Uint8Array.from(atob(text), (character) => character.charCodeAt(0))

/** Secrets under a key that the browser keeps and never hands out, in a small database of the edition's own. */
export function browserSecrets(name: string): Secrets {
  let opened: Promise<IDBDatabase> | undefined
  let key: Promise<CryptoKey> | undefined

  const database = () => (opened ??= openDatabase(`${name}-secrets`))

  async function request<T>(mode: IDBTransactionMode, ask: (store: IDBObjectStore) => IDBRequest<T>): Promise<T> {
    const transaction = (await database()).transaction('secrets', mode)
    const asked = ask(transaction.objectStore('secrets'))
    return new Promise((resolve, reject) => {
      // Waits for the transaction and not just the request, so a write counts only once it is
      // committed.
      transaction.oncomplete = () => resolve(asked.result)
      // A failed request's error event arrives before the transaction has an error of its own;
      // `asked.error` serves then.
      transaction.onabort = transaction.onerror = () => reject(transaction.error ?? asked.error)
    })
  }

  async function loadKey(): Promise<CryptoKey> {
    const kept = await request<CryptoKey | undefined>('readonly', (store) => store.get('#key'))
    if (kept) return kept
    // An IndexedDB transaction ends by itself while other work is awaited, so looking, adding and
    // looking again take one each. The `false` makes the key non-extractable.
    const made = await crypto.subtle.generateKey({ name: 'AES-GCM', length: 256 }, false, ['encrypt', 'decrypt'])
    // A second window may have been faster: `add` fails then, and its key is the one that counts.
    await request('readwrite', (store) => store.add(made, '#key')).catch(() => {})
    return (await request<CryptoKey | undefined>('readonly', (store) => store.get('#key'))) ?? made
  }

  async function encrypt(text: string): Promise<string> {
    // AES-GCM needs a new IV for each text under the same key. It isn't secret and travels before
    // the dot, a character that Base64 never uses.
    const iv = crypto.getRandomValues(new Uint8Array(12))
    const sealed = await crypto.subtle.encrypt({ name: 'AES-GCM', iv }, await (key ??= loadKey()), new TextEncoder().encode(text))
    return `${toText(iv)}.${toText(new Uint8Array(sealed))}`
  }

  async function decrypt(sealed: string): Promise<string> {
    const [iv = '', content = ''] = sealed.split('.')
    // Rejects when the text was altered or sealed under another key.
    const text = await crypto.subtle.decrypt({ name: 'AES-GCM', iv: toBytes(iv) }, await (key ??= loadKey()), toBytes(content))
    return new TextDecoder().decode(text)
  }

  return {
    encrypt,
    decrypt,
    async get(secret) {
      const sealed = await request<string | undefined>('readonly', (store) => store.get(secret))
      return sealed ? decrypt(sealed) : null
    },
    async set(secret, value) {
      const sealed = value === null ? null : await encrypt(value)
      await request('readwrite', (store): IDBRequest => (sealed === null ? store.delete(secret) : store.put(sealed, secret)))
    },
  }
}

function openDatabase(name: string): Promise<IDBDatabase> {
  return new Promise((resolve, reject) => {
    const opening = indexedDB.open(name, 1)
    // Runs only when the database is new. The store has no key path, so `add` and `put` must name
    // the key.
    opening.onupgradeneeded = () => opening.result.createObjectStore('secrets')
    opening.onsuccess = () => resolve(opening.result)
    opening.onerror = () => reject(opening.error)
  })
}
