// Two vets with two devices each save what they can while batteries fall out, answers are lost, the office takes visits away and
// devices are reset. After each round everything that was saved has to lie at the practice once, as it was saved last.
// `npm run long -- chaos --minutes 10`
import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import type { BrowserContext, Page } from 'playwright'
import { expect, inject, test } from 'vitest'
import { upper } from '@/core/ids'
import type { Practice } from '../../practice/server'
import { demoLogins, type Login } from '../../practice/settings'
import { kill } from '../fixtures/storeServer'
import { atHome, folder, logIn, openDevice, openPractice } from '../harness'
import type { Hands, RecordKind } from './hands'
import { Chance } from './shrink'

declare global {
  /** Those in the page. */
  var hands: Hands
}

/** Something that is saved under a word of its own. `known`: the versions that it may have now, 0 once it is gone. Which of several it is, nobody saw. */
interface Saved {
  word: number
  kind: string
  owner: Device
  last: number
  known: readonly number[]
  /** What the practice had of it when the office deleted its visit. */
  former?: readonly number[]
  save: (page: Page, text: string) => Promise<void>
}

const minutes = Number(process.env.MINUTES ?? 0)
const chance = new Chance(Date.now())
const all = new Map<number, Saved>()

/** The versions of each word in these records. Some say in another field once more what they hold. */
function versionsIn(records: unknown): Map<number, number[]> {
  const found = new Map<number, number[]>()
  const text = JSON.stringify(records, (name, value: unknown) => (['ReportDT', 'ClientNotes', '_Note', 'ClientEmail'].includes(name) ? undefined : value))
  for (const [, word, version] of text.matchAll(/chaos-(\d+)\.(\d+)\./g)) found.set(Number(word), [...(found.get(Number(word)) ?? []), Number(version)])
  return found
}

const kinds: readonly RecordKind[] = ['note', 'udder', 'udder', 'herdVisit', 'case', 'sample', 'line']

class Device {
  context!: BrowserContext
  page!: Page
  private readonly profile = folder()
  /** Clients, animals and planned visits have fields in which this device alone writes. */
  private readonly fields: Saved[] = []

  constructor(readonly practice: Practice, readonly login: Login, readonly place: number, readonly clients: readonly string[]) {}

  async start(): Promise<void> {
    Object.assign(this, await openDevice('about:blank', { profile: this.profile }))
    this.context.setDefaultTimeout(90_000)
    await this.enter(this.page)
  }

  /** From the first line to the first screen, as the user would get there. */
  async enter(page: Page): Promise<void> {
    page.on('dialog', (dialog) => void dialog.accept().catch(() => {}))
    await page.goto(`${this.practice.url}/vet/`)
    const [username, goOn] = [page.getByLabel('Username'), page.getByRole('button', { name: /^(Go on here|Try again)$/i })]
    const home = page.getByRole('button', { name: 'Menu', exact: true })
    do {
      await username.or(goOn).or(home).first().waitFor({ timeout: 90_000 })
      if (await goOn.isVisible()) await goOn.click().then(() => pause(1000), () => {})
      else if (await username.isVisible()) await logIn(page, this.login)
    } while (!(await home.isVisible()))
    await atHome(page)
    const built = readdirSync(join(inject('appDir'), 'assets')).find((name) => /^hands.*\.js$/.test(name))
    await page.evaluate(`import('/assets/${built}').then(() => true)`)
    this.page = page
  }

  async kill(): Promise<void> {
    kill(this.profile)
    await this.context.close().catch(() => {})
  }

  // ---- saving

  /** Fields that only this device changes: they have no visit, and stay. */
  own(kind: string, save: Saved['save']): void {
    this.fields.push(this.remember(kind, save))
  }

  private remember(kind: string, save: Saved['save']): Saved {
    const saved: Saved = { word: all.size + 1, kind, owner: this, last: 0, known: [0], save }
    all.set(saved.word, saved)
    return saved
  }

  private something(): { saved: Saved; isNew: boolean } {
    const mine = [...all.values()].filter(({ owner, known, last }) => owner === this && last && known.length === 1 && known[0])
    if (chance.is(0.25)) return { saved: chance.pick(this.fields), isNew: false }
    if (mine.length && chance.is(0.4)) return { saved: chance.pick(mine.slice(-10)), isNew: false }
    return { saved: this.anew(chance.pick(kinds), chance.pick(this.clients)), isNew: true }
  }

  private anew(kind: RecordKind, client: string): Saved {
    const id = upper(crypto.randomUUID())
    const saved = this.remember(kind, async (page, text) => {
      if (saved.known[0]) await page.evaluate(([...given]) => hands.correct(...given), [id, text] as const)
      else await page.evaluate(([...given]) => hands.add(...given), [kind, client, id, text] as const)
    })
    return saved
  }

  private save(): Promise<boolean> {
    const { saved, isNew } = this.something()
    return this.change(saved, !isNew && !this.fields.includes(saved) && chance.is(0.5))
  }

  private async change(saved: Saved, isDeletion = false): Promise<boolean> {
    const version = ++saved.last
    const before = saved.known
    saved.known = [...before, isDeletion ? 0 : version]
    try {
      // A page that another window has taken over may ask a question that nobody answers.
      await Promise.race([
        saved.save(this.page, isDeletion ? '' : `chaos-${saved.word}.${version}.`),
        pause(15_000).then(() => Promise.reject(new Error('closed'))),
      ])
      saved.known = [isDeletion ? 0 : version]
      return true
    } catch (failure) {
      // Where the window went, nobody knows the end. Otherwise the user was told that nothing was saved.
      if (!/closed|crashed|navigation|another window/i.test(String(failure))) saved.known = before
      return false
    }
  }

  /** On each visit it takes back the only udder record, which the practice has already, while another device adds one that has to stay. */
  async takeBack(other: Device): Promise<void> {
    const records = this.clients.map((client) => this.anew('udder', client))
    for (const saved of records) await this.change(saved)
    await this.page.evaluate(() => hands.sendOpen())
    for (const saved of records) await this.change(saved, true)
    for (const client of this.clients) await other.change(other.anew('udder', client))
  }

  /** Until the time is over, or nothing is saved any more. */
  async work(milliseconds: number): Promise<void> {
    const end = Date.now() + milliseconds
    for (let failed = 0; Date.now() < end && failed < 5;) {
      if (chance.is(0.15)) await this.complete(1).catch(() => {})
      failed = (await this.save()) ? 0 : failed + 1
    }
  }

  async complete(most = Infinity): Promise<void> {
    for (const id of (await this.page.evaluate(() => hands.openVisits())).slice(0, most)) await this.page.evaluate((visit) => hands.complete(visit), id)
  }

  // ---- troubles

  async lose(): Promise<void> {
    const working = this.work(10_000)
    await pause(chance.whole(100, 2000))
    await this.kill()
    await working
    await this.start()
  }

  async leaveNetwork(): Promise<void> {
    await this.context.setOffline(true)
    await this.work(3000)
    await this.complete(2)
    await this.context.setOffline(false)
  }

  async takeOver(): Promise<void> {
    const [before, next] = [this.page, await this.context.newPage()]
    const working = this.work(30_000)
    await this.enter(next)
    await working
    await before.close()
  }

  async reset(): Promise<void> {
    await this.work(1500)
    await this.page.evaluate(() => hands.reset()).catch(() => {})
    await this.kill()
    await this.start()
  }

  /** The office takes a visit away on which somebody may be recording. */
  async loseVisit(): Promise<void> {
    const working = this.work(4000)
    await pause(1000)
    const open = this.practice.held('task').filter(({ Title, SyncDate }) => Title.includes('Chaos') && !SyncDate)
    for (const visit of open.slice(0, 2)) {
      const step = chance.pick(['complete', 'delete', 'reassign'] as const)
      // What a reset had sent of it goes with it.
      if (step === 'delete') {
        for (const [word, former] of versionsIn(visit)) {
          const saved = all.get(word)!
          Object.assign(saved, { known: [...saved.known, 0], former })
        }
      }
      // Another device may have lost the same one just now.
      await this.practice.tasks[step](visit.Brisvo, demoLogins.vet2.username).catch(() => {})
    }
    await working
  }
}

const troubles = ['work', 'lose', 'lose', 'leaveNetwork', 'takeOver', 'reset', 'loseVisit'] as const

const nameOf = ({ kind, word, owner }: Saved): string => `${kind} ${word} of device ${owner.place}`
const versionOf = (version: number): string => (version ? `version ${version}` : 'gone')

/** What is wrong at the practice, and on the devices that know of it. */
async function differences(practice: Practice, devices: readonly Device[]): Promise<string[]> {
  const there = versionsIn([practice.held('task'), practice.held('client')])
  const wrong = [...all.values()].flatMap((saved) => {
    const [found = [], { known, former = [] }] = [there.get(saved.word), saved]
    // A deleted visit that comes back, since somebody has gone on there, may bring along what was deleted on it.
    const possible = known.some(Boolean) ? known : [0, ...former]
    if (found.length < 2 && possible.includes(found[0] ?? 0)) return []
    return `${nameOf(saved)} was saved as ${known.map(versionOf).join(' or ')}, and at the practice it is ${found.map(versionOf).join(' and ') || versionOf(0)}`
  })
  for (const { page, place } of devices) {
    for (const [word, versions] of versionsIn(await page.evaluate(() => hands.texts()))) {
      const known = there.get(word)?.[0] ?? 0
      const other = versions.find((version) => version !== known)
      if (other) wrong.push(`${nameOf(all.get(word)!)} is ${versionOf(other)} on device ${place}, and at the practice ${versionOf(known)}`)
    }
  }
  return wrong
}

/** The app exchanges everything once its device comes online, and otherwise when it seems worth it. */
async function hurry(devices: readonly Device[]): Promise<void> {
  for (const { page } of devices) await page.evaluate(() => void dispatchEvent(new Event('online')))
  await pause(2000)
}

const options = { timeout: (minutes + 10) * 60_000, retry: 0 }
test('whatever happens to devices, line and visits, each record is at the practice once, as it was saved last', options, async () => {
  const practice = await openPractice()
  const clients = practice.held('client').filter(({ Holdings, Animals }) => Holdings.length && Number(Animals) > 0 && Number(Animals) < 80).map(({ ID }) => ID)
  const devices = [demoLogins.vet, demoLogins.vet, demoLogins.vet2, demoLogins.vet2].map((login, place) =>
    // Both devices of a vet go to the same clients.
    new Device(practice, login, place, place < 2 ? clients.slice(0, 4) : clients.slice(4, 8))
  )
  for (const device of devices) {
    const { login, place } = device
    const field = ['Phone', 'Signature', 'Zone', 'Email'][place]!
    for (const id of clients.slice(0, 3)) device.own(field, (page, text) => page.evaluate(([...given]) => hands.client(...given), [id, field, text] as const))
    const { Brisvo } = await practice.tasks.create(login.username, clients[place]!, { Title: 'Plan' })
    device.own('plan', (page, text) => page.evaluate(([...given]) => hands.task(...given), [Brisvo, 'Notes', text] as const))
  }
  await Promise.all(devices.map((device) => device.start()))

  for (const end = Date.now() + minutes * 60_000; Date.now() < end;) {
    // All know these visits when they begin.
    for (const device of [devices[0]!, devices[2]!]) {
      for (const id of device.clients) await practice.tasks.create(device.login.username, id, { Title: 'Chaos' })
    }
    await hurry(devices)
    for (const pair of [devices.slice(0, 2), devices.slice(2)]) {
      const [one, other] = chance.is(0.5) ? pair : pair.toReversed()
      await one!.takeBack(other!)
    }
    const chosen = devices.map(() => chance.pick(troubles))
    // A device is emptied only once the practice has answered for everything on it.
    practice.faults.dropAnswers = chosen.includes('reset') ? 0 : chance.pick([0.3, 0.6])
    // Without the practice, both devices of a vet complete the same visits.
    practice.faults.refuse = chance.is(0.5) ? 503 : 0
    await Promise.all(devices.map((device, place) => (chosen[place] === 'work' ? device.work(5000) : device[chosen[place] as 'lose']())))
    Object.assign(practice.faults, { dropAnswers: 0, refuse: 0 })
    let wrong: string[] = []
    for (const last = Date.now() + 90_000; Date.now() < last; await pause(1000)) {
      // Also what goes on in a visit of its own, since the office has taken the first one away.
      for (const device of devices) await device.complete()
      await hurry(devices)
      wrong = await differences(practice, devices)
      if (!wrong.length) break
    }
    expect(wrong, `after ${chosen.join(', ')}`).toEqual([])
    const there = versionsIn([practice.held('task'), practice.held('client')])
    for (const saved of all.values()) Object.assign(saved, { known: [there.get(saved.word)?.[0] ?? 0], former: [] })
    console.log(`${all.size} records are where they belong, after ${chosen.join(', ')}`)
  }
})
