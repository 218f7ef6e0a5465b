import { upper } from '@/core/ids'
import type { AddressRecord, ClientRecord } from './contract/clients'
import { searchText } from './searchText'
import type { Statement } from './statements'
import type { Row, Clients } from './tables'

// Plain functions of the stored record: the worker fills the rows of thousands of clients with them.

/** What the columns of a client's row are made from. */
type Person = Pick<ClientRecord, 'Forename' | 'Surname'>
type Listed = Partial<Person & Pick<ClientRecord, 'Address' | 'Holdings' | 'Favourite' | 'Animals'>>

export const fullName = ({ Forename, Surname }: Partial<Person>): string => (Surname ? `${Forename ?? ''} ${Surname}` : (Forename ?? ''))

/** Visits repeat what their client is called, some with the farms that they are about behind it. What the practice has complete stays as it is there. */
export const renameOnVisits = (clientID: string, from: string, to: string): Statement => ({
  sql:
    `UPDATE Tasks SET Data = json_set(Data, '$.ClientName', ?3 || substr(Data ->> 'ClientName', length(?2) + 1)) WHERE ClientID = ?1 AND coalesce(SyncDate, '') = '' AND ?2 <> '' AND substr(Data ->> 'ClientName', 1, length(?2)) = ?2`,
  params: [upper(clientID), from, to],
})

export const fullAddress = (address: Partial<AddressRecord> | null | undefined): string =>
  [address?.Line1, address?.Line2, address?.Line3, address?.Postcode, address?.County, address?.Country].filter(Boolean).join(', ')

export const holdingNames = (holdings: readonly { Name: string }[]): string => holdings.map((holding) => holding.Name).join(', ')

/** Passwords: encrypted in the row, and never taken from what the practice sends. */
export const passwordFields: readonly string[] = ['Password', 'ConfirmedPassword', 'CTS_Password', 'CTS_ConfirmedPassword']

type ClientRow = Row<(typeof Clients)['columns']>
type Copied = 'Forename' | 'Surname' | 'Holdings' | 'Address' | 'Favourite' | 'Animals' | 'FullName' | 'HoldingIDs' | 'Search'

/** The columns that repeat parts of the record, for lists and searches. */
export function clientColumns(client: Listed): Pick<ClientRow, Copied> {
  const list = client.Holdings ?? []
  const holdings = holdingNames(list)
  const address = fullAddress(client.Address)
  return {
    Forename: (client.Forename ?? '').toLowerCase(),
    Surname: (client.Surname ?? '').toLowerCase(),
    Holdings: holdings.toLowerCase(),
    Address: address.toLowerCase(),
    Favourite: String(!!client.Favourite),
    Animals: client.Animals ?? 0,
    FullName: fullName(client),
    HoldingIDs: list.map((holding) => holding.ID).join(', '),
    Search: searchColumn(client.Surname ?? '', client.Forename ?? '', holdings, address),
  }
}

/**
 * One column for all searches, without accents. A line break stands before the surname and the forename, a tab before the
 * holdings and the address, so that a search can tell the parts apart. Who has no surname is filed under the forename.
 */
const searchColumn = (surname: string, forename: string, holdings: string, address: string): string =>
  `\n${searchText(surname || forename)}\n${searchText(forename)}\t${searchText(holdings)}\t${searchText(address)}`
