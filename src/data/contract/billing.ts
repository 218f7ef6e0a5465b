import type { WallTime } from '@/core/dates'
import type { Named } from '@/core/values'
import type { VetRecord } from './libraries'

// The older billing form, as the practice gets it with a visit.

/** What was supplied, what was written for each animal, and who has signed. */
export interface BillingRecord extends Billing_Form {
  DeliveryNoteProducts: readonly DeliveryNote_Product[]
  BillingAdvice: readonly Billing_Advice[]
}

export interface Billing_Form {
  ID: string
  EventDate: WallTime
  /** A document of it has gone out. */
  IsComplete: boolean
  /** The client has the note as it is. */
  IsNoteSent: boolean
  /** Who signs the prescription. */
  AssignedVet: VetRecord | null
  /** The prescription goes along with the note. */
  ScriptAttached: boolean
  /** The prescription's number, which it keeps. */
  ScriptID: string
  /** With the words before it. */
  ScriptIDFull: string
  /** The client's sub-account to which it is charged. */
  AnimalReference: Named | null
  ClientSignature: string | null
  ClientSignatureImage: string | null
  VetSignature: string | null
  VetSignatureImage: string | null
  /** The client has signed for another quantity. */
  IsChangedSinceSigned: boolean
  /** For the practice alone. */
  DelNotePractice: string
  /** From when on the animals were last to be treated. */
  DNAEventDate: WallTime | null
  /** How many of its lines have advice. */
  NoAdviceProducts: number
  /** The practice knows these fields, and nobody fills them. */
  SubAccount: null
  DelNoteClient: ''
  ClientEmail: ''
  PracticeEmail: ''
  Prescription: null
}

/** A product or a service. */
export interface DeliveryNote_Product {
  ID: string
  Description: string
  /** Among the practice's own; the empty ID for one that is known by its name alone. */
  ProductId: string
  IsUnknown: boolean
  /** "S" a product, "P" a service. */
  IsProduct: 'S' | 'P'
  Quantity: number
  /** The name of a unit. */
  Outer: string
  BN: string
  /** "3/2026" */
  ExpDate: string
  /** Its number on the prescription, "001". */
  ScriptProductId: string
  DateAdded: WallTime
  /** It has advice. */
  Advice: boolean
  /** For whom that is. */
  Animals: readonly Billing_Animal[]
  AnimalsCSV: string
  /** The practice knows these fields, and nobody fills them: how it is given stands in its advice. */
  Dosage: ''
  UnitPackSize: ''
  Route: ''
  Withdrawal: ''
  Frequency: null
  FrequencyType: ''
  Duration: null
  DurationType: ''
  InStock: false
  ShowCourse: false
  ShowWithdrawal: false
}

/** How one animal is to be given one line. */
export interface Billing_Advice {
  ID: string
  /** The line. */
  DNID: string
  Animal: Billing_Animal
  AnimalID: string
  /** In kg, 0 while nobody knows. */
  Weight: number
  ProductId: string
  ProductDescription: string
  IsProduct: 'S' | 'P'
  IsUnknown: boolean
  Dosage: number
  Outer: string
  /** Its name. An empty one would count as a way to give it. */
  Route?: string
  Withdrawal: string
  TxFrequency: number
  FrequencyType: '' | 'Days' | 'Hours' | 'Minutes'
  TxDuration: number
  DurationType: '' | 'Weeks' | 'Days' | 'Hours'
  Advice: true
  TreatmentDate: WallTime
  Reason: string
  Level: ''
  Comment: string
  DateAdded: WallTime
  AnimalWeightText: string
  CourseText: string
}

export interface Billing_Animal {
  /** The same in all advice that was saved together. */
  BAID: string
  /** The empty ID for an unknown one. */
  UID: string
  /** The official number, or what was typed. A calf may still lack it. */
  ID: string
  ManagementID: string
  Quantity: 0
  DOB: WallTime
  Gender: string
  Weight: number
  Diagnoses: readonly never[]
  /** As the prescription names it. */
  Name: string
}
