import { reactive } from 'vue'
import { choose } from '@/core/dialogs'
import { PlatformError, RecordError } from '@/core/errors'
import { during, fullScreenProgress } from '@/core/progress'
import { hasText, res, type TextKey } from '@/core/texts'
import { padLeft, pause } from '@/core/values'
import { registerSettings } from '@/data/user/settings'
import { platform } from '@/platform'
import { deviceDialog } from './dialogs'
import { NoAnswer, outOfReach, patience, within, type Link } from './link'
import { addDevice, choosePort, closeLink, forgetPort, keepPort, linkAgain, linkTo } from './ports'
import { isWholeStatus, readStatus } from './status'
import { labelWidth, ZplLabelTemplate } from './zpl'

const usual = { DefaultConfig: null as { name: string } | null, PrintSpeed: '5', PrintDarkness: '25', HasUnsavedPrintSettings: false }
const own = registerSettings(() => ({ LabelPrinter: usual as Partial<typeof usual> }))

/** The printer that was chosen, and how it prints. */
export const printerSettings = (): typeof usual => ({ ...usual, ...own.now.LabelPrinter })
const change = (fields: Partial<typeof usual>): Promise<void> => own.change({ LabelPrinter: { ...printerSettings(), ...fields } })

/** What the printer has said of itself. */
export const printer = reactive({
  isLinked: false,
  name: '',
  information: [] as string[],
  errors: [] as readonly TextKey[],
  media: '',
})
let link: Link | null = null

// ---------------------------------------------------------------- what one says to it

const quoted = /"([^"]*)"/
const read = async (now: Link, name: string): Promise<string> => quoted.exec(await now.ask(`! U1 getvar "${name}"\n`, (text) => quoted.test(text)))![1]!
const set = (now: Link, name: string, value: string): Promise<void> => now.send(`! U1 setvar "${name}" "${value}"\n`)

const isNamed = (name: string | undefined) => async (now: Link): Promise<boolean> => (await read(now, 'device.friendly_name')) === name
const device = addDevice(isNamed(undefined))

async function speakZpl(now: Link): Promise<string> {
  const before = await read(now, 'device.languages')
  if (before.includes('zpl')) return before
  await set(now, 'device.languages', 'zpl')
  const after = await read(now, 'device.languages')
  if (!after.includes('zpl')) throw new PlatformError(res.CouldNotChangeDeviceLanguage)
  return after
}

async function applySettings(now: Link, speed: string, darkness: string): Promise<void> {
  await set(now, 'media.speed', speed)
  await now.send(`^XA~SD${padLeft(darkness, 2)}^JUS^XZ\n`)
  // Some printers round it.
  const real = Number(await read(now, 'media.speed'))
  if (![Math.floor(real), Math.ceil(real)].includes(Number(speed))) throw new PlatformError(res.CouldNotSetSpeeddarkness)
}

async function readMedia(now: Link): Promise<void> {
  const type = await read(now, 'media.type')
  printer.media = type.includes('journal') ? type : await read(now, 'media.sense_mode')
}

/** A paused printer goes on. Gives how many labels it still has to print. */
async function check(now: Link): Promise<number> {
  const ask = async () => readStatus(await now.ask('~HS\n', isWholeStatus))
  let status = await ask()
  if (status.isPaused) {
    await now.send('~PS\n')
    status = await ask()
  }
  printer.errors = status.errors
  return status.waiting
}

async function storeTemplate(now: Link): Promise<void> {
  try {
    await now.send(`! U1 do "file.delete" "E:${ZplLabelTemplate.TemplateName}"\n`)
    await now.send(ZplLabelTemplate.Template)
  } catch {
    throw new PlatformError(res.CouldNotStoreTemplate)
  }
}

/** Brings a printer into the state that our labels need. Gives its name. */
async function setUp(now: Link): Promise<string> {
  const { PrintSpeed, PrintDarkness } = printerSettings()
  const name = await read(now, 'device.friendly_name')
  const language = await speakZpl(now)
  printer.information = [`${res.FriendlyName}: ${name}`, `${res.PrinterLanguage}: ${language}`]
  await set(now, 'ezpl.print_width', String(labelWidth))
  await applySettings(now, PrintSpeed, PrintDarkness)
  await check(now)
  await readMedia(now)
  await storeTemplate(now)
  return name
}

// ---------------------------------------------------------------- the link

/** Only a printer that could be set up is the chosen one. */
async function begin(now: Link): Promise<Link> {
  try {
    const name = await setUp(now)
    link = now
    Object.assign(printer, { name, isLinked: true })
    void now.lost.then(() => drop(now))
    await change({ DefaultConfig: { name } })
    return now
  } catch (failure) {
    await drop(now)
    throw failure
  }
}

async function drop(one: Link | null): Promise<void> {
  if (one === link) {
    link = null
    printer.isLinked = false
  }
  await closeLink(one)
}

/** It may have been switched off and on since. Both attempts have the time of one: nothing else can be done meanwhile. */
async function renew(before: Link): Promise<Link | null> {
  let isLate = false
  const search = check(before).then(() => before, async () => {
    await drop(before)
    return isLate ? null : linkAgain(device)
  })
  try {
    return await within(patience.connect, search, outOfReach)
  } catch (failure) {
    isLate = true
    void search.then((found) => found === link ? undefined : closeLink(found)).catch(() => {})
    throw failure
  }
}

/** Links to the chosen printer, if there is no link yet. Null when the browser doesn't allow it any more. */
async function reach(): Promise<Link | null> {
  device.isIt = isNamed(printerSettings().DefaultConfig?.name)
  const found = await (link ? renew(link) : linkAgain(device))
  return found && found !== link ? begin(found) : found
}

/** Tells what went wrong, once the screen is free again. */
async function busy(work: () => Promise<unknown>): Promise<void> {
  fullScreenProgress(true, 'printer')
  try {
    await work()
  } catch (failure) {
    RecordError(failure)
    fullScreenProgress(false, 'printer')
    await tell(failure)
  } finally {
    fullScreenProgress(false, 'printer')
  }
}

async function tell(failure: unknown): Promise<void> {
  const { message } = failure as Error
  const text = message === res.TheDeviceDoesNotAnswer
    ? res.DidNotReceiveTheExpectedResponseFromTheDeviceEnsureYouAreConnectingToACompatablePrinterAndItsInRange
    : message
  if ((await choose(text, [res.OK, res.Settings])) === 1) deviceDialog.value = 'printer'
}

async function withPrinter(work: (now: Link) => Promise<unknown>): Promise<void> {
  const now = await reach()
  if (now) await work(now)
  else deviceDialog.value = 'printer'
}

// ---------------------------------------------------------------- what the user does

/** Right after a tap. */
export async function choosePrinter(): Promise<void> {
  const port = await choosePort()
  if (!port) return
  await busy(async () => {
    await drop(link)
    await begin(await linkTo(port))
    keepPort(device, port)
  })
}

export const refreshPrinter = (): Promise<void> => busy(() => withPrinter(readMedia))

export const disconnectPrinter = (): Promise<void> => drop(link)

export async function removePrinter(): Promise<void> {
  device.isIt = isNamed(printerSettings().DefaultConfig?.name)
  await drop(link)
  // The next one begins as every printer does.
  await change(usual)
  await forgetPort(device)
}

export const savePrintSettings = (PrintSpeed: string, PrintDarkness: string): Promise<void> =>
  busy(() =>
    withPrinter(async (now) => {
      await applySettings(now, PrintSpeed, PrintDarkness)
      await change({ PrintSpeed, PrintDarkness })
    })
  )

/** The labels are told apart by a bar on their back. The printer starts anew after that. */
export const senseBars = (): Promise<void> =>
  busy(() =>
    withPrinter(async (now) => {
      await now.send('! U1 setvar "media.type" "label"\r\n! U1 setvar "media.sense_mode" "bar"\r\n~jc^xa^jus^xz\r\n')
      await readMedia(now)
      if (!printer.media.includes('bar')) throw new PlatformError(res.CouldntChangeMediaType)
      await now.send('~JR\r\n')
      await drop(now)
      await reachAgain()
    })
  )

async function reachAgain(): Promise<void> {
  const end = Date.now() + 50_000
  while (Date.now() < end) {
    await pause(6000)
    if (await reach().catch(() => null)) return
  }
  throw new PlatformError(res.CouldNotReconnect)
}

export const mediaName = (): string => (hasText(printer.media) ? res[printer.media] : printer.media)

// ---------------------------------------------------------------- printing

const errorText = (): string => printer.errors.map((error) => res[error]).join('\n')

function refuseErrors(): void {
  if (printer.errors.length) throw new PlatformError(errorText())
}

/** For a label. Twenty at the lowest speed take longer than anybody would wait for one. */
const longest = 30_000

/** While its memory is full, a printer hears no question. */
function stillBusy(failure: unknown): number {
  if (failure instanceof NoAnswer) return Infinity
  throw failure
}

/** Waits until it has nothing more to print, or can't go on. */
async function untilStopped(now: Link): Promise<void> {
  let [fewest, since] = [Infinity, Date.now()]
  for (;;) {
    const waiting = await check(now).catch(stillBusy)
    if (!waiting || printer.errors.length) return
    if (waiting < fewest) [fewest, since] = [waiting, Date.now()]
    if (Date.now() - since > longest) throw new PlatformError(res.TimedOutWaitingForPrinterToConfirmPrintJobWasASuccess)
    await pause(500)
  }
}

/** The screen is free for the answer. */
async function askToGoOn(): Promise<boolean> {
  fullScreenProgress(false, 'printer')
  try {
    return (await choose(errorText(), [res.GoOnPrinting, res.Cancel])) === 0
  } finally {
    fullScreenProgress(true, 'printer')
  }
}

/** A printer that runs out of paper keeps the labels that are left. Sent once more, those before them would come twice. */
async function printWhole(now: Link, labels: string): Promise<void> {
  await during(res.Printing, () => now.send(labels).then(() => untilStopped(now)))
  while (printer.errors.length) {
    if (!(await askToGoOn())) return now.send('~JA\n')
    await during(res.Printing, () => untilStopped(now))
  }
}

/** Without a chosen printer, its dialog opens and nothing is sent. */
export async function print(labels: string): Promise<void> {
  if (!platform.serial || !printerSettings().DefaultConfig) return void (deviceDialog.value = 'printer')
  await busy(async () => {
    try {
      await withPrinter(async (now) => {
        refuseErrors()
        await printWhole(now, labels)
      })
    } finally {
      // Nobody waits for a device that is out of reach.
      void drop(link)
    }
  })
}
