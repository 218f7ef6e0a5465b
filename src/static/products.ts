/** A product or procedure that is suggested while a vet types. */
export interface CatalogueEntry {
  data: string
  value: string
}

export interface Catalogues {
  treat_ProductsJSON: CatalogueEntry[]
  treat_ProceduresJSON: CatalogueEntry[]
}

let loaded: Promise<Catalogues> | null = null

/** Both catalogues, fetched when first asked for. Throws when there are none to be had; the next call then tries again. */
export function loadCatalogues(): Promise<Catalogues> {
  loaded ??= fetchCatalogues().catch((failure: unknown) => {
    loaded = null
    throw failure
  })
  return loaded
}

async function fetchCatalogues(): Promise<Catalogues> {
  const answer = await fetch('/scripts/catalogues.json')
  if (!answer.ok) throw new Error(`No catalogues: ${answer.statusText}`)
  const { treat_ProductsJSON, treat_ProceduresJSON } = (await answer.json()) as Partial<Catalogues>
  return { treat_ProductsJSON: checked('products', treat_ProductsJSON), treat_ProceduresJSON: checked('procedures', treat_ProceduresJSON) }
}

const randomId = /^[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/

/** IDs are ordered by their last group first. */
const orderOf = (id: string): string => id.split('-').reverse().join()

/** Gives the list back, or throws with the first entry that breaks a rule. */
function checked(title: string, list: readonly CatalogueEntry[] | undefined): CatalogueEntry[] {
  if (!list?.length) throw new Error(`The catalogue of ${title} is empty`)
  const names = new Set<string>()
  let last = ''
  return list.map(({ data, value }, index) => {
    const refuse = (fault: string) => new Error(`The catalogue of ${title}, entry ${index + 1}: ${fault}`)
    if (!randomId.test(data)) throw refuse(`"${data}" is not a random ID in lower case`)
    if (orderOf(data) <= last) throw refuse(`the ID ${data} is there twice or not in its place`)
    if (typeof value !== 'string' || !value.trim()) throw refuse('it has no name')
    if (names.has(value.toLowerCase())) throw refuse(`there are two called "${value}"`)
    names.add(value.toLowerCase())
    last = orderOf(data)
    return { data, value }
  })
}
