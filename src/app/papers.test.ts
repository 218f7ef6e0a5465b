/*
 * One entry or more for each form is recorded on a single cow, papers are made of them in two
 * languages, and the text is searched for a mark. `beforeAll` puts that mark on the English texts
 * and names, which are the screen's, and leaves the German ones plain, so a mark in a German paper
 * is a word that was not translated. `visit` turns `records` into a task with its note, and
 * `write` sends a document through `produce`, whose mocked drawing leaves the paper in `drawn`.
 * The English lists are mapped in memory and the German ones lie in an in-memory database.
 * Language, session and `drawn` are shared, so papers have to be made one after another.
 */
import { readFile } from 'node:fs/promises'
import { beforeAll, expect, test, vi } from 'vitest'
import { session } from '@/core/session'
import { _setRes, res, textsOf } from '@/core/texts'
import type { Library } from '@/data/contract/libraries'
import { readNames } from '@/data/libraries/load'
import { libraries, libraryNames, staticData, type LibraryName } from '@/data/libraries/list'
import { mapLibrary } from '@/data/libraries/lookups'
import { Static } from '@/data/tables'
import { reportLanguages } from '@/data/user/reportLanguages'
import { SettingsModel, useSettings } from '@/data/user/settings'
import { Database, loadEngine } from '@/data/worker/database'
import { applySchema } from '@/data/worker/schema'
import { billingNote, scriptOf } from '@/logic/billing/documents'
import { aboutClient } from '@/logic/documents/about'
import { consentForm } from '@/logic/documents/consentForm'
import type { Paper, Section } from '@/logic/documents/content'
import { deliveryNote } from '@/logic/documents/deliveryNote'
import { prescribedRecords } from '@/logic/documents/prescription'
import { visitPrescription } from '@/logic/documents/visitPrescription'
import type { DocumentKind } from '@/logic/documents/kinds'
import { produce } from '@/logic/documents/produce'
import { reportingForms } from '@/logic/entries/forms'
import { placeEntries } from '@/logic/notes/follow'
import { resultsDocument, submissionForm } from '@/logic/laboratory/documents'
import { caseSetup, Laboratory } from '@/logic/laboratory/laboratory'
import { medicineBook } from '@/logic/reports/medicineBook'
import { documentOf, partsOf, placeOf } from '@/logic/reports/report'
import { summarise, summaryDocument } from '@/logic/reports/summary'
import { AdviceSheet, adviceOf, firstSheet } from '@/models/billing/adviceSheet'
import { billingChanges, billingOf, lineFor, settled, withAdvice, withLine } from '@/models/billing/form'
import { _getAnimal, updateLookup } from '@/models/clients/animals'
import { Client } from '@/models/clients/Client'
import type { AnimalForm } from '@/models/entries/AnimalForm'
import { BackFat } from '@/models/entries/breeding/backFat'
import { BeefFertility } from '@/models/entries/beef/beefFertility'
import { NewBeefFertility } from '@/models/entries/beef/newBeefFertility'
import { CalfHealth } from '@/models/entries/calves/calfHealth'
import { CalfWatch } from '@/models/entries/calves/calfWatch'
import { Dermatitis_Form } from '@/models/entries/feet/dermatitis'
import { submissionsOf } from '@/models/laboratory/submissions'
import { newNote, newProduct } from '@/models/notes/note'
import { packSizesOf } from '@/models/notes/packs'
import { prescribe } from '@/models/notes/prescriptions'
import { printed } from '@/models/notes/printed'
import { rulesOf } from '@/models/notes/rules'
import { dataEntry } from '@/models/tasks/DataEntry'
import { applied } from '@/models/tasks/entries'
import { labCaseDataTypes, udderDataTypes } from '@/models/tasks/ownTables'
import { Task } from '@/models/tasks/Task'
import { ownWithdrawal } from '@/models/treatments/supplies'
import { claws } from '@/pages/entries/claws/claws'
import { usePlatform } from '@/platform'
import { scriptedPlatform } from '@/platform/scripted'
import { DataEntryFormTypes as forms, type FormType } from '@/static/forms'
import { solutions } from '@/static/modules'
import { blankAnimal } from '../../practice/demo/herds'
import { makeLibrary } from '../../practice/demo/library'
import './forms'

/** Stands in every word that the app shows on its screens. */
const mark = '¤'
/**
 * Only strings under these keys get the mark. IDs and codes must stay as they are, because records
 * and lists are matched by them.
 */
const names = ['Name', 'itemName', 'dxName', 'Unit', 'Route']
/**
 * Copies the value through JSON and marks it on the way, so the original is left alone: a `Name`
 * of "Oral" becomes "¤Oral", while an empty name stays empty.
 */
const marked = <Value>(value: Value): Value =>
  JSON.parse(JSON.stringify(value, (key, one: unknown) => (names.includes(key) && typeof one === 'string' && one ? mark + one : one))) as Value

/**
 * The mock below needs this object before the module's own constants exist, hence `vi.hoisted`. It
 * answers with no rows until `beforeAll` puts the real query in its place.
 */
const database = vi.hoisted(() => ({ query: (_sql: string, _params: readonly unknown[]): unknown[] => [] }))
/**
 * Finished papers pile up here instead of being drawn. Whoever produces one takes it off again, so
 * the last one is the paper just made.
 */
const drawn: Paper[] = []
vi.mock('@/data/store', async (original) => ({ ...(await original<object>()), read: async (sql: string, params: unknown[]) => database.query(sql, params) }))
vi.mock('@/logic/documents/paper/draw', () => ({ draw: async (paper: Paper) => void drawn.push(paper) }))
// Only browsers draw. What a chart says is plain data, beside the records of which its points tell.
vi.mock('@/ui/chart', async (original) => ({
  ...(await original<object>()),
  // The chart's data becomes text that the search for the mark can read. What lies under `of` is
  // dropped, since the records behind the points hold screen words that the chart itself does not
  // show.
  chartPicture: async (drawing: object) => JSON.stringify(drawing, (key, value: unknown) => (key === 'of' ? undefined : value)),
}))

const day = '2027-04-22T09:00:00.0000000'
/**
 * The English library is marked and the German one is not. Both come from the same maker, which
 * lets a place found in one list be used in the other.
 */
const english = marked(makeLibrary('en', [], false, new Date()))
const german = makeLibrary('de-de', [], false, new Date())

// The stubs have to be in place before `_setRes`, so that the texts come from the `public` folder
// and get their mark. The cow comes last, because `planned` reads the English lists.
beforeAll(async () => {
  usePlatform(scriptedPlatform())
  vi.stubGlobal('document', { documentElement: null })
  vi.stubGlobal('getComputedStyle', () => ({ getPropertyValue: () => '#000000' }))
  vi.stubGlobal('fetch', async (address: string) => {
    const texts = JSON.parse(await readFile(`public${address}`, 'utf8')) as Record<string, string>
    // Only the file whose address contains "/en." gets the mark, on every text in it; texts of
    // other languages pass through unchanged.
    return Response.json(address.includes('/en.') ? Object.fromEntries(Object.entries(texts).map(([key, text]) => [key, mark + text])) : texts)
  })
  await _setRes('en')
  useSettings(new SettingsModel())
  reportLanguages.ReportRes = 'de-de'
  const { FrenchDeliveryNotes, OperatorDeliveryNote, CommunicatorDeliveryNote, AdvisorDeliveryNote, AdvocateDeliveryNote } = solutions
  // All solutions are granted except these five. The type is widened to plain numbers because
  // `includes` would otherwise accept only the five listed values.
  const notesOfOthers: readonly number[] = [FrenchDeliveryNotes, OperatorDeliveryNote, CommunicatorDeliveryNote, AdvisorDeliveryNote, AdvocateDeliveryNote]
  session.myAccessibleSolutions = Object.values(solutions).filter((module) => !notesOfOthers.includes(module))

  const engine = await loadEngine()
  const stored = new Database(new engine.oo1.DB(':memory:'))
  applySchema(stored, { edition: 'vet', base: '', live: '', culture: 'en', takeOver: false })
  // From here on the mocked `read` runs its SQL against the in-memory database, with the schema
  // already applied.
  database.query = (sql, params) => stored.query(sql, params as string[])
  // Each list goes two ways: in English into the mapped lists that the screen uses, and in German
  // as a JSON row under "de-de". A library without that list counts as empty.
  for (const name of libraryNames) {
    const list = (library: Library): readonly unknown[] => libraries[name].from(library) ?? []
    mapLibrary(staticData[name], list(english))
    const { sql, params } = Static.insertion([staticData[name], 'de-de', JSON.stringify(list(german)), ''])
    stored.run(sql, params as string[])
  }
  // The cow brings two planned treatments, A and B. The tracker entry in `records` confirms A, so
  // B is still open when the papers are made.
  const cow = {
    ...blankAnimal,
    ID: 'COW',
    AnimalID: 'UK 1',
    ManagementID: '12',
    Sex: 'Female',
    DOB: '2026-01-01T00:00:00.0000000',
    BCSStats: { Calved: day },
    TrackedTreatments: ['A', 'B'].map(planned),
  }
  updateLookup([cow as never])
})

/** An entry of a list, as records hold it. */
const from = (name: LibraryName, place = 0): { ID: string; Name: string } => (libraries[name].from(english) as { ID: string; Name: string }[])[place]!
/**
 * Takes the first product or service of the English list as the pair of `data` and `value` that
 * the forms store. Its name therefore carries the mark.
 */
const item = (name: 'StandardProducts_Library' | 'StandardServices_Library') => {
  const { productId: data, itemName: value } = libraries[name].from(english)![0]!
  return { data, value }
}

/**
 * Found by its German name, but used as a place in the English list as well, so both must list
 * their units in the same order. The tests count on this unit for its plural: 4 of them must read
 * "4 Injektoren".
 */
const tube = german.Billing!.Units.findIndex(({ Name }) => Name === 'Injektor')

/** As the practice sends it with the cow. */
function planned(TreatmentID: string) {
  // The start date is far in the future, so the treatment stays ahead of the visit until a record
  // says that it was given.
  const Product = item('StandardProducts_Library')
  return {
    TreatmentID,
    AnimalID: 'COW',
    TreatmentText: Product,
    StandardProductID: Product.data,
    StartDate: '31/12/2099',
    Volume: 4,
    VolumeType: from('Units', tube).Name,
    Route: from('Route').Name,
    IsProduct: true,
    confirmed: false,
  }
}

/** Of a form with several kinds of records: which one, and what it says. */
type Part = readonly [Row: number, payload: object]

/** What was recorded on the cow, with every list that the forms offer. */
function records(): Record<FormType, object | readonly Part[]> {
  // Makes the two parallel fields in which a form keeps a choice: `named('LeftOvary', …)` yields
  // `LeftOvaryIDs` and `LeftOvaryNames`, each with the first entry of the list.
  const named = (field: string, name: LibraryName) => ({ [`${field}IDs`]: [from(name).ID], [`${field}Names`]: [from(name).Name] })
  const [group] = english.LabTest!.Protocols
  // Picks a protocol with at least one step that names a standard product, so that following the
  // protocol involves a medicine too.
  const protocol = group!.Protocols.find(({ Steps }) => Steps.some(({ StandardProductID }) => StandardProductID))!
  const [Units, Route, Product] = [from('Units', tube), from('Route'), item('StandardProducts_Library')]
  const own = english.Billing!.PracticeProducts[1]!
  // Spread over a line to turn it into a course: once a day for 3 days.
  const daily = { Course: true, Course_Every: 1, Course_Every_Duration: 'Days', Course_For: 3, Course_For_Duration: 'Days' }
  // The basic line of 4 units without a batch. The treatment form uses it three times: as it is,
  // with batch A7, and as a course of the practice's own product.
  const line = { Product, Quantity: 4, Units, Route, TreatmentMode: 'P', Reason: from('Diagnoses_Treatments'), Dispensed: 'Administered' }
  const mastitis = from('Diagnoses_Treatments')
  // The second standard product, so what the farmer gave differs from the first one, which the
  // other lines use.
  const medicine = libraries.StandardProducts_Library.from(english)![1]!
  const farmers = {
    ...{
      TID: 'T',
      UID: 'COW',
      ID: 'UK 1',
      ManagementID: '12',
      TreatmentID: medicine.productId,
      TreatmentName: medicine.itemName,
      TreatmentDate: '2027-04-22T08:30',
    },
    ...{ Dosage: 2, Unit: Units.Name, UnitId: Units.ID, Route: Route.Name, RouteId: Route.ID, Reason: mastitis.Name, ReasonId: mastitis.ID },
    ...{ MastitisMode: true, MastitisLF: true, MastitisScore: '2', MastitisMilk: 'Mild Clots' },
    ...{ Course: true, Course_Every: 12, Course_Every_Duration: '2', Course_For: 3, Course_For_Duration: '2' },
  }
  // One scan with a choice from each fertility list. It serves the fertility form, both beef
  // forms, the herd visit and the test of the wide table.
  const scan = {
    ...named('LeftOvary', 'Fertility_Ovaries'),
    ...named('RightOvary', 'Fertility_Ovaries'),
    ...named('UterusVagina', 'Fertility_UterusVagina'),
    ...named('CowComment', 'Fertility_CowComments'),
    TreatmentProtocolIDs: [protocol.ID],
    TreatmentProtocolNames: [protocol.Name],
    Protocols: [protocol],
    Pregnant: false,
    Status: 'PDNegative',
    RecheckRequired: true,
    NotScannedType: '',
  }
  // The name is written here and not taken from a list, so it has to be marked by hand. The
  // treatments and diagnoses come from the lists and have their mark already.
  const sole = {
    ID: '6DF728B9-A04B-4294-801E-2D08F374D0F1',
    Name: `${mark}Sole`,
    Treatments: [from('Lameness_Treatments', 1), from('Lameness_Treatments', 8)],
    Diagnoses: [{ ...from('Lameness_OtherDiagnosis'), Score: '4' }, { ...from('Lameness_CommonDiagnosis', 1), Score: '1' }],
  }
  const foot = { Area: [sole], Preventative: true, LimbComments: [from('Lameness_LimbComments').ID] }
  const sessionFoot = {
    Diagnoses: [{ ID: '8EDE2850-C325-45EC-8701-58D1CAA5845A', Name: 'Foul', Score: 4 }],
    Treatments: [{ ID: '6251EEB7-8649-418A-891B-22A90FDAA6EC', Name: 'Block' }],
    LimbComment: 'Injury',
    DDS: 'Active',
  }
  // The same fields as a treated foot with nothing in them. The session form gets one treated foot
  // and three of these.
  const blankFoot = { Diagnoses: [], Treatments: [], LimbComment: '', DDS: null }
  const [diagnosis] = english.DxTx!.DxTxDiagnosesData
  const [species] = english.Holding!.SpeciesHoldingTypes
  const [dorvex] = english.DorVex!.DorVexData
  // Shared by the requested test and its results, so that both speak of the same sample, category
  // and test.
  const asked = { Sample: from('LabTest_Samples'), Category: from('LabTest_Categories'), Test: english.LabTest!.Categories[0]!.Tests[0]! }
  // Spread over a result to make it one of a pool: 3 animals, from 2 months on, with the upper age
  // left blank.
  const pool = { IsPooled: true, NumberSampled: '3', AgeFrom: '2', AgeFrom_Type: 'month(s)', AgeTo: '', AgeTo_Type: 'month(s)' }
  const treatment = { IsProtocol: false, Product, Quantity: '4', Units: Units.Name, Route: Route.Name }
  const result = {
    ...asked,
    SampleID: '1',
    UID: 'COW',
    ID: 'UK 1',
    IsPooled: false,
    Data: { Text: 'clear', Value: '' },
    Treatment: { ...treatment, UnitID: Units.ID, RouteID: Route.ID, EventDate: day },
  }
  // Spread over what the two beef forms work out themselves, so these sections replace the form's
  // own.
  const beef = {
    SCAN: scan,
    HW: { Weight: '200', Stage: from('HW_Stages').Name, DOB: day },
    TREATMENT: { Date: day, Reason: 'Lame' },
    BCS: { Score: '3.00' },
  }
  // The return type asks for a key for each form type, so a new form does not compile until it has
  // a record here. A value is a single payload, or a list of pairs when the form has several kinds
  // of rows. Some values read `res`, so this may only be called once the texts are loaded.
  return {
    [forms.BackFat]: made(new BackFat({ Result: '18' })),
    [forms.BeefFertility]: { ...made(new BeefFertility()), ...beef },
    [forms.NewBeefFertility]: { ...made(new NewBeefFertility()), ...beef },
    [forms.CalfHealth]: {
      ...made(new CalfHealth()),
      TREATMENT: { Date: day, Diagnosis: from('Diagnoses_CalfHealth') },
      ZST: { Result: '12', Interpretation: 'medium' },
      COLOSTRUM: {
        PurposeID: from('CalfHealth_ColostrumPurpose').ID,
        MethodID: from('CalfHealth_ColostrumMethod').ID,
        Result: '85',
        InterpretationKey: 'Good',
      },
    },
    [forms.CalfWatch]: made(new CalfWatch()),
    [forms.Dermatitis]: made(new Dermatitis_Form({ LH: { Score: 'M2 Red', Details: [{ ID: '', Name: 'Red' }] } })),
    [forms.BCS]: { Score: '3.00', Stage: 'Fresh Calved', CalvedDate: day },
    [forms.HeatService]: { Data: [{ Type: 'Calving', Date: day, CalvingCode: '', CalfHealth: 'Weak', CowHealth: '', BCS: '', Comment: '' }] },
    [forms.Lameness]: { LF: foot, CowComments: [from('Lameness_CowComments', 4).ID], RecheckWeeks: 2 },
    [forms.FarmDynamic]: { FL: sessionFoot, FR: blankFoot, BL: blankFoot, BR: blankFoot, CowComment: res.RequiresInjectionConsultVet, RecheckDate: 2 },
    [forms.DiagnosisTreatments]: {
      Diagnoses: [{ data: diagnosis!.dxId, value: diagnosis!.dxName }],
      MultiTreatments: [line, { ...line, BatchNo: 'A7' }, { ...line, ...daily, PracticeProduct: { data: own.productId, value: own.itemName } }],
      Protocols: [protocol],
      Services: [{ ...item('StandardServices_Library'), Quantity: 1, IsConsentRequired: true }],
      Temp: true,
      Celsius: true,
      Temperature: 39,
    },
    [forms.Fertility]: scan,
    [forms.TreatmentTracker]: {
      UpdatedTreatments: [{ ...planned('A'), VolumeType: Units, TreatmentText: Product.value, StartDate: day, Dispensed: 'Administered', Confirmed: true }],
    },
    [forms.Treatments]: { TreatedAnimalResults: [farmers] },
    [forms.GeneralNotes]: { Notes: 'Quiet' },
    [forms.Mobility]: { Score: '2', LF: true, CommentIDs: [from('Mobility_Comments').ID], CommentNote: 'slow' },
    [forms.InternationalMobility]: { Score: '2', CommentIDs: [from('Mobility_Comments').ID] },
    [forms.StandingIndex]: { TimeSinceMilking: 1, Sheds: [{ Name: 'North', CowsLaying: 8, CowsStanding: 2, StandingIndex: '20' }] },
    [forms.TCM]: { SampleType: 'Blood', Threshold: '1.2', BHBA: '1.4', BCS: '2.50', Stage: 'Fresh Calved', CalvedDate: day, Mastitis: true },
    [forms.HeightsWeights]: { Weight: '200', Height: '100', DOB: '2026-01-01', Stage: from('HW_Stages').Name, StageId: from('HW_Stages').ID },
    [forms.VetTech]: {
      Animal: { UID: 'COW', ID: 'UK 1', ManagementID: '12' },
      Mobility: [{ Score: '2', vtLF: true, CommentIDs: [from('Mobility_Comments').ID] }],
      Scanning: [scan],
      VTDiagnosis: [{ vtDiagnosis: from('Diagnoses_Diagnoses').Name }],
      VetTechBCS: [{ Score: '2.5' }],
      Treatments: [{
        ProductId: Product.data,
        Description: Product.value,
        IsProduct: true,
        IsTreated: true,
        Quantity: '4',
        UnitID: Units.ID,
        Outer: Units.Name,
      }],
      CalvingDate: [{ CalveDate: day }],
    },
    [forms.SyndromicSurveillance]: {
      Name: 'Outbreak',
      Species: species!.Species,
      HoldingType: species!.HoldingTypes[0]!.ID,
      Syndromes: [{ ...from('SyndromicSurveillance_Syndromes'), SelectionState: 'primary' }],
      Animals: [['COW', 'UK 1', 1], ['', 'UK 2', 2]].map(([ID, AnimalID, Quantity]) => ({
        ...{ ID, AnimalID, Quantity, Sex: 'Female' },
        Stage: from('SyndromicSurveillance_Stages').ID,
      })),
    },
    [forms.ExDxTxPx]: {
      Name: 'Scour',
      Diagnoses: [{ ID: dorvex!.dxId, Name: dorvex!.dxName }],
      Animals: [
        {
          ...{ UID: 'COW', ID: 'UK 1', ManagementID: '12', Parameters: [{ Name: 'Heart rate', Value: '80' }] },
          Treatments: [{
            ...{ ProductId: own.productId, ProductDescription: own.itemName, IsProduct: true, Dosage: 4, UnitType: Units.Name, TxRoute: Route.Name },
            ...{ Course: true, TxFrequency: 12, TxFrequencyType: 'Hours', TxDuration: 3, TxDurationType: 'Days', TxWithdrawal: ownWithdrawal(own.productId) },
          }],
        },
        { UID: '', ID: 'Pen 3' },
      ],
    },
    [forms.UdderFarm]: {
      Examination: { Diagnosis: 'SummerMastitis', FL: true, MastitisScore: '2', MilkSigns: 'Watery' },
      CMT: { FL: 2, FR: null, BL: null, BR: 'T', Notes: '' },
      Treatment: { IsProtocol: true, Protocols: [protocol] },
    },
    [forms.Udder]: [
      [udderDataTypes.Examination, { Diagnosis: 'SummerMastitis', FL: true, MastitisScore: '2', MilkSigns: 'Watery' }],
      [udderDataTypes.Treatment, { ...treatment, UnitId: Units.ID, RouteId: Route.ID }],
      [udderDataTypes.DryOff, { Date: day, Protocols: [protocol] }],
      [udderDataTypes.Lab_Result, result],
    ],
    [forms.LabCase]: [
      [labCaseDataTypes.Lab, {
        Reason: from('LabTest_SampleReasons').ID,
        Tests: [{ ID: 'T', ...asked, Lab: { ID: 'L', Name: 'Laboratory' }, IsChecked: true }],
        NewPackages: [],
      }],
      [labCaseDataTypes.Lab_Result, { ...result, TestID: 'T' }],
      [labCaseDataTypes.Lab_Result, { ...result, ...pool, TestID: 'T', UID: 'POOL', ID: `${res.Pooled} (3)` }],
    ],
  }
}

/** As the form makes it, with all that it works out. */
const made = (record: AnimalForm): object => {
  // The date and the animal are set before the payload is taken, so that what the form works out
  // from them is included. Parsing gives a plain object that can be spread with other sections.
  record.moveTo(day)
  record.addAnimal(_getAnimal('COW'))
  return JSON.parse(record.toPayload()) as object
}

function visit(): Task {
  const task = Object.assign(new Task(), { ClientName: 'Hill', Type: 1, Title: 'Visit', ScheduledStartDate: day })
  // A single payload becomes one part without a row, and a list gives one entry for each pair:
  // four for the udder, three for the laboratory case. Object keys are strings, so the form type
  // is turned back into a number.
  const all = Object.entries(records()).flatMap(([type, said]) =>
    (Array.isArray(said) ? (said as Part[]) : [[undefined, said] as const]).map((part) => [Number(type), ...part] as const)
  )
  task.DataEntries = all.map(([type, Row, payload], place) =>
    dataEntry(type, {
      UID: 'COW',
      ID: 'UK 1',
      Row,
      // The payload is spread last, so its own animal wins over the cow. The pooled result needs
      // that to keep "POOL" as its UID.
      toPayload: () => JSON.stringify({ UID: 'COW', ID: 'UK 1', ManagementID: '12', EventDate: day, ...payload }),
    }, `E${place}`)
  )
  // Each entry has only an `after`, so the note is built as if all of them had just been added.
  task.Note = placeEntries(newNote(), task.DataEntries.map((after) => ({ after })), rulesOf()!)
  const outbreak = task.DataEntries.find(({ DataEntryType }) => DataEntryType === forms.SyndromicSurveillance)!
  // Delivered for the outbreak and not for one animal: `CaseID` ties the line to that entry. Its
  // animals count 1 and 2, so 7 units come to 2.33 each, a figure that the medicine book's test
  // looks for.
  const delivered = newProduct({ CaseID: outbreak.ID, Product: item('StandardProducts_Library'), Units: from('Units', tube), GroupDeliveredQuantity: 7 })
  const { header } = task.Note
  // Consent is given, and all entries are listed as confirmed below, so the consent form has
  // something to tell.
  const ConsentResponse = { ...header.ConsentResponse, HasServiceConsent: true, IsOver18: true, HasOwnersConsent: true }
  task.Note = {
    ...task.Note,
    Products: [...task.Note.Products, delivered],
    header: { ...header, ConsentResponse, ServiceConsentDataEntriesConfirmed: task.DataEntries.map(({ ID }) => ID) },
  }
  return task
}

async function write(kind: DocumentKind, task: Task, language: string): Promise<readonly Section[]> {
  // The language is a shared setting and stays as it was set last. Two calls at the same time
  // would mix up their languages and their papers, so callers wait for each one.
  reportLanguages.ReportRes = language
  await produce([kind], aboutClient(new Client(), task), { notes: '' }, 'PrintReport')
  // Takes the paper off the pile again, so the next call cannot pick up an old one. If nothing was
  // drawn, this throws.
  return drawn.pop()!.sections
}

test('whatever was recorded, and by whatever form, a paper in another language has no word of the screen', async () => {
  const task = visit()
  const laboratory = new Laboratory(task, caseSetup)
  // The type is part of the name because a failed check shows only that name, and reports of
  // different forms could share theirs.
  const papers: [name: string, kind: DocumentKind][] = [
    ...reportingForms().map(({ type, report }): [string, DocumentKind] => [`${report.name} ${type}`, documentOf(report, task)]),
    ...[
      documentOf(medicineBook, task),
      deliveryNote,
      visitPrescription,
      consentForm,
      summaryDocument(summarise(new Client(), task)),
      resultsDocument(laboratory),
      submissionForm(laboratory, submissionsOf(laboratory.labCase)[0]!),
    ].map((kind): [string, DocumentKind] => [kind.name, kind]),
  ]
  // A table counts by its number of lines and any other section by its kind. Comparing this keeps
  // a translation from passing just because it leaves something out.
  const linesIn = (sections: readonly Section[]): string[] =>
    sections.map((section) => (section.kind === 'table' ? `${section.lines.length} lines` : section.kind))
  for (const [name, kind] of papers) {
    // Both papers come from the same task; only the language differs. The array awaits them in
    // turn, first English and then German.
    const [own, translated] = [await write(kind, task, 'en-gb'), await write(kind, task, 'de-de')]
    // The English paper must contain the mark, or its absence in the German one would prove
    // nothing. `soft` lets the loop go on, so one run reports on all papers.
    expect.soft(JSON.stringify(own), `${name} tells something`).toContain(mark)
    // The pattern takes the whole quoted string around a mark, so a failure shows the words that
    // were not translated. `match` gives null when there is none, hence the empty list.
    expect.soft(JSON.stringify(translated).match(/[^"]*¤[^"]*/g) ?? [], name).toEqual([])
    expect.soft(linesIn(translated), `${name} tells as much`).toEqual(linesIn(own))
  }
})

test('a French prescription has no word of the screen either', async () => {
  const task = visit()
  // Each line gets the first pack size known for its product, or null where there is none.
  const Products = task.Note!.Products.map((line) => ({ ...line, PackSize: packSizesOf(line.Product)[0] ?? null }))
  const note = prescribe({ ...task.Note!, Products }, prescribedRecords(task), () => 'RX-1')
  // German stands in as the other language, since only its lists are in the database. Its names
  // are read before `printed` is called, while the screen's own texts stay English.
  const texts = await textsOf('de-de')
  await readNames(texts)
  const says = note.Prescriptions.map((one) => printed(note, prescribedRecords(task), one, day, texts))
  expect(JSON.stringify(says)).toContain('4 Injektoren')
  // The substance must come from the German list and stand in brackets. The second argument is
  // only the message for a failure.
  expect(JSON.stringify(says), 'active substances').toContain(`(${german.Billing!.StandardProductsActiveSubstances[0]!.Name})`)
  expect(JSON.stringify(says).match(/[^"]*¤[^"]*/g)).toBeNull()
})

test('a report whose first table is wide has no page with nothing but its title', async () => {
  const about = { UID: 'COW', ID: 'UK 1', EventDate: day }
  // Only the scan is filled in, so the report has a single table to show.
  const scanned = dataEntry(forms.BeefFertility, { ...about, toPayload: () => JSON.stringify({ ...about, SCAN: records()[forms.Fertility] }) })
  const { report } = reportingForms().find(({ type }) => type === forms.BeefFertility)!
  const task = Object.assign(new Task(), { DataEntries: [scanned] })
  await produce([documentOf(report, task)], aboutClient(new Client(), task), { notes: '' }, 'PrintReport')
  const { orientation, sections } = drawn.pop()!
  // The paper must lie on its side and consist of the table alone. A section before the table,
  // such as a heading of its own, would fail here.
  expect([orientation, sections.map(({ kind }) => kind)]).toEqual(['l', ['table']])
})

test('a search on the screen leaves the same cow on paper, in the paper’s words', async () => {
  const trimmed = records()[forms.Lameness]
  // `ID` is written last so that it wins over anything in the record. The empty UID leaves the
  // number as the only thing that tells the two cows apart.
  const cow = (ID: string) => dataEntry(forms.Lameness, { UID: '', ID, toPayload: () => JSON.stringify({ EventDate: day, ...trimmed, ID }) })
  const task = Object.assign(new Task(), { DataEntries: [cow('UK 7'), cow('UK 9')] })
  const parts = partsOf(claws.report!, (await claws.report!.load()).parts, task, res)
  const map = parts.find(({ title }) => title === 'HoofTrimming')!
  const [{ rows } = { rows: [] }] = map.tables!
  // The search is handed over as the table's place with the rows the screen had and the one line
  // left, the second cow's. The paper is then written in German from the same task and must find
  // that cow among its own rows.
  const paper = await write(documentOf(claws.report!, task, new Map([[placeOf(map, 0), { rows, lines: [{ row: rows[1]! }] }]])), task, 'de-de')
  const tables = paper.flatMap((section) => (section.kind === 'table' ? [section] : []))
  // The title tells how many are left: one line of two.
  const searched = tables.find(({ title }) => title?.includes('1 von 2'))!
  expect(searched.lines).toHaveLength(1)
  // The paper joins the parts of the number with a no-break space, so a plain "UK 9" would not be
  // found.
  expect(JSON.stringify(searched)).toContain('UK\u00a09')
  // Both words must turn up in at least two tables, so the translation has to hold beyond a single
  // one of them.
  for (const words of ['Sohlengeschwür', 'Klotz']) expect(tables.filter((table) => JSON.stringify(table).includes(words)).length, words).toBeGreaterThan(1)
})

test('a medicine book counts in the words of its language, also what has no batch, and what a disease case got', async () => {
  // `visit` is called twice and builds an equal task each time: one for the book's content, the
  // other for what is said about the client.
  const book = JSON.stringify(await write(documentOf(medicineBook, visit()), visit(), 'de-de'))
  // "2.33" is the outbreak's 7 units over its 3 animals, with a no-break space before the unit.
  // The batchless total is counted apart from the line with batch A7.
  for (const words of ['4 Injektoren', '32 Injektoren ohne Charge', '2.33\u00a0Injektoren', 'Verabreicht']) expect(book).toContain(words)
})

test('an older delivery note and its prescription have no word of the screen either', async () => {
  const [own, route] = [english.Billing!.PracticeProducts[1]!, from('Route')]
  const task = Object.assign(new Task(), { ClientName: 'Hill', ScheduledStartDate: day })
  // The empty billing is kept as the state to compare with; the changes worked out below are the
  // difference from it.
  const before = billingOf(task)
  const line = { ...lineFor({ value: own.itemName, data: { id: own.productId, isProduct: true } }), Quantity: 4, Outer: from('Units', tube).Name }
  const visited = english.Billing!.PracticeServices[0]!
  // A service is counted in "units", which the German note has to print as "Stück".
  const service = { ...lineFor({ value: visited.itemName, data: { id: visited.productId, isProduct: false } }), Outer: 'units' }
  const supplied = withLine(withLine(before, line), service)
  const sheet = new AdviceSheet({ ...firstSheet(supplied, day), UID: 'COW', ID: 'UK 1', ManagementID: '12' })
  // The first product of the sheet is the medicine supplied above. 2 units every 8 hours for 2
  // days must come out as one German sentence, which the last check reads back.
  Object.assign(sheet.Products[0]!, { Dosage: 2, Outer: line.Outer, Route: route.Name })
  Object.assign(sheet.Products[0]!, { Course_Every: 8, Course_Every_Duration: 'Hours', Course_For: 2, Course_For_Duration: 'Days' })
  // From the inside out: the sheet's advice is worked out, joined to the supplied lines and
  // settled against the first state, and the resulting changes are applied to an empty list of
  // entries.
  task.DataEntries = applied([], billingChanges(task, before, settled(before, withAdvice(supplied, sheet, adviceOf(sheet, supplied)))))
  for (const kind of [billingNote, scriptOf(task)]) {
    const [screen, paper] = [await write(kind, task, 'en-gb'), await write(kind, task, 'de-de')].map((sections) => JSON.stringify(sections))
    expect(screen).toContain(mark)
    expect(paper!.match(/[^"]*¤[^"]*/g) ?? []).toEqual([])
    expect(paper).toContain('4 Injektoren')
  }
  expect(JSON.stringify(await write(billingNote, task, 'de-de'))).toContain('1 Stück')
  // `[^"]+` cannot cross a quotation mark, so dose and course have to stand in the same string of
  // the paper.
  expect(JSON.stringify(await write(scriptOf(task), task, 'de-de'))).toMatch(/2 Injektoren [^"]+, alle 8 Stunden für 2 Tage/)
})
