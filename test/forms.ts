/*
 * Builds a table of data entry forms that can all be driven in the same way. Each entry gives some
 * texts, a function that enters one of them through the page as a person would, and a function
 * that rebuilds the comparable value from the stored record. The helpers above the table do the
 * tapping and filling, and several entries share one of them. Entries are checked with
 * `satisfies`, so their own form types stay known, and the closing expression uses these to demand
 * a place for each form type the table lacks.
 */
import type { Page } from 'playwright'
import { format } from '@/core/texts'
import type { LookupPair } from '@/data/libraries/lookups'
import type { BackFat } from '@/models/entries/breeding/backFat'
import { countEvents, type Beef } from '@/models/entries/beef/beefFindings'
import type { HeatService_Form } from '@/models/entries/breeding/breedingEvents'
import type { CalfHealth } from '@/models/entries/calves/calfHealth'
import type { CalfWatch } from '@/models/entries/calves/calfWatch'
import type { Dermatitis_Form } from '@/models/entries/feet/dermatitis'
import type { FarmTreatments } from '@/models/entries/farmTreatments'
import type { StoredUdderFarm } from '@/models/entries/farmUdderParts'
import type { GeneralNotes_Form } from '@/models/entries/generalNotes'
import type { StoredAnimal } from '@/models/entries/herdVisit/herdVisit'
import type { HeightsAndWeight_Form } from '@/models/entries/heightsWeights'
import type { FarmDynamic } from '@/models/entries/feet/trimmingSession'
import type { Fertility_Form } from '@/models/entries/breeding/scanning'
import { feetOf, worstOn, type StoredTrimming } from '@/models/entries/feet/clawRecords'
import type { TCM_Form } from '@/models/entries/breeding/transition'
import type { Udder_ICSCC } from '@/models/entries/udder/cellCount'
import type { Udder_DryOff } from '@/models/entries/udder/dryingOff'
import type { Udder_CMT } from '@/models/entries/udder/milkTest'
import type { UdderTreatment } from '@/models/treatments/choice'
import { DataEntryFormTypes, type FormType } from '@/static/forms'
import { demoLogins } from '../practice/settings'
import { tap, type Form } from './entries'

/** Of one foot, which the buttons below it are about. */
const onFoot = async (app: Page, name: string): Promise<void> => {
  // The foot is fixed here, so the texts need to hold just the answer, such as "M4". The pattern
  // accepts whatever follows RH in the button's name.
  await app.getByRole('group', { name: 'Limbs' }).getByRole('button', { name: /^RH/ }).click()
  await tap(app, name)
}

/** Once the form is there. A second tap would take the answer back. */
async function choose(app: Page, answer: string): Promise<void> {
  const button = app.getByRole('button', { name: answer, exact: true })
  // Clicks on a plain "false" alone. A button already pressed stays as it is, and so does one
  // without the attribute, where the value is null.
  if ((await button.getAttribute('aria-pressed')) === 'false') await button.click()
}

async function scan(app: Page, days: string): Promise<void> {
  await choose(app, 'Pregnant')
  // `parseInt` stops at the space, so "61 days" fills in 61. The entry's `held` puts " days" back
  // on for the comparison.
  await app.getByRole('textbox', { name: 'Days Pregnant' }).fill(String(parseInt(days)))
}

async function testMilk(app: Page, reading: string): Promise<void> {
  await app.getByRole('button', { name: /^Keto Test/ }).click()
  // Going through `choose` lets this run again on a saved record: Milk may be pressed already, and
  // a bare click would release it.
  await choose(app, 'Milk')
  await choose(app, reading)
}

/** "LH 3": a sole ulcer. The foot may have one already. */
async function scoreClaw(app: Page, value: string): Promise<void> {
  // "LH 3" splits into the foot LH, which picks the button, and the score 3, which is tapped last
  // as "Score 3".
  const [foot, score] = value.split(' ')
  await app.getByRole('button', { name: new RegExp(`^${foot}`) }).first().click()
  const zone = app.getByRole('button', { name: 'Inner Claw Sole (4)', exact: true })
  // Has to be read before the click below, which acts on this same button. A zone pressed
  // beforehand brings up a question that must be answered with Correct; a new one does not, and
  // waiting for the question would then time out.
  const isKnown = (await zone.getAttribute('aria-pressed')) === 'true'
  await zone.click()
  if (isKnown) await app.getByRole('alertdialog').getByRole('button', { name: 'Correct' }).click()
  // Nobody taps as fast as a test.
  await app.waitForTimeout(300)
  await app.getByRole('button', { name: /^Sole ulcer/ }).click()
  await tap(app, `Score ${score}`)
}

/**
 * Takes the field first and returns the function that enters a text, so that `fill('Weight')` can
 * stand as an `enter`. The exact name keeps out fields that merely contain the word. Old content
 * is replaced, so a correction needs no clearing.
 */
export const fill = (field: string) => (app: Page, text: string): Promise<void> => app.getByRole('textbox', { name: field, exact: true }).fill(text)

async function weighCalf(app: Page, weight: string): Promise<void> {
  await tap(app, 'Weight')
  const dialog = app.getByRole('dialog', { name: 'Weight' })
  await dialog.getByRole('textbox', { name: 'Weight', exact: true }).fill(weight)
  await dialog.getByRole('button', { name: 'Save' }).click()
  // The next step must not start while the dialog still covers the page.
  await dialog.waitFor({ state: 'hidden' })
}

/** The animal gets as many events as the text says. */
async function noteEvents(app: Page, events: string): Promise<void> {
  // "2 events" gives 2, hence Heat and Service. The count is a total and not an addition: an
  // animal with Heat that is to have "3 events" passes over Heat below and gets the other two.
  for (const kind of ['Heat', 'Service', 'Body Condition Score'].slice(0, parseInt(events))) {
    const button = app.locator('.kinds').getByRole('button', { name: kind })
    // A record that is corrected is still on its way to the screen.
    await button.waitFor()
    // An icon on the button marks a kind as done. `count` answers at once without waiting, so the
    // button has to be on the screen before this is asked.
    if (await button.locator('.q-icon').count()) continue
    const dialog = app.getByRole('dialog', { name: kind })
    // It opens by itself when the last animal had the same, and then lies over the button.
    await button.click({ timeout: 1000 }).catch(() => {})
    // One pattern serves the three dialogs, whether they offer a day or a score. It must match a
    // single button, as Playwright refuses to click when several fit.
    await dialog.getByRole('button', { name: /^(Today|3\.00)$/ }).click()
    await dialog.getByRole('button', { name: 'Save', exact: true }).click()
    await dialog.waitFor({ state: 'hidden' })
  }
}

/**
 * Lacks a type and a way in, so it is no complete form. Two entries of the table spread it and add
 * their own.
 */
const beef: Pick<Form<Beef>, 'name' | 'values' | 'enter' | 'held'> = {
  name: 'Beef Fertility',
  values: ['1 event', '2 events', '3 events'],
  enter: noteEvents,
  // Rebuilds the wording of the texts from the number of events: 1 becomes "1 event", 2 becomes "2
  // events".
  held: (record) => format('{0} {0:event|events}', countEvents(record)),
}

/** The selection is made once; the next animal begins with the same kind. */
async function beginHerdVisit(app: Page): Promise<void> {
  const kinds = app.getByRole('group', { name: 'Data Selection' })
  for (const kind of ['Body Condition Scoring', 'Mobility Scoring']) await kinds.getByRole('button', { name: kind, exact: true }).click()
  await app.getByRole('tab', { name: 'Record' }).click()
  // Locators search anew at each use, so `kinds` also finds the group on the Record tab. Body
  // condition has to be the kind in hand, because the texts are such scores and `held` reads
  // `VetTechBCS`.
  await kinds.getByRole('button', { name: 'Body Condition Scoring' }).click()
}

/** A kind of record about udders, found by its name and its list. */
const udder = (kind: string, list: string) => ({
  name: 'Udder Health Management',
  type: DataEntryFormTypes.Udder,
  list: `Udder.${list}`,
  // The udder kinds share a name and a type. What tells them apart is this first tap and the list,
  // for instance "Udder.CMTs".
  begin: (app: Page) => tap(app, kind),
})

async function grade(app: Page, value: string): Promise<void> {
  // Takes the last character, so "FL: T" and "CMT - FL: T" both press T. This works only for
  // grades of one character and for the front left quarter.
  await app.getByRole('group', { name: 'Front Left' }).getByRole('button', { name: value.slice(-1), exact: true }).click()
}

async function give(app: Page, product: string): Promise<void> {
  const chosen = app.getByRole('combobox', { name: 'Product', exact: true })
  await chosen.fill(product)
  await app.getByRole('option', { name: product }).click()
  // A fixed amount: the texts name just the product, and `held` does not look at the quantity.
  await app.getByRole('textbox', { name: 'Quantity' }).fill('4')
}

async function dryOff(app: Page, score: string): Promise<void> {
  const condition = app.getByRole('combobox', { name: 'Body Condition Score' })
  // `isVisible` below does not wait. Without this pause the form might not be drawn yet, and the
  // Today button would be taken for absent.
  await condition.waitFor()
  const today = app.getByRole('button', { name: 'Today', exact: true })
  if (await today.isVisible()) await today.click()
  await condition.click()
  // Four characters are enough for the longest score: "2.75" comes out whole, while "3.0" comes
  // with a space in front that `trim` removes.
  await app.getByRole('option', { name: score.slice(-4).trim(), exact: true }).click()
}

async function testAndTreat(app: Page, value: string): Promise<void> {
  // Test and treatment go into one record, so both are opened with `choose`, which leaves a part
  // that is already open alone when the record is corrected.
  await choose(app, 'CMT')
  await grade(app, value)
  await choose(app, 'Treatment')
  await choose(app, 'Product/Service')
  // A correction has one already.
  if (!(await app.getByRole('combobox', { name: 'Product', exact: true }).inputValue())) await give(app, 'Meloxicam 20 mg/ml, injection')
}

/** "14 ml Meloxicam": the medicine stays for the next cow. */
async function giveFromCupboard(app: Page, value: string): Promise<void> {
  const dose = app.getByRole('textbox', { name: 'Dosage' })
  // The dosage field shows only once a medicine is chosen. While it is visible, the name in the
  // text is ignored, so all texts of a run must name the same medicine.
  if (!(await dose.isVisible())) {
    await tap(app, 'Choose a medicine')
    // Strips the dose in front: "14 ml Meloxicam 20 mg/ml, injection" leaves "Meloxicam 20 mg/ml,
    // injection". The anchor protects the later "ml".
    await app.getByRole('dialog').getByRole('button', { name: value.replace(/^\S+ ml /, '') }).click()
  }
  await dose.fill(value.split(' ')[0]!)
}

/**
 * Looked up by position, so the order must be the one in which `feetOf` returns the feet.
 */
const shortNames = ['LF', 'RF', 'LH', 'RH']

/**
 * Must stay without a type of its own. Declared as `Form[]`, the entries would lose their
 * particular types, and the check at the end could no longer tell which forms are covered.
 */
const tried = [
  { ...beef, type: DataEntryFormTypes.BeefFertility, begin: (app) => app.getByRole('tab', { name: 'Record' }).click(), reportTab: 'Heat' } satisfies Form<Beef>,
  {
    ...beef,
    type: DataEntryFormTypes.NewBeefFertility,
    login: demoLogins.vet2,
    begin: (app) => tap(app, 'Add Service Dates'),
    end: (app) => tap(app, 'Done'),
    report: 'Breeding Events',
  } satisfies Form<Beef>,
  {
    name: 'Calf Health',
    type: DataEntryFormTypes.CalfHealth,
    values: ['82.5', '95.5', '84.5'],
    enter: weighCalf,
    // Reads the first weighing, so a correction has to change that one; a second weighing behind
    // it would go unnoticed.
    held: ({ HW }) => HW.NewWeighings[0]!.Weight,
  } satisfies Form<CalfHealth>,
  { name: 'Calf Watch', type: DataEntryFormTypes.CalfWatch, values: ['82.5', '95.5', '84.5'], enter: weighCalf, held: ({ HW }) => HW.Weight } satisfies Form<
    CalfWatch
  >,
  {
    name: 'Heights & Weights',
    type: DataEntryFormTypes.HeightsWeights,
    values: ['182.5', '195.5', '184.5'],
    enter: fill('Weight'),
    held: ({ Weight }) => Weight,
  } satisfies Form<HeightsAndWeight_Form>,
  {
    name: 'Breeding Events',
    type: DataEntryFormTypes.HeatService,
    values: ['Heat', 'Service', 'Calving'],
    enter: tap,
    // Gives the types of all events in the record as a list, unlike most entries, which give a
    // single value.
    held: ({ Data }) => Data.map(({ Type }) => Type),
  } satisfies Form<HeatService_Form>,
  {
    name: 'Digital Dermatitis Scoring',
    type: DataEntryFormTypes.Dermatitis,
    values: ['M1', 'M4', 'M3'],
    begin: (app) => tap(app, 'Save'),
    enter: onFoot,
    held: ({ RH }) => RH.Score,
    reportTab: 'Digital Dermatitis Overview',
  } satisfies Form<Dermatitis_Form>,
  {
    name: 'Hoof Trimming',
    type: DataEntryFormTypes.FarmDynamic,
    login: demoLogins.vet2,
    values: ['Block', 'Bandage', 'NSAID'],
    enter: onFoot,
    // Only the latest treatment counts, whatever was put on the foot before. A record without
    // treatments throws here.
    held: ({ BR }) => BR.Treatments.at(-1)!.Name,
    reportTab: 'Hoof Trimming',
  } satisfies Form<FarmDynamic>,
  {
    name: 'General Notes',
    type: DataEntryFormTypes.GeneralNotes,
    values: ['Lame behind', 'Größe "XL" & 100 %', 'Sound again'],
    enter: fill('Notes'),
    held: ({ Notes }) => Notes,
  } satisfies Form<GeneralNotes_Form>,
  {
    name: 'Hoof Trimming',
    type: DataEntryFormTypes.Lameness,
    values: ['LH 3', 'RF 1', 'LH 4'],
    enter: scoreClaw,
    // Feet without a score yield an empty array, which `flatMap` drops. A sole score of 3 on the
    // third foot gives "LH 3"; two scored feet would be joined by a comma.
    held: (record) => feetOf(record).flatMap((foot, place) => (worstOn(foot) ? `${shortNames[place]} ${worstOn(foot)}` : [])).join(),
    reportTab: 'Hoof Trimming',
  } satisfies Form<StoredTrimming>,
  {
    name: 'Scanning & PD',
    type: DataEntryFormTypes.Fertility,
    values: ['61 days', '75 days', '62 days'],
    enter: scan,
    held: ({ Days }) => `${Days} days`,
    reportTab: 'Pregnant',
  } satisfies Form<Fertility_Form>,
  {
    name: 'Transition Cow Monitoring',
    type: DataEntryFormTypes.TCM,
    values: ['200', '50', '1000'],
    enter: testMilk,
    held: ({ Result }) => Result,
    reportTab: 'Animal overview',
  } satisfies Form<TCM_Form>,
  {
    name: 'Herd Visit',
    type: DataEntryFormTypes.VetTech,
    list: 'VetTech.AllVetTechs',
    values: ['1.0', '2.5', '3.5'],
    begin: beginHerdVisit,
    enter: tap,
    held: ({ VetTechBCS }) => VetTechBCS![0]!.Score,
    report: 'Body Condition Scoring',
  } satisfies Form<StoredAnimal>,
  { ...udder('ICSCC', 'ICSCCs'), values: ['250', '90', '310'], enter: fill('Result'), held: ({ Result }) => Result } satisfies Form<Udder_ICSCC>,
  { ...udder('CMT', 'CMTs'), values: ['FL: 2', 'FL: T', 'FL: 3'], enter: grade, held: ({ FL }) => `FL: ${FL}` } satisfies Form<Udder_CMT>,
  {
    ...udder('Treatment', 'Treatments'),
    values: ['Cloxacillin 200 mg, lactating cow tube', 'Meloxicam 20 mg/ml, injection', 'Cloxacillin benzathine 600 mg, dry cow tube'],
    enter: give,
    held: ({ Product }) => (Product as LookupPair).value,
  } satisfies Form<UdderTreatment>,
  {
    ...udder('Dry Off', 'DryOffs'),
    values: ['Body Condition Score: 3.0', 'Body Condition Score: 2.75', 'Body Condition Score: 3.5'],
    enter: dryOff,
    // Gives "3.0" only if the score is kept as text, since the number 3 would print as "3".
    held: ({ BCS }) => `Body Condition Score: ${BCS}`,
  } satisfies Form<Udder_DryOff>,
  {
    name: 'Udder Health Management',
    type: DataEntryFormTypes.UdderFarm,
    login: demoLogins.farmer,
    values: ['CMT - FL: 2', 'CMT - FL: T', 'CMT - FL: 3'],
    enter: testAndTreat,
    // Without a treatment the result is empty, so a test saved alone does not pass for the whole
    // entry.
    held: ({ CMT, Treatment }) => Treatment && `CMT - FL: ${CMT?.FL}`,
  } satisfies Form<StoredUdderFarm>,
  {
    name: 'Treatments',
    type: DataEntryFormTypes.Treatments,
    login: demoLogins.farmer,
    values: ['14 ml Meloxicam 20 mg/ml, injection', '12 ml Meloxicam 20 mg/ml, injection', '9 ml Meloxicam 20 mg/ml, injection'],
    enter: giveFromCupboard,
    // Takes the first dose and joins its parts to "14 ml Meloxicam 20 mg/ml, injection". With no
    // dose it yields the word "undefined" three times instead of throwing.
    held: ({ TreatedAnimalResults: [dose] }) => `${dose?.Dosage} ${dose?.Unit} ${dose?.TreatmentName}`,
  } satisfies Form<FarmTreatments>,
  { name: 'Back Fat', type: DataEntryFormTypes.BackFat, values: ['12.5', '14', '16.25'], enter: fill('Back Fat'), held: ({ Result }) => Result } satisfies Form<
    BackFat
  >,
]
/** All of these are tried in the same way. */
export const forms: readonly Form[] = tried

/** A new form joins them, or says here where it is tried. */
void ({
  [DataEntryFormTypes.BCS]: 'day.test.ts',
  [DataEntryFormTypes.Mobility]: 'day.test.ts',
  [DataEntryFormTypes.InternationalMobility]: 'day.test.ts',
  [DataEntryFormTypes.DiagnosisTreatments]: 'day.test.ts',
  [DataEntryFormTypes.StandingIndex]: 'forms.test.ts',
  [DataEntryFormTypes.SyndromicSurveillance]: 'forms.test.ts',
  [DataEntryFormTypes.ExDxTxPx]: 'forms.test.ts',
  [DataEntryFormTypes.LabCase]: 'forms.test.ts',
  [DataEntryFormTypes.TreatmentTracker]: 'treatmentList.test.ts',
} satisfies Record<Exclude<FormType, (typeof tried)[number]['type']>, string>)
