import { newGuid } from '@/core/ids'
import { Draft } from '@/core/model'
import type { TextKey } from '@/core/texts'
import { read } from '@/data/store'
import { holdingTypeOf } from '@/static/clients'
import type { Client } from './Client'
import { Holding } from './Holding'
import { saveClient } from './store'

const fields = [
  'Name',
  'Species',
  'Area',
  'Number',
  'CustomerID',
  'BusinessID',
  'Type',
  'Address',
  'Sloc',
  'CTS_UserID',
  'CTS_Password',
  'CTS_ConfirmedPassword',
] as const

/** The areas of all holdings on this device, to choose from. */
export async function knownAreas(): Promise<string[]> {
  const rows = await read<{ Area: string }>(
    "SELECT DISTINCT holding.value ->> 'Area' AS Area FROM Clients, json_each(Clients.Data, '$.Holdings') AS holding WHERE Area <> '' ORDER BY Area COLLATE NOCASE",
  )
  return rows.map(({ Area }) => Area)
}

/** A new or known holding while it is being edited. What isn't saved reaches neither the client nor a later save. */
export class HoldingForm {
  private readonly draft: Draft<Holding, (typeof fields)[number]>

  constructor(
    private readonly client: Client,
    private readonly holding = new Holding(),
  ) {
    this.draft = new Draft(holding, fields)
  }

  get pending() {
    return this.draft.pending
  }

  get isNew(): boolean {
    return !this.holding.ID
  }

  isChanged = (): boolean => this.draft.isChanged()

  cancel = (): void => this.draft.cancel()

  /** Takes the species' usual type along. */
  chooseSpecies(species: string): void {
    if (species === this.pending.Species) return
    this.pending.Species = species
    this.pending.Type = holdingTypeOf(species) ?? this.pending.Type
  }

  /** A holding without a name is called by its number. */
  leaveNumber(): void {
    this.pending.Name ||= this.pending.Number
  }

  /** Why it can't be saved. */
  problem(): { field: 'Name' | 'Number' | 'CTS_ConfirmedPassword'; text: TextKey } | null {
    const { Name, Number, CTS_Password, CTS_ConfirmedPassword } = this.pending
    if (!Number) return { field: 'Number', text: 'HoldingNoIsRequired' }
    if (!Name) return { field: 'Name', text: 'NameIsRequired' }
    if (this.client.Holdings.some((other) => other.ID !== this.holding.ID && other.Number === Number))
      return { field: 'Number', text: 'HoldingNoShouldBeUnique' }
    return CTS_Password === CTS_ConfirmedPassword ? null : { field: 'CTS_ConfirmedPassword', text: 'PasswordsMustMatch' }
  }

  /** The practice may have changed the holding, or dropped it, since the form was opened: the edits come on top. */
  async save(): Promise<void> {
    const { Holdings } = this.client
    const known = this.client.findHolding(this.holding.ID)
    const saved = new Holding({ ...(known ?? this.holding), ...this.draft.changes(known ?? this.holding), ID: this.holding.ID || newGuid() })
    await saveClient(this.client, { Holdings: known ? Holdings.map((other) => (other === known ? saved : other)) : [...Holdings, saved] })
  }
}
