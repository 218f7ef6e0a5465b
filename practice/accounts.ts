import { createHash, randomBytes, scrypt, timingSafeEqual } from 'node:crypto'
import { promisify } from 'node:util'
import type { ClientRecord } from '@/data/contract/clients'
import type { VetRecord } from '@/data/contract/libraries'
import type { Login } from './settings'
import type { Change, Held, Store } from './store'

const derive = promisify(scrypt) as (password: string, salt: Buffer, length: number) => Promise<Buffer>

export async function hashPassword(password: string): Promise<string> {
  const salt = randomBytes(16)
  return `${salt.toString('base64')}:${(await derive(password, salt, 32)).toString('base64')}`
}

export async function passwordFits(password: string, hash: string): Promise<boolean> {
  const [salt = '', key = ''] = hash.split(':')
  return timingSafeEqual(await derive(password, Buffer.from(salt, 'base64'), 32), Buffer.from(key, 'base64'))
}

export interface User {
  id: string
  username: string
  fullName: string
  /** Only a vet has one. */
  vet?: VetRecord
  /** Only a farmer has one: the client whose data they may see. */
  clientID?: string
  /** The log-in with which a request came. */
  session?: string
}

/** The vets, and every client who was given a user name and a password. */
export class Accounts {
  private readonly vets: { user: User; hash: string }[] = []
  private readonly clientIDs = new Map<string, string>()
  private readonly nobody = hashPassword(randomBytes(16).toString('hex'))

  constructor(private readonly store: Store, private readonly tokenLife: number) {}

  async addVet(vet: VetRecord, login: Login): Promise<void> {
    const user = { id: vet.UserID.toUpperCase(), username: login.username, fullName: vet.FullName, vet }
    this.vets.push({ user, hash: await hashPassword(login.password) })
  }

  async logIn(username: string, password: string): Promise<{ user: User; token: string } | null> {
    const user = this.byName(username)
    // An unknown name takes as long as a wrong password, so that names can't be guessed by the clock.
    const fits = await passwordFits(password, (user && this.hashOf(user)) ?? (await this.nobody))
    if (!user || !fits) return null
    const token = randomBytes(32).toString('base64url')
    await this.store.save(() => [{ kind: 'token', id: fingerprint(token), value: { userID: user.id, expires: Date.now() + this.tokenLife } }])
    return { user, token }
  }

  byToken(token: string): User | null {
    const session = fingerprint(token)
    const held = this.store.get('token', session)
    if (!held || held.deleted || held.value.expires < Date.now()) return null
    const user = this.byID(held.value.userID)
    return user && { ...user, session }
  }

  /** Ends the log-in with which the request came. Those on the user's other devices go on. */
  logOut({ session }: User): Promise<void> {
    return this.store.save(() => this.endings((id) => id === session))
  }

  /** Logs the user out everywhere. */
  revoke(userID: string): Promise<void> {
    return this.store.save(() => this.endings((_, owner) => owner === userID.toUpperCase()))
  }

  /** What a new password ends: all log-ins of that user but the one that sent it. */
  othersOf(userID: string, { session }: User): Change[] {
    return this.endings((id, owner) => owner === userID.toUpperCase() && id !== session)
  }

  private endings(isMeant: (id: string, userID: string) => boolean): Change[] {
    return [...this.store.entries('token')]
      .filter(([id, { value, deleted }]) => !deleted && isMeant(id, value.userID))
      .map(([id, { value }]) => ({ kind: 'token', id, value, deleted: true }))
  }

  byName(username: string): User | null {
    const name = username.trim().toLowerCase()
    return name ? this.find((user) => user.username.toLowerCase() === name) : null
  }

  /** Whether the client may take this name to log in with. */
  isFree(username: string, clientID: string | undefined): boolean {
    const owner = this.byName(username)
    return !owner || (!!clientID && owner.clientID === clientID.toUpperCase())
  }

  /** Asked for every visit that a client's history is made of: where a farmer was found is looked at first. */
  byID = (id: string): User | null => {
    const known = this.store.get('client', this.clientIDs.get(id) ?? '')
    const farmer = known ? farmerIn(known) : null
    if (farmer?.id === id) return farmer
    const found = this.find((other) => other.id === id)
    if (found?.clientID) this.clientIDs.set(id, found.clientID)
    return found
  }

  private find(fits: (user: User) => boolean): User | null {
    const vet = this.vets.find(({ user }) => fits(user))
    if (vet) return vet.user
    for (const client of this.store.all('client')) {
      const user = farmerIn(client)
      if (user && fits(user)) return user
    }
    return null
  }

  private hashOf(user: User): string | undefined {
    return user.clientID ? this.store.get('password', user.clientID)?.value.hash : this.vets.find((vet) => vet.user === user)?.hash
  }
}

/** A client who was given a name to log in with. */
const farmerIn = ({ value, deleted }: Held<ClientRecord>): User | null =>
  deleted || !value.Username
    ? null
    : { id: value.UserID.toUpperCase(), username: value.Username, fullName: `${value.Forename} ${value.Surname}`.trim(), clientID: value.ID.toUpperCase() }

/** The token itself is kept nowhere. In hexadecimal digits, since keys ignore upper and lower case. */
const fingerprint = (token: string): string => createHash('sha256').update(token).digest('hex').toUpperCase()
