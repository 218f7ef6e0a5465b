/*
 * Takes one treatment through its whole course: a medicine from a batch is put on the form,
 * checked, stored, read back and carried over to a second cow. The libraries and both cows are
 * loaded first, as the form takes its animals from the lookup. What is stored must equal a sample
 * file, so IDs and times are fixed along the way.
 */
import { readFileSync } from 'node:fs'
import { beforeEach, expect, it, vi } from 'vitest'
import type { AnimalRecord } from '@/data/contract/animals'
import { staticData } from '@/data/libraries/list'
import { mapLibrary } from '@/data/libraries/lookups'
import { _getAnimal, updateLookup } from '@/models/clients/animals'
import { Medicine } from '@/models/farm/medicine'
import { batchesOf } from '@/models/farm/stock'
import { blankAnimal } from '../../../practice/demo/herds'
import { Treatments_Form, type FarmTreatments } from './farmTreatments'
import { TreatmentMedicine } from './TreatmentMedicine'

const sample = readFileSync(new URL('./farmTreatments.sample.json', import.meta.url), 'utf8').trim()

beforeEach(() => {
  mapLibrary(staticData.Diagnoses_Treatments, [{ ID: '4cf1ccc9-7a51-4861-8ec6-4d88ce942363', Name: 'Mastitis, clinical' }])
  mapLibrary(staticData.Route, [{ ID: 'IM', Name: 'Intramammary' }])
  mapLibrary(staticData.Units, [{ ID: 'TUBE', Name: 'tube' }])
  updateLookup(
    ['452', '453'].map((number) => ({ ...blankAnimal, ID: `C${number}`, AnimalID: `UK 1 700${number}`, ManagementID: number }) as unknown as AnimalRecord),
  )
})

/** From the older of two purchases, of which nothing is left. */
function cloxacillin(): TreatmentMedicine {
  const record = {
    ...new Medicine(),
    Name: 'Cloxacillin',
    UID: 'P1',
    BatchNo: 'L20418',
    Expiration: '12/28',
    ExpHolder: '31/12/2028',
    Unit: 'tube',
    Place: 'Fellbridge',
  }
  // The usual dose of 1 stands on the emptied purchase m1, the withdrawal times on m2.
  const [batch] = batchesOf([
    { ...record, ID: 'm1', Quantity: 0, Dosage: 1, TransactionDate: '2027-01-01T00:00:00.000Z' },
    { ...record, ID: 'm2', Quantity: 6, WithdrawalMeat: '7', WithdrawalMilk: '72', TransactionDate: '2027-02-01T00:00:00.000Z' },
  ])
  return TreatmentMedicine.from(batch!)
}

it('is stored as the practice knows it, and the next animal begins with the usual dose and nothing that was found on this one', () => {
  const ids = vi.spyOn(crypto, 'randomUUID')
  // The first two IDs drawn while the medicine is made are fixed, so that the sample can hold
  // them; T1 becomes the line's TID. The real generator is back before the next animal's line is
  // made.
  for (const id of ['T1', 'E1']) ids.mockReturnValueOnce(id as never)
  const medicine = cloxacillin()
  ids.mockRestore()
  const record = new Treatments_Form()
  record.addAnimal(_getAnimal('C452'))
  record.ChosenProducts.push(medicine)
  medicine.chooseReason({ ID: '4cf1ccc9-7a51-4861-8ec6-4d88ce942363', Name: 'Mastitis, clinical' })
  medicine.chooseRoute({ ID: 'IM', Name: 'Intramammary' })
  Object.assign(medicine, { Dosage: 2, MastitisRF: true, MastitisScore: '2', MastitisMilk: 'Mild Clots', Administer: 'Jo', Comment: 'Hot', Course: true })
  // A course without its two numbers lacks both. The keys begin with the medicine's place, here 0.
  expect(record.problems()).toEqual({ '0.Course_Every': 'EveryIsRequired', '0.Course_For': 'ForIsRequired' })
  // Days, where hours were meant.
  Object.assign(medicine, { Course_Every: 12, Course_For: 3 })
  expect(record.problems()).toEqual({ '0.Course_For': 'TooShortForADose' })
  // In this field 2 means hours. Three days are 72 hours, and 72 / 12 gives 6 treatments; an
  // interval of 12 days did not fit into 3.
  medicine.Course_Every_Duration = 2
  expect([record.problems(), medicine.NumberTreatments]).toEqual([{}, 6])
  record.moveTo('2027-03-01T07:30:00.0000000')
  const stored = record.toPayload()
  // Parsed and written again to get the sample's indent of one space.
  expect(JSON.stringify(JSON.parse(stored), null, 1)).toBe(sample)
  expect(new Treatments_Form(JSON.parse(stored) as object).toPayload()).toBe(stored)

  // The medicines alone are carried over, so the new form needs its own animal and time.
  const next = new Treatments_Form(record.carriedOver())
  next.addAnimal(_getAnimal('C453'))
  next.moveTo('2027-03-01T07:35:00.0000000')
  const [line] = (JSON.parse(next.toPayload()) as FarmTreatments).TreatedAnimalResults
  // The dose is back from 2 to the usual 1, and the findings are cleared; reason and interval
  // stay.
  expect(line).toMatchObject({
    ManagementID: '453',
    Dosage: 1,
    Reason: 'Mastitis, clinical',
    Course_Every: 12,
    MastitisRF: false,
    Comment: '',
    TreatmentDate: '2027-03-01T07:35',
  })
  // What a line took from the cupboard is found by its TID, so two animals must not share one.
  expect(line!.TID).not.toBe('T1')
})
