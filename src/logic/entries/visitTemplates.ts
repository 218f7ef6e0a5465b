/*
 * Handles what a herd visit's template holds: default parts for new animals, and named selections
 * that the user can store and take up again. Both sit in the visit's `TaskTemplate`, and changes
 * produce a new visit object instead of altering the old one. Comparing that copy with the stored
 * template of the same ID shows whether a switch would lose something, so `load` has to run before
 * any template counts as in use.
 */
import { computed, ref, shallowRef, watch } from 'vue'
import { localText } from '@/core/dates'
import { ask, choose, toast } from '@/core/dialogs'
import { RecordError } from '@/core/errors'
import { emptyGuid, newGuid, sameId, upper } from '@/core/ids'
import { session } from '@/core/session'
import { format, res } from '@/core/texts'
import { VetTechs_Templates } from '@/data/tables'
import { VetTech_Wrap, visitLists, type VisitList } from '@/models/entries/herdVisit'
import type { Part } from '@/models/entries/parts'
import { newTemplate, type HerdVisit, type VetTech_Template } from '@/models/tasks/herdVisit'
import { changeHerdVisit } from '@/models/tasks/herdVisitStore'
import type { Task } from '@/models/tasks/Task'

// ---------------------------------------------------------------- what a kind begins with

type Wrap = Readonly<Partial<Record<VisitList, readonly object[]>>> | null

/** On each new animal. It counts once somebody has saved or changed it there. */
export function defaultOf({ TaskTemplate }: HerdVisit, list: VisitList): Part | undefined {
  // Only the first stored part counts. Without a wrap, or without this list in it, the result is
  // undefined.
  const [stored] = (TaskTemplate.Wrap as Wrap)?.[list] ?? []
  // A fresh `DataID` at each call keeps two animals from sharing one part's identity.
  return stored && new visitLists[list]({ ...stored, DataID: newGuid() })
}

/** Others know the defaults as the record of an animal with this name. */
const nobody = { UID: emptyGuid(), ID: 'VetTech Template Dummy Animal', ManagementID: '' }

/**
 * Replaces the default of this list alone and keeps the wrap's other lists; null empties it.
 */
export function withDefault(visit: HerdVisit, list: VisitList, part: Part | null): HerdVisit {
  const record = new VetTech_Wrap({ ...(visit.TaskTemplate.Wrap as object | null), Animal: nobody })
  Object.assign(record, { [list]: part ? [part] : [] })
  // The detour through the payload text leaves plain data in the shape of a stored record, not a
  // class instance.
  return { ...visit, TaskTemplate: { ...visit.TaskTemplate, Wrap: JSON.parse(record.toPayload()) as VetTech_Template['Wrap'] } }
}

// ---------------------------------------------------------------- selections with a name

const read = ({ ID, Name, Data }: { ID: string; Name: string; Data: string }): VetTech_Template[] => {
  try {
    // The order matters: `newTemplate` fills in what older data lacks, and the row's own ID and
    // name win over those inside `Data`.
    return [{ ...newTemplate(), ...(JSON.parse(Data) as Partial<VetTech_Template>), ID, Name }]
  } catch (failure) {
    RecordError(failure)
    // An empty array drops out in `flatMap`, so one unreadable row doesn't cost the user the
    // others.
    return []
  }
}

/**
 * ID and name are left out, so a new name alone is no change. Order does count: the same products
 * chosen in another order differ.
 */
const contentOf = ({ TechSelectionGroup, DataSelectionProducts, Wrap }: VetTech_Template): string => JSON.stringify([TechSelectionGroup, DataSelectionProducts, Wrap])

/** The user's own selections, which serve on every visit. A visit keeps a copy of the one that it uses. */
export function useTemplates(task: Task) {
  const saved = shallowRef<readonly VetTech_Template[]>([])
  const selection = computed(() => task.HerdVisit.TaskTemplate)
  const inUse = computed(() => saved.value.find(({ ID }) => sameId(ID, task.HerdVisit.CurrentTemplateID)) ?? null)
  const name = ref('')
  // Each `load` creates new objects, so this also resets a name that was typed but not stored.
  watch(inUse, (now) => (name.value = now?.Name ?? ''))

  async function load(): Promise<void> {
    const rows = (await VetTechs_Templates.load(session.currentUser)) as unknown as Parameters<typeof read>[0][]
    saved.value = rows.flatMap(read).sort((one, other) => one.Name.localeCompare(other.Name))
  }

  const take = (template: VetTech_Template): Promise<void> => changeHerdVisit(task, (visit) => ({ ...visit, TaskTemplate: template, CurrentTemplateID: template.ID }))

  async function store(ID: string): Promise<boolean> {
    const Name = name.value.trim()
    if (!Name) return refuse(format(res.FORMATO0FORMATCIsRequired, res.TemplateName))
    // The template's own ID is excepted, or saving it under its present name would be refused.
    // Case counts: "Dry" and "dry" may both exist.
    if (saved.value.some((one) => one.Name.trim() === Name && !sameId(one.ID, ID))) return refuse(res.ThereIsAlreadyATemplateWithThatName)
    const template = { ...selection.value, ID, Name }
    await VetTechs_Templates.put([session.currentUser, ID, Name, JSON.stringify(template), localText()])
    await take(template)
    // A new ID isn't among `saved` until this is through. Until then `inUse` is null and the name
    // field empty.
    await load()
    toast.success(format(res.FORMATO0FORMATCSaved, Name))
    return true
  }

  /** False when the user stays with the one in use. */
  async function mayLeave(): Promise<boolean> {
    // Without a template in use, the question comes only if groups are selected.
    if (!inUse.value) return !selection.value.TechSelectionGroup.length || ask(res.ThisReplacesTheCurrentSelection, res.OK, res.Cancel)
    if (contentOf(inUse.value) === contentOf(selection.value)) return true
    const answer = await choose(format(res.DoYouWishToSaveChangesToTheTemplateFORMATO0FORMATC, inUse.value.Name), [res.Yes, res.No, res.Cancel])
    // Yes leaves only if storing succeeds, so a missing or duplicate name keeps the user here. No
    // leaves without storing; any other answer stays.
    return answer === 0 ? store(inUse.value.ID) : answer === 1
  }

  return {
    saved,
    inUse,
    name,
    load,
    /** Without an ID, nothing is selected. */
    async choose(id: string | null): Promise<void> {
      if (await mayLeave()) await take(saved.value.find(({ ID }) => sameId(ID, id)) ?? newTemplate())
    },
    save: () => store(inUse.value?.ID ?? upper(newGuid())),
    async saveAsNew(): Promise<boolean> {
      // `store` would refuse this name as well, but as a duplicate; this says what to do instead.
      // With no template in use, every name goes on to `store`.
      return name.value.trim() === inUse.value?.Name ? refuse(res.EnterADifferentNameForTheTemplateThanItsCurrentName) : store(upper(newGuid()))
    },
    async remove(): Promise<void> {
      const template = inUse.value
      if (!template || !(await ask(res.AreYouSureYouWishToDeleteThisTemplate, res.Yes, res.No))) return
      await VetTechs_Templates.remove([template.ID])
      // What was chosen stays with the visit.
      await take({ ...selection.value, ID: '', Name: '' })
      await load()
    },
  }
}

/**
 * Returns false so that callers can show the reason and give their result in one expression.
 */
function refuse(reason: string): false {
  toast.again('warning', reason)
  return false
}
