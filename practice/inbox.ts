/*
 * Serves a small page, for reading alone, that lists the e-mails held in the store and hands out
 * the documents attached to them. `openInbox` draws the path under which it stands, and `answer`
 * cuts that path off a request: what remains chooses between the list and one document. Both read
 * the store anew at each request, and both count through `documentsOf`, so the index in a link
 * finds the document it was made for.
 */
import { randomUUID } from 'node:crypto'
import type { IncomingMessage, ServerResponse } from 'node:http'
import type { EmailRecord } from '@/data/contract/queues'
import { send } from './http'
import type { Office } from './office'
import type { Held } from './store'

export interface Inbox {
  /** Nobody can guess it: the page stands at the address that farmers use too. */
  path: string
  answer(request: IncomingMessage, response: ServerResponse, pathname: string): Promise<void>
}

/** What devices have e-mailed and published, with the documents. Here they are only kept: nothing goes to anybody. */
export function openInbox({ store }: Office): Inbox {
  // Drawn anew at each call, so an address from an earlier run doesn't match.
  const path = `/emails/${randomUUID()}/`
  return {
    path,
    async answer(request, response, pathname) {
      // The caller must pass a pathname that begins with `path`: its length is cut off unchecked.
      // A rest of `e1/0` gives the id `e1` and the index `0`, an empty rest gives the list.
      const [id, index] = pathname.slice(path.length).split('/')
      if (!id) return send(request, response, 200, page, Buffer.from(listOf([...store.entries('email')])))
      // An unknown id gives an empty list and an unreadable index gives NaN. Both end as
      // undefined, and so as a 404.
      const file = documentsOf(store.get('email', id)?.value)[Number.parseInt(index ?? '', 10)]
      if (!file) return send(request, response, 404, { 'Content-Type': 'text/plain; charset=utf-8' }, Buffer.from('Not found'))
      await send(request, response, 200, { 'Content-Type': file.type, 'Cache-Control': 'no-store' }, file.data)
    },
  }
}

const kinds = new Map([['application/pdf', 'PDF'], ['image/png', 'Picture'], ['image/jpeg', 'Picture']])

/** What a browser shows without running anything. */
const documentsOf = (email: EmailRecord | undefined): { type: string; data: Buffer }[] =>
  [email?.attachment ?? []].flat().flatMap((file) => {
    const [, type = '', data = ''] = /^data:([\w/]+);base64,(.*)$/s.exec(String(file)) ?? []
    return kinds.has(type) ? [{ type, data: Buffer.from(data, 'base64') }] : []
  })

/** No script, no picture, nothing from elsewhere: all of it was typed by somebody. */
const page = {
  'Content-Type': 'text/html; charset=utf-8',
  'Cache-Control': 'no-store',
  'Content-Security-Policy': "default-src 'none'; style-src 'unsafe-inline'; frame-ancestors 'none'",
}

/**
 * `<` becomes `&#60;`, which holds in an element's text and in a quoted attribute. Null and
 * undefined become an empty text.
 */
const text = (value: unknown): string => String(value ?? '').replace(/[&<>"']/g, (sign) => `&#${sign.charCodeAt(0)};`)

/**
 * Sorts in place, the latest change first: the array has to be the caller's own, as the one that
 * `answer` spreads is.
 */
const listOf = (emails: [id: string, held: Held<EmailRecord>][]): string => `<!doctype html>
<html lang="en"><meta charset="utf-8"><meta name="viewport" content="width=device-width"><title>Received e-mails</title>
<style>
  :root { color-scheme: light dark; font: 17px/1.45 system-ui, sans-serif }
  body { max-width: 46rem; margin: 0 auto; padding: 1rem }
  article { margin: 1rem 0; padding: 1rem; border: 1px solid #8886; border-radius: 14px; overflow-wrap: anywhere }
  h2 { margin: 0; font-size: 1.2rem } p { margin: .5rem 0; white-space: pre-wrap } small { opacity: .75 }
  a { display: inline-block; margin-right: .5rem; padding: .7rem 1rem; border: 1px solid; border-radius: 10px }
</style>
<h1>Received e-mails</h1>
${emails.sort(([, one], [, other]) => other.changed - one.changed).map(articleOf).join('\n') || '<p>None yet.</p>'}`

const articleOf = ([id, { value, changed }]: [string, Held<EmailRecord>]): string => `<article>
<h2>${text(value.subject)}</h2>
<small>${text(new Date(changed).toLocaleString('en-GB'))} · ${text([value.reportType].flat().join(', '))}${
  value.sendToClient ? ' · published to the client' : ''
}</small>
<p>To: ${text(value.emails?.replaceAll(';', ', ') || 'nobody')}</p>
<p>${text(value.notes)}</p>
${
  documentsOf(value).map(({ type, data }, index) => `<a href="${encodeURIComponent(id)}/${index}">${kinds.get(type)}, ${Math.ceil(data.length / 1024)} KB</a>`)
    .join('')
}
</article>`
