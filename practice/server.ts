import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import type { Action } from '@/data/contract/actions'
import { actionPath } from '@/data/contract/answers'
import { Accounts, passwordFits, type User } from './accounts'
import { actions, openActions } from './actions'
import { openAlertDesk, type AlertDesk } from './alerts'
import { storeDatabase } from './databaseUpload'
import { makeDemo, type NoteSettings } from './demo'
import { readBody, readFields, Refused, sendJson, type Fields } from './http'
import { openInbox, type Inbox } from './inbox'
import { openPlanner, type Office, type Planner } from './office'
import { sendPage } from './pages'
import { demoLogins } from './settings'
import { Store, type Kind, type Kinds } from './store'
import { withoutPasswords } from './uploads'

export interface Faults {
  /** Milliseconds before anything happens. */
  slow: number
  /** A status that refuses every action; 0 refuses none. */
  refuse: number
  /** How likely it is that a request is handled and stored, and then the line goes dead instead of an answer. */
  dropAnswers: number | ((action: Action) => number)
  /** Every request, or those for some paths, meets a hotel's log-in page. */
  hotel: boolean | ((path: string) => boolean)
}

export interface PracticeOptions {
  /** 0 takes any free port. */
  port: number
  host?: string
  /** Folder of the built app. */
  appDir?: string
  /** Where the app comes from, if not from here. */
  appOrigin?: string
  /** Without it, nothing outlives the server. */
  dataDir?: string
  large?: boolean
  notes?: Partial<NoteSettings>
  faults?: Partial<Faults>
  /** How long a log-in lasts, in milliseconds; 90 days by default. */
  tokenLife?: number
  /** Keeps what devices send for `received`. For tests: it holds whole records. */
  remember?: boolean
}

export interface Received {
  action: Action
  fields: Fields
  /** Empty before a log-in. */
  userID: string
}

export interface Practice {
  url: string
  /** Where the e-mails that devices sent can be read. */
  inbox: string
  faults: Faults
  close(): Promise<void>
  /** With `remember`: the requests that the practice has handled, dropped answers among them, without their passwords. */
  received(action?: Action): Received[]
  /** How many requests came in at all, refused ones too. */
  requests(): number
  /** The records held of a kind, deleted ones left out. */
  held<K extends Kind>(kind: K): Kinds[K][]
  remove(kind: 'client' | 'alert', id: string): Promise<void>
  /** The office's own hand in the calendars. */
  tasks: Planner
  /** The same in the inboxes. */
  alerts: AlertDesk
  /** Logs a user out on all devices. */
  revoke(username: string): Promise<void>
  /** Whether this is the password that was last sent for the client or holding. */
  holdsPassword(id: string, password: string): Promise<boolean>
}

const day = 86_400_000
const bodyLimit = 100_000_000
const databaseLimit = 1_000_000_000
const feedbackLimit = 100_000
const remembered = 5000
/** Requests without a token that one address may send in an hour. */
const anonymousLimits = { CreateFeedbackError: 60, upload: 10 }

export async function startPractice(options: PracticeOptions): Promise<Practice> {
  const store = new Store()
  await store.open(options.dataDir)
  const accounts = new Accounts(store, options.tokenLife ?? 90 * day)
  const demo = makeDemo(options.large ?? false, options.notes)
  await demo.fill(store, accounts, demoLogins)
  const office: Office = { store, accounts, demo, dataDir: options.dataDir }
  const uploads = options.dataDir ? join(options.dataDir, 'databases') : await mkdtemp(join(tmpdir(), 'practice-'))
  const desk = new Desk(office, uploads, options)

  const server = createServer((request, response) => void desk.answer(request, response))
  try {
    await listen(server, options.port, options.host ?? '127.0.0.1')
  } catch (error) {
    await store.close()
    throw error
  }
  const url = `http://${options.host ?? '127.0.0.1'}:${(server.address() as AddressInfo).port}`
  return {
    url,
    inbox: url + desk.inbox.path,
    faults: desk.faults,
    received: (action) => desk.received.filter((request) => !action || request.action === action),
    requests: () => desk.requests,
    held: (kind) => [...store.all(kind)].filter((held) => !held.deleted).map((held) => held.value),
    remove: (kind, id) => store.save(() => {
      const held = store.get(kind, id)
      return held ? [{ kind, id, value: held.value, owner: held.owner, deleted: true }] : []
    }),
    tasks: openPlanner(office),
    alerts: openAlertDesk(office),
    revoke: (username) => accounts.revoke(accounts.byName(username)?.id ?? ''),
    holdsPassword: async (id, password) => passwordFits(password, (store.get('password', id) ?? store.get('holdingPassword', id))?.value.hash ?? ''),
    async close() {
      const closed = new Promise((resolve) => server.close(resolve))
      server.closeAllConnections()
      await closed
      await store.close()
      if (!options.dataDir) await rm(uploads, { recursive: true, force: true })
    },
  }
}

const listen = (server: Server, port: number, host: string): Promise<void> =>
  new Promise((resolve, reject) => server.once('error', reject).listen(port, host, resolve))

/** Takes one request after the other and plays the faults that are switched on. */
class Desk {
  readonly faults: Faults
  readonly received: Received[] = []
  readonly inbox: Inbox
  requests = 0
  private anonymous = new Map<string, number>()
  private hour = 0

  constructor(private readonly office: Office, private readonly uploads: string, private readonly options: PracticeOptions) {
    this.inbox = openInbox(office)
    this.faults = { slow: 0, refuse: 0, dropAnswers: 0, hotel: false, ...options.faults }
  }

  async answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    try {
      if (this.faults.slow) await wait(this.faults.slow)
      const url = new URL(`http://practice${request.url}`)
      const { hotel } = this.faults
      if (typeof hotel === 'function' ? hotel(url.pathname) : hotel)
        return void response.writeHead(200, { 'Content-Type': 'text/html; charset=utf-8' }).end(hotelPage)
      if (url.pathname.startsWith(actionPath)) {
        if (this.options.appOrigin) letIn(response, this.options.appOrigin)
        if (request.method === 'OPTIONS') return void response.writeHead(204).end()
        return await this.answerAction(request, response, url)
      }
      if (url.pathname.startsWith(this.inbox.path)) return await this.inbox.answer(request, response, url.pathname)
      if (!this.options.appDir || !['GET', 'HEAD'].includes(request.method ?? '')) return void response.writeHead(404).end()
      await sendPage(request, response, this.options.appDir, url.pathname)
    } catch (error) {
      await this.answerFailure(request, response, error)
    }
  }

  private async answerAction(request: IncomingMessage, response: ServerResponse, url: URL): Promise<void> {
    this.requests++
    if (this.faults.refuse) return sendJson(request, response, this.faults.refuse, new Refused('server', 'Refused on purpose.').answer)
    const action = url.pathname.slice(actionPath.length) as Action
    const body = await this.handle(action, request, url)
    const { dropAnswers } = this.faults
    if (Math.random() < (typeof dropAnswers === 'function' ? dropAnswers(action) : dropAnswers)) return void request.socket.destroy()
    await sendJson(request, response, 200, typeof body === 'object' ? { practice: 1, ...body } : body)
  }

  private async handle(action: Action, request: IncomingMessage, url: URL): Promise<object | boolean> {
    if (request.method !== (action === 'CheckUsername' ? 'GET' : 'POST')) throw new Refused('request', `${request.method} doesn't fit ${action}.`)
    const user = this.office.accounts.byToken(/^Bearer (\S+)$/.exec(request.headers.authorization ?? '')?.[1] ?? '')
    if (action === 'upload') return this.takeDatabase(request, user)
    if (isOneOf(openActions, action)) {
      if (action === 'CreateFeedbackError' && !user) this.countAnonymous(action, request)
      const fields = readFields(new URLSearchParams(await readBody(request, feedbackLimit)))
      return this.note(action, user, fields, await openActions[action](this.office, fields))
    }
    if (!isOneOf(actions, action)) throw new Refused('request', 'There is no such action.')
    if (!user) throw new Refused('token', 'Please log in again.')
    const fields = readFields(action === 'CheckUsername' ? url.searchParams : new URLSearchParams(await readBody(request, bodyLimit)))
    return this.note(action, user, fields, await actions[action](this.office, user, fields))
  }

  /** Also taken without a token: a device whose database is broken can't log in, and nothing of it comes back out. */
  private async takeDatabase(request: IncomingMessage, user: User | null): Promise<object> {
    if (!user) this.countAnonymous('upload', request)
    const file = await storeDatabase(request, this.uploads, databaseLimit)
    return this.note('upload', user, { User: file.user, path: file.path, size: file.size }, { accepted: true })
  }

  private note<Body>(action: Action, user: User | null, fields: Fields, body: Body): Body {
    if (!this.options.remember) return body
    if (this.received.length >= remembered) this.received.shift()
    this.received.push({ action, userID: user?.id ?? '', fields: withoutPasswords({ ...fields, ...('password' in fields && { password: '' }) }) })
    return body
  }

  private countAnonymous(action: keyof typeof anonymousLimits, request: IncomingMessage): void {
    const hour = Math.floor(Date.now() / 3_600_000)
    if (hour !== this.hour) this.anonymous.clear()
    this.hour = hour
    const key = `${action} ${request.socket.remoteAddress}`
    const count = (this.anonymous.get(key) ?? 0) + 1
    this.anonymous.set(key, count)
    if (count > anonymousLimits[action]) throw new Refused('busy', 'Too many reports. Please try again in an hour.')
  }

  private async answerFailure(request: IncomingMessage, response: ServerResponse, error: unknown): Promise<void> {
    if (response.headersSent || request.socket.destroyed) return void response.destroy()
    const refused = error instanceof Refused ? error : new Refused('server', 'The practice could not do this.')
    if (refused !== error) console.error(`${request.method} ${request.url?.split('?')[0]}`, error)
    if (refused.reason === 'size') response.setHeader('Connection', 'close')
    await sendJson(request, response, refused.status, refused.answer)
  }
}

/** A browser asks first whether pages from there may talk to this server. */
function letIn(response: ServerResponse, origin: string): void {
  response.setHeader('Access-Control-Allow-Origin', origin)
  response.setHeader('Access-Control-Allow-Headers', 'Authorization, Content-Type')
}

const isOneOf = <T extends object>(table: T, name: string): name is keyof T & string => Object.hasOwn(table, name)

const hotelPage = `<!doctype html><title>Welcome to our Wi-Fi</title>
<h1>Hotel Three Rivers</h1><p>Please enter your room number to use the internet.</p>
<form><input name="room"><button>Connect</button></form>`
