import { defineAsyncComponent, type Component } from 'vue'
import type { AlertModel } from '@/models/alerts/AlertModel'
import type { AlertKind } from '@/static/alertKinds'
import type { Step } from '@/ui/FooterBar.vue'

/** What the content of an item exposes: the steps that lead on from it, in reach of the thumb. */
export interface AlertContent {
  next?: Step
  others?: readonly Step[]
}

/**
 * What shows of an item between its facts and its steps, by its kind. Each gets the item as `alert`, and may ask for its client
 * by `attach`.
 */
export const alertContents: Readonly<Record<AlertKind['flag'], Component<{ alert: AlertModel }>>> = {
  IsAlert: defineAsyncComponent(() => import('./contents/HerdAlert.vue')),
  IsLabResult: defineAsyncComponent(() => import('./contents/LabResult.vue')),
  IsPrescription: defineAsyncComponent(() => import('./contents/Prescription.vue')),
  IsOpportunity: defineAsyncComponent(() => import('./contents/Opportunity.vue')),
  IsTreatment: defineAsyncComponent(() => import('./contents/TreatmentList.vue')),
  IsDocument: defineAsyncComponent(() => import('./contents/Document.vue')),
}
