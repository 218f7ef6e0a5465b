/*
 * Builds the entries of the main menu: one list for a session with isBrisvo set, another for the
 * rest. Each call of screens makes them anew from the present session and screen, then drops those
 * that can't be reached or whose module is off. Counts and openers are functions, so building the
 * list neither reads a number nor opens anything.
 */
import {
  symRoundedBiotech,
  symRoundedCalendarMonth,
  symRoundedCottage,
  symRoundedDescription,
  symRoundedFence,
  symRoundedGrass,
  symRoundedGroups,
  symRoundedMedication,
  symRoundedNotifications,
  symRoundedPets,
  symRoundedPrescriptions,
  symRoundedScience,
} from '@quasar/extras/material-symbols-rounded'
import { hasRoute } from '@/core/routing'
import { isPhone } from '@/core/screen'
import { isOn, session } from '@/core/session'
import type { TextKey } from '@/core/texts'
import { openGroups } from '@/logic/clients/groups'
import { openLabTests } from '@/logic/tasks/enterData'
import { TamselClient } from '@/models/clients/current'
import { groups } from '@/models/clients/groups'
import { purchases } from '@/models/farm/cupboard'
import { viewModel } from '@/models/user/TaskManager'
import { solutions } from '@/static/modules'

/** A screen that the main menu leads to. */
export interface Screen {
  label: TextKey
  icon: string
  /**
   * Without open, the entry stays only if hasRoute finds this hash. With open the route isn't
   * checked, which is why AnimalGroups can leave it empty.
   */
  hash: string
  /** Shows it over the present screen instead. */
  open?: () => Promise<void>
  /** How many wait there; nothing shows for none. */
  count?: () => number
  /** The feature that has to be on. */
  module?: number
}

/**
 * Four of these hang on the one Alerts module: when it is off, at most Tasks and Clients are left.
 */
const vet = (): Screen[] => [
  { label: 'Tasks', icon: symRoundedCalendarMonth, hash: '#TaskManager', count: () => viewModel.UncompletedTasks },
  { label: 'Clients', icon: symRoundedGroups, hash: '#Clients', count: () => viewModel.Clients },
  { label: 'Alerts', icon: symRoundedNotifications, hash: '#AlertAlerts', count: () => viewModel._Alerts.AlertAlerts, module: solutions.Alerts },
  { label: 'LabResults', icon: symRoundedScience, hash: '#LabResults', count: () => viewModel._Alerts.Labs, module: solutions.Alerts },
  { label: 'Documents', icon: symRoundedDescription, hash: '#Documents', count: () => viewModel._Alerts.Documents, module: solutions.Alerts },
  { label: 'Prescriptions', icon: symRoundedPrescriptions, hash: '#Prescriptions', count: () => viewModel._Alerts.Pres, module: solutions.Alerts },
]

/**
 * Events leads to the same route and count as Tasks does for the vet. Entries without a module,
 * here Events and FarmDetails, depend on their route alone. With Animals as the one module that is
 * on, the menu shows Events, Animals and FarmDetails, in this order, if their routes exist.
 */
const farm = (): Screen[] => [
  { label: 'Events', icon: symRoundedCalendarMonth, hash: '#TaskManager', count: () => viewModel.UncompletedTasks },
  {
    label: 'Alerts',
    icon: symRoundedNotifications,
    hash: isPhone() ? '#AlertsAll' : '#Alerts',
    // Another counter than the vet's entry of the same label, which reads AlertAlerts.
    count: () => viewModel._Alerts.Alerts,
    module: solutions.Alerts,
  },
  { label: 'Documents', icon: symRoundedDescription, hash: '#Documents', count: () => viewModel._Alerts.Documents, module: solutions.Alerts },
  { label: 'Animals', icon: symRoundedPets, hash: '#Animals', count: () => viewModel.TamselAnimals, module: solutions.Animals },
  { label: 'AnimalGroups', icon: symRoundedFence, hash: '', open: openGroups, count: () => groups.value.length, module: solutions.ManagementGroups },
  { label: 'FarmDetails', icon: symRoundedCottage, hash: '#ClientActions' },
  { label: 'MedicineCupboard', icon: symRoundedMedication, hash: '#Meds', count: () => purchases.records.value.length, module: solutions.MedicineCupboard },
  { label: 'LabSubmissions', icon: symRoundedBiotech, hash: '#LabCase', open: () => openLabTests(TamselClient.value), module: solutions.LabTests },
  { label: 'FeedStore', icon: symRoundedGrass, hash: '#Feed', module: solutions.FeedStore },
]

/** The screens that the user may open, in the order of the menu. */
export const screens = (): Screen[] =>
  (session.isBrisvo ? vet() : farm()).filter(({ hash, open, module }) => (open || hasRoute(hash)) && (module === undefined || isOn(module)))
