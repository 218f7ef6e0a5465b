// Where each kind of a herd visit is entered.
import type { Component } from 'vue'
import type { Kind } from '@/logic/entries/hub'
import { productKind, visitKinds, type VisitKind } from '@/logic/entries/herdVisit/kinds'
import { defaultsOf, isChosen, labelOf } from '@/logic/entries/herdVisit/templates'
import { visitLists, type VetTech_Wrap, type VisitList } from '@/models/entries/herdVisit/herdVisit'
import { VetTech_Product } from '@/models/entries/herdVisit/herdVisitParts'
import type { HerdVisit, StoredProduct } from '@/models/tasks/herdVisit'
import ConditionFields from './ConditionFields.vue'
import DateFields from './DateFields.vue'
import DiagnosisFields from './DiagnosisFields.vue'
import HoldingFields from './HoldingFields.vue'
import KetosisFields from './KetosisFields.vue'
import MeasureFields from './MeasureFields.vue'
import MobilityFields from './MobilityFields.vue'
import NoteFields from './NoteFields.vue'
import ProductFields from './ProductFields.vue'
import ScanFields from './ScanFields.vue'

/**
 * The Record type makes the compiler ask for a component for each VisitList key, so a new list
 * can't be added without choosing its fields. asKind uses the same key here and in visitLists,
 * which keeps a component and its list together.
 */
const fields: Readonly<Record<VisitList, Component>> = {
  Treatments: ProductFields,
  VetTechBCS: ConditionFields,
  Mobility: MobilityFields,
  Cleanliness: HoldingFields,
  HairLossAndLesions: HoldingFields,
  RumenFillScore: HoldingFields,
  ManureScoring: HoldingFields,
  HeightWeight: MeasureFields,
  EnterManagement: NoteFields,
  KetoBlood: KetosisFields,
  KetoMilk: KetosisFields,
  VTDiagnosis: DiagnosisFields,
  CalvingDate: DateFields,
  HeatService: DateFields,
  DryOff: DateFields,
  ExamNotes: NoteFields,
  FreshCow: ScanFields,
  RepeatBreederNotSeenBulling: ScanFields,
  Scanning: ScanFields,
}

export const asKind = ({ key, title, several, isTold }: VisitKind): Kind<VetTech_Wrap> => ({
  key,
  title,
  several,
  isTold,
  fields: fields[key],
  listOf: visitLists[key],
})

/**
 * Narrows the general product kind to one product, so that each product gets its own place in the
 * strip although they share one list.
 */
const asThing = (product: Pick<StoredProduct, 'ID' | 'Description'>): Kind<VetTech_Wrap> => ({
  ...asKind(productKind),
  thing: { ID: product.ID, Name: labelOf(product) },
  // Makes a new object at each call, so two records don't begin with the same one.
  begin: () => [new VetTech_Product(product)],
})

/** What stands in the strip: all that was chosen for the visit, and whatever else the animal has. */
export function kindsFor(visit: HerdVisit, record: VetTech_Wrap): Kind<VetTech_Wrap>[] {
  // A kind that is no longer chosen still shows while the record holds something in its list;
  // otherwise those values couldn't be reached from the strip.
  const isShown = ({ key, name }: VisitKind): boolean => isChosen(visit, name) || record[key].length > 0
  const offered = visit.TaskTemplate.DataSelectionProducts
  // With M and T offered and a record that holds T and K, only K is left here, so T doesn't appear
  // twice.
  const others = record.Treatments.filter(({ ID }) => !offered.some((product) => product.ID === ID))
  // Defaults are looked up when begin runs, but in the visit that was passed in.
  const withDefaults = (kind: VisitKind): Kind<VetTech_Wrap> => ({ ...asKind(kind), begin: () => defaultsOf(visit, kind.key) })
  return [...visitKinds.filter(isShown).map(withDefaults), ...[...offered, ...others].map(asThing)]
}
