import { localText } from '@/core/dates'
import { ClientSheds as Table } from '@/data/tables'

interface Stored {
  UserID: string
  ClientID: string
  ShedNames?: string[]
}

/** The shed names that a user has typed for a client. Letter case makes no difference; the last spelling counts. */
export class ClientSheds {
  readonly UserID: string
  readonly ClientID: string
  ShedNames: string[]

  constructor({ UserID, ClientID, ShedNames = [] }: Stored) {
    this.UserID = UserID
    this.ClientID = ClientID
    this.ShedNames = ShedNames
  }

  tryFindShedName(name: string): string | undefined {
    return this.ShedNames.find((known) => known.toLowerCase() === name.toLowerCase())
  }

  async addShedName(name: string): Promise<void> {
    if (name && !this.tryFindShedName(name)) await this.keep([...this.ShedNames, name])
  }

  async deleteShedName(name: string): Promise<void> {
    const known = this.tryFindShedName(name)
    if (known) await this.keep(this.ShedNames.filter((other) => other !== known))
  }

  async changeShedName(name: string, before: string | null): Promise<void> {
    if (!before) return this.addShedName(name)
    const known = this.tryFindShedName(before)
    if (name && known && !this.tryFindShedName(name)) await this.keep([...this.ShedNames.filter((other) => other !== known), name])
  }

  private async keep(names: string[]): Promise<void> {
    this.ShedNames = names
    if (this.UserID && this.ClientID) await Table.put([this.UserID, this.ClientID, JSON.stringify(this), localText()])
  }
}

/** The sheds of a client as this user names them; an empty list when there are none yet. */
export async function _getClientSheds(UserID: string, ClientID: string): Promise<ClientSheds> {
  const row = await Table.find([UserID, ClientID])
  return new ClientSheds(row ? (JSON.parse(row.Data) as Stored) : { UserID, ClientID })
}
