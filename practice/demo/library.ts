/*
 * Builds the reference lists that the demo practice offers in one language: diagnoses, treatment
 * protocols, laboratory tests, billing and the smaller pick lists. Short lists come straight from
 * named text tables, while diagnoses, protocols and the laboratory are parsed from sectioned text
 * files. IDs that the files don't give are derived from the text itself, so separate passes over
 * the data arrive at the same ID without sharing a table. Protocols and diagnoses are made first,
 * because several parts of the result draw on them.
 */
import type { Named } from '@/core/values'
import type { Culture } from '@/data/contract/answers'
import type { Archivable, ClinicalDiagnosis, LabPackage, LabTestSection, Library, ProtocolGroup, ProtocolStep, VetRecord } from '@/data/contract/libraries'
import { makeBilling, productStep, serviceID } from './products'
import { idOf, listOf, readRow, readSections, rowsOf, say, textOf, type Row } from './texts'

/**
 * makeDemo keeps one result per culture and hands out that same object again, so a change made to
 * it shows up for later callers. Order in the text tables matters here: task types are numbered by
 * their place, from 1, and the first holding type of a species becomes its default.
 */
export function makeLibrary(culture: Culture, vets: VetRecord[], large: boolean, today: Date): Library {
  const list = (name: string): Named[] => listOf(name, culture)
  const protocols = makeProtocols(culture)
  // Cuts the groups with this key down to ID, name and archived flag, without the steps. A key
  // that no group has gives an empty list.
  const protocolsOf = (key: string): Archivable[] =>
    protocols.filter((group) => group.Key === key).flatMap((group) => group.Protocols.map(({ ID, Name, IsArchived }) => ({ ID, Name, IsArchived })))
  // DxTx links to these by comparing names, so both sides must be in the same culture. A name
  // without an exact match gets a null dorVexId.
  const diagnoses = makeDiagnoses(culture)
  return {
    VetQuarvelSupportEmail: 'support@practice.example',
    Mobility: { Comments: list('Mobility.Comments') },
    Lameness: {
      CommonDiagnosis: list('Lameness.CommonDiagnosis'),
      OtherDiagnosis: list('Lameness.OtherDiagnosis'),
      Treatments: list('Lameness.Treatments'),
      CowComments: list('Lameness.CowComments'),
      LimbComments: list('Lameness.LimbComments'),
    },
    Categories: {
      CategoriesOne: list('Categories.CategoriesOne'),
      CategoriesTwo: list('Categories.CategoriesTwo'),
      CategoriesThree: list('Categories.CategoriesThree'),
      CategoriesFour: list('Categories.CategoriesFour'),
    },
    PracticeVets: { VetDetails: vets },
    Fertility: {
      Ovaries: list('Fertility.Ovaries'),
      UterusVagina: list('Fertility.UterusVagina'),
      CowComments: list('Fertility.CowComments'),
      TreatmentProtocols: protocolsOf('Fertility'),
    },
    Billing: makeBilling(culture, large, today),
    Animal: { DisposalMethods: list('Animal.DisposalMethods') },
    HeightsWeights: { Stages: list('HeightsWeights.Stages') },
    LabTest: {
      ...makeLaboratory(culture),
      SampleReasons: list('LabTest.SampleReasons'),
      Labs: list('LabTest.Labs'),
      MastitisProtocols: protocolsOf('Mastitis'),
      DryOffProtocols: protocolsOf('DryOff'),
      Protocols: protocols,
    },
    Task: { Types: list('TaskTypes').map(({ Name }, index) => ({ ID: index + 1, Name })) },
    DorVex: { DorVexData: diagnoses },
    Diagnoses: {
      Peverel: list('Diagnoses.Treatments'),
      Treatments: list('Diagnoses.Treatments'),
      Diagnoses: list('Diagnoses.Diagnoses'),
      CalfHealth: list('Diagnoses.CalfHealth'),
    },
    DxTx: {
      DxTxDiagnosesData: list('Diagnoses.Diagnoses').map(({ ID, Name }) => ({
        dxId: ID,
        dxName: Name,
        dorVexId: diagnoses.find((diagnosis) => diagnosis.dxName === Name)?.dxId ?? null,
      })),
    },
    CalfHealth: { ColostrumPurposeData: list('CalfHealth.ColostrumPurposeData'), ColostrumMethodData: list('CalfHealth.ColostrumMethodData') },
    Syndrome: { Syndromes: list('Syndrome.Syndromes') },
    SyndromicStage: {
      SyndromicStages: ['Cattle', 'Sheep', 'Goats', 'Pigs', 'Other'].flatMap((Species) =>
        list(`SyndromicStage.${Species}`).map((stage) => ({ ...stage, Species }))
      ),
    },
    Holding: {
      SpeciesHoldingTypes: rowsOf('Species').map((row) => ({
        Species: row.texts[0]!,
        Name: textOf(row, culture),
        HoldingTypes: list(`HoldingTypes.${row.texts[0]}`).map((type, index) => ({ ...type, ID: type.ID.toLowerCase(), IsDefault: index === 0 })),
      })),
    },
  }
}

/** A heading names the diagnosis, the lines below it the signs. */
function makeDiagnoses(culture: Culture): ClinicalDiagnosis[] {
  // The diagnosis ID comes from the whole heading line, so editing any part of that line changes
  // it. A sign's ID rests on its first text alone, so a sign listed under two diagnoses has one
  // ID.
  return [...readSections('diagnoses.txt')].map(([heading, signs]) => ({
    dxId: idOf(`diagnosis ${heading}`),
    dxName: textOf(readRow(heading), culture),
    symptoms: signs.map(readRow).map((sign) => ({ ID: idOf(`sign ${sign.texts[0]}`), name: textOf(sign, culture), type: sign.rest[0]! })),
  }))
}

function makeProtocols(culture: Culture): ProtocolGroup[] {
  // The first section lists the groups whatever its heading says, so it must stay at the top of
  // the file. The sections after it are protocols, headed "Key > name", and join the group whose
  // key stands before the arrow.
  const [[, groups], ...protocols] = [...readSections('protocols.txt')] as [[string, string[]], ...[string, string[]][]]
  return groups.map((line) => {
    // A fifth field, columns[3] once the key is taken off, is the group's own ID. Shorter lines
    // get one derived from the key.
    const [Key, ...columns] = line.split(' | ')
    return {
      ID: columns[3] ?? idOf(`protocols ${Key}`),
      Key: Key!,
      Name: textOf(readRow(columns.join('|')), culture),
      Protocols: protocols.filter(([heading]) => heading.startsWith(`${Key} > `)).map(([heading, steps]) => ({
        ID: idOf(`protocol ${heading}`),
        Name: textOf(readRow(heading.split(' > ')[1]!), culture),
        IsArchived: false,
        WithdrawalMeat: '',
        WithdrawalMilk: '',
        Steps: steps.map((step, index) => makeStep(step, `${heading}/${index}`, index, culture)),
      })),
    }
  })
}

/** "7 0 Cloprostenol 2 ml": day, hour, what, dose and unit. */
function makeStep(line: string, key: string, index: number, culture: Culture): ProtocolStep {
  // Dose and unit are anchored to the end of the line, so the name may contain spaces and numbers:
  // "0 12 Some drug 5 2 ml" gives the name "Some drug 5", dose 2 and unit "ml".
  const [, days, hours, name, dose, unit] = /^(\d+) (\d+) (.+) ([\d.]+) (\S+)$/.exec(line) ?? []
  if (!name || !unit) throw new Error(`Not a protocol step: ${line}`)
  // The file writes units by their first text, so the row is found by that and its place then
  // picks the translated unit. This needs rowsOf and listOf to keep the same order. An unknown
  // unit gives -1 and the next line throws.
  const unitIndex = rowsOf('Billing.Units').findIndex((row) => row.texts[0] === unit)
  const { ID: UnitID, Name: Unit } = listOf('Billing.Units', culture)[unitIndex]!
  // Stands in when productStep finds no product by this name: the step is then a service with no
  // route or withdrawal times.
  const service = { StandardServiceID: serviceID(name), Name: say(name, culture), Route: '', RouteID: '', WithdrawalMeat: '', WithdrawalMilk: '' }
  return {
    ID: idOf(`step ${key}`),
    Days: Number(days),
    Hours: Number(hours),
    ...(productStep(name, culture) ?? service),
    Volume: Number(dose),
    Unit,
    UnitID,
    Dispensed: null,
    StepApplicationNo: index + 1,
    PackSize: null,
    IsCascadeWithdrawal: false,
  }
}

function makeLaboratory(culture: Culture): Pick<LabTestSection, 'Samples' | 'Categories' | 'Packages'> {
  const file = readSections('laboratory.txt')
  const Categories: LabTestSection['Categories'] = []
  // Keyed by a test's first text, not its translation, because packages refer to tests that way.
  // It must be filled before the packages are read.
  const tests = new Map<string, { Category: string; Test: string }>()
  const named = (row: Row): Named => ({ ID: row.rest[0] ?? idOf(`laboratory ${row.texts[0]}`), Name: textOf(row, culture) })
  const split = (line: string): [Row, string] => {
    const [names, contents] = line.split(' > ')
    return [readRow(names!), contents!]
  }
  for (const line of file.get('Categories')!) {
    const row = readRow(line.replace(/^- /, ''))
    if (!line.startsWith('- ')) {
      Categories.push({ ...named(row), Tests: [] })
      continue
    }
    // Test lines belong to the latest category above them, so the file must open with a category
    // line.
    const category = Categories.at(-1)!
    category.Tests.push(named(row))
    tests.set(row.texts[0]!, { Category: category.ID, Test: named(row).ID })
  }
  // Samples name their categories, which are looked up by derived ID. A category used here must
  // therefore have no ID of its own in the file.
  const samples = file.get('Samples')!.map(split)
  return {
    Categories,
    Samples: samples.map(([row, contents]) => ({
      ...named(row),
      Categories: contents.split(', ').map((name) => Categories.find((category) => category.ID === idOf(`laboratory ${name}`))!).map(({ ID, Name }) => ({
        ID,
        Name,
      })),
    })),
    Packages: file.get('Packages')!.map(split).map(([row, contents]) => {
      // "Blood: A, B; Milk: C" becomes three entries, two with the ID of Blood and one with that
      // of Milk.
      const testsOf = (line: string): LabPackage['Tests'] => {
        const [sample, names] = line.split(': ') as [string, string]
        return names.split(', ').map((name) => ({ Sample: idOf(`laboratory ${sample}`), ...tests.get(name)! }))
      }
      const item: LabPackage = { ...named(row), Private: false, Tests: contents.split('; ').flatMap(testsOf) }
      // Packages are handed over as JSON text, so whoever reads them has to parse each one.
      return JSON.stringify(item)
    }),
  }
}
