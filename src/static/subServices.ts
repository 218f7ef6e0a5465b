import type { Texts } from '@/core/texts'

/** What the practice knows by an ID, and reads in its own language. */
export interface Service {
  ID: string
  text: (texts: Texts) => string
}

const preventative: Service = { ID: '064B7486-4B26-4062-4DA6-B348B69A7356', text: (texts) => texts.Preventative }
const therapeutic: Service = { ID: 'B5D171E2-09CE-4F8F-699D-55C27C300BB9', text: (texts) => texts.Therapeutic }
const preventativeTrim: Service = { ID: '434B3223-0600-47AA-B0B8-CE2723D71F4F', text: (texts) => texts.PreventativeTrim }
/** By their number, from one on. */
const feet: readonly Service[] = [
  '897AF1E4-8D3A-4435-DA77-D5EB41C30366',
  '148D4956-1D68-4DD6-187E-9B31D875B5CC',
  '5DCAEB1C-475F-4242-EB7D-26AB81CFDDED',
  'C7EAC760-EFF0-49F7-4135-F333BA7AB54D',
].map((ID, place) => ({ ID, text: (texts) => `${place + 1} ${place ? texts.Feet : texts.Foot}` }))

const totalFeet: Service = { ID: '147EB876-6D15-4952-8263-890314D38E27', text: (texts) => texts.TotalFeet }
const dataRecorded: Service = { ID: '24C710E3-08D8-4A70-FE88-D00F181C6BC2', text: (texts) => texts.DataRecorded }
const treatments: Service = { ID: '0739D378-5786-409A-EBA0-EFF82904EF92', text: (texts) => texts.Treatments }

/** Of what the recording of claws consists. */
export const clawServices = { totalFeet, dataRecorded, treatments, preventative, therapeutic, preventativeTrim, feet } as const

/** In the order in which a delivery note lists them. */
export const orderedServices: readonly Service[] = [totalFeet, dataRecorded, treatments, preventative, therapeutic, ...feet, preventativeTrim]
