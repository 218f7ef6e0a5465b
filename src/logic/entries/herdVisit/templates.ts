import { computed, ref, shallowRef, watch } from 'vue'
import { localText } from '@/core/dates'
import { ask, choose, toast } from '@/core/dialogs'
import { RecordError } from '@/core/errors'
import { emptyGuid, newGuid, sameId, upper } from '@/core/ids'
import { session } from '@/core/session'
import { format, missing, res } from '@/core/texts'
import { VetTechs_Templates } from '@/data/tables'
import { VetTech_Wrap, visitLists, type VisitList } from '@/models/entries/herdVisit/herdVisit'
import type { Part } from '@/models/entries/parts'
import { newTemplate, type HerdVisit, type StoredProduct, type VetTech_Template } from '@/models/tasks/herdVisit'
import { changeHerdVisit } from '@/models/tasks/herdVisitStore'
import type { Task } from '@/models/tasks/Task'

// ---------------------------------------------------------------- what is chosen for a visit

/** As selections name a product. */
export const labelOf = (
  { Description }: Pick<StoredProduct, 'Description'>,
): string => (Description.length > 25 ? `${Description.slice(0, 24)}...` : Description)

/** How many things a visit can record on each animal. */
export const most = 10

/** Whether a kind or a product stands in the selection. */
export const isChosen = ({ TaskTemplate }: HerdVisit, name: string): boolean => TaskTemplate.TechSelectionGroup.includes(name)

/** With one kind more, or without it. Null when there are enough. */
export function withKind(visit: HerdVisit, name: string): HerdVisit | null {
  const { TechSelectionGroup: all, DataSelectionGroup: kinds, ...template } = visit.TaskTemplate
  if (!all.includes(name) && all.length >= most) return null
  const toggled = (names: readonly string[]): string[] => (all.includes(name) ? names.filter((one) => one !== name) : [...names, name])
  return { ...visit, TaskTemplate: { ...template, TechSelectionGroup: toggled(all), DataSelectionGroup: toggled(kinds) } }
}

/** With another product, or with a corrected one; null when there are enough. What animals got of it stays as it is. */
export function withProduct(visit: HerdVisit, product: StoredProduct): HerdVisit | null {
  const { TechSelectionGroup: all, DataSelectionProducts: products, ...template } = visit.TaskTemplate
  const before = products.find(({ ID }) => ID === product.ID)
  if (before) {
    const place = all.indexOf(labelOf(before))
    // Something else in its place is another thing: animals that got the one before keep it beside this one.
    const now = sameId(before.ProductId, product.ProductId) ? product : { ...product, ID: newGuid() }
    const corrected = {
      TechSelectionGroup: all.map((name, index) => (index === place ? labelOf(product) : name)),
      DataSelectionProducts: products.map((one) => (one === before ? now : one)),
    }
    return { ...visit, TaskTemplate: { ...template, ...corrected } }
  }
  if (all.length >= most) return null
  return { ...visit, TaskTemplate: { ...template, TechSelectionGroup: [...all, labelOf(product)], DataSelectionProducts: [...products, product] } }
}

export function withoutProduct(visit: HerdVisit, product: StoredProduct): HerdVisit {
  const { TechSelectionGroup: all, DataSelectionProducts: products, ...template } = visit.TaskTemplate
  const place = all.indexOf(labelOf(product))
  return {
    ...visit,
    TaskTemplate: {
      ...template,
      TechSelectionGroup: all.filter((_, index) => index !== place),
      DataSelectionProducts: products.filter(({ ID }) => ID !== product.ID),
    },
  }
}

// ---------------------------------------------------------------- what a kind begins with

type Wrap = Readonly<Partial<Record<VisitList, readonly object[]>>> | null

const storedDefaults = ({ TaskTemplate }: HerdVisit, list: VisitList): readonly object[] => (TaskTemplate.Wrap as Wrap)?.[list] ?? []

/** Asked while a screen is drawn, which may make no records: they would draw it again. */
export const hasDefaults = (visit: HerdVisit, list: VisitList): boolean => storedDefaults(visit, list).length > 0

/** On each new animal. They count once somebody has saved or changed them there. */
export const defaultsOf = (visit: HerdVisit, list: VisitList): Part[] =>
  storedDefaults(visit, list).map((stored) => new visitLists[list]({ ...stored, DataID: newGuid() }))

/** Others know the defaults as the record of an animal with this name. */
const nobody = { UID: emptyGuid(), ID: 'VetTech Template Dummy Animal', ManagementID: '' }

export function withDefaults(visit: HerdVisit, list: VisitList, parts: readonly Part[]): HerdVisit {
  const record = new VetTech_Wrap({ ...(visit.TaskTemplate.Wrap as object | null), Animal: nobody })
  Object.assign(record, { [list]: parts })
  return { ...visit, TaskTemplate: { ...visit.TaskTemplate, Wrap: JSON.parse(record.toPayload()) as VetTech_Template['Wrap'] } }
}

// ---------------------------------------------------------------- selections with a name

const read = ({ ID, Name, Data }: { ID: string; Name: string; Data: string }): VetTech_Template[] => {
  try {
    return [{ ...newTemplate(), ...(JSON.parse(Data) as Partial<VetTech_Template>), ID, Name }]
  } catch (failure) {
    RecordError(failure)
    return []
  }
}

const contentOf = ({ TechSelectionGroup, DataSelectionProducts, Wrap }: VetTech_Template): string =>
  JSON.stringify([TechSelectionGroup, DataSelectionProducts, Wrap])

/** The user's own selections, which serve on every visit. A visit keeps a copy of the one that it uses. */
export function useTemplates(task: Task) {
  const saved = shallowRef<readonly VetTech_Template[]>([])
  const selection = computed(() => task.HerdVisit.TaskTemplate)
  const inUse = computed(() => saved.value.find(({ ID }) => sameId(ID, task.HerdVisit.CurrentTemplateID)) ?? null)
  const name = ref('')
  watch(inUse, (now) => (name.value = now?.Name ?? ''))

  async function load(): Promise<void> {
    const rows = (await VetTechs_Templates.load(session.currentUser)) as unknown as Parameters<typeof read>[0][]
    saved.value = rows.flatMap(read).sort((one, other) => one.Name.localeCompare(other.Name))
  }

  const take = (template: VetTech_Template): Promise<void> =>
    changeHerdVisit(task, (visit) => ({ ...visit, TaskTemplate: template, CurrentTemplateID: template.ID }))

  /** In place of the visit's own, which comes back afterwards. */
  const use = (template: VetTech_Template): Promise<void> =>
    changeHerdVisit(task, (visit) => ({
      ...visit,
      TaskTemplate: template,
      CurrentTemplateID: template.ID,
      OwnTemplate: inUse.value ? visit.OwnTemplate : visit.TaskTemplate,
    }))

  const useOwn = (otherwise: VetTech_Template): Promise<void> =>
    changeHerdVisit(task, ({ OwnTemplate = otherwise, ...visit }) => ({ ...visit, TaskTemplate: OwnTemplate, CurrentTemplateID: '' }))

  async function store(ID: string): Promise<boolean> {
    const Name = name.value.trim()
    if (!Name) return refuse(missing(res.TemplateName))
    if (saved.value.some((one) => one.Name.trim() === Name && !sameId(one.ID, ID))) return refuse(res.ThereIsAlreadyATemplateWithThatName)
    const template = { ...selection.value, ID, Name }
    await VetTechs_Templates.put([session.currentUser, ID, Name, JSON.stringify(template), localText()])
    await take(template)
    await load()
    toast.success(format(res.FORMATO0FORMATCSaved, Name))
    return true
  }

  /** False when the user stays with the one in use. */
  async function mayLeave(): Promise<boolean> {
    if (!inUse.value || contentOf(inUse.value) === contentOf(selection.value)) return true
    const answer = await choose(format(res.DoYouWishToSaveChangesToTheTemplateFORMATO0FORMATC, inUse.value.Name), [res.Yes, res.No, res.Cancel])
    return answer === 0 ? store(inUse.value.ID) : answer === 1
  }

  return {
    saved,
    inUse,
    name,
    load,
    /** Without an ID, the visit's own. */
    async choose(id: string | null): Promise<void> {
      if (!(await mayLeave())) return
      const template = saved.value.find(({ ID }) => sameId(ID, id))
      await (template ? use(template) : inUse.value && useOwn(newTemplate()))
    },
    save: () => store(inUse.value?.ID ?? upper(newGuid())),
    async saveAsNew(): Promise<boolean> {
      return name.value.trim() === inUse.value?.Name ? refuse(res.EnterADifferentNameForTheTemplateThanItsCurrentName) : store(upper(newGuid()))
    },
    async remove(): Promise<void> {
      const template = inUse.value
      if (!template || !(await ask(res.AreYouSureYouWishToDeleteThisTemplate, res.Yes, res.No))) return
      await VetTechs_Templates.remove([template.ID])
      // Where the visit has none of its own, what was chosen stays with it.
      await useOwn({ ...selection.value, ID: '', Name: '' })
      await load()
    },
  }
}

function refuse(reason: string): false {
  toast.again('warning', reason)
  return false
}
