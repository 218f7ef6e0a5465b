/*
 * Takes the printer and the reader from being chosen through printing, reading and loss, against
 * played serial ports and a faked clock. Each test starts with fresh devices and settings. What
 * the user is asked or shown gathers in `told`, and the settings as last written in `row`, from
 * which a restart takes them up again. Work that waits for a timer has to go through `after`, as
 * nothing else moves the clock. The links are closed after each test while that clock still runs.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { speaker } from '@/core/dialogs'
import { progress } from '@/core/progress'
import { _setRes, res } from '@/core/texts'
import { connection } from '@/data/statements'
import { SettingsModel, settings, useSettings } from '@/data/user/settings'
import { usePlatform } from '@/platform'
import { scriptedPlatform } from '@/platform/scripted'
import { deviceDialog } from './dialogs'
import { playDevices, type PlayedDevices } from './played'
import { choosePrinter, disconnectPrinter, print, printer, printerSettings, removePrinter, savePrintSettings, senseBars } from './printer'
import { chooseReader, disconnectReader, findReader, reader } from './reader'
import { takeTags } from './tags'

const label = '^XA\r\n^XFE:BRISVOLB03.ZPL^FS\r\n^PQ1\r\n^XZ\r\n'
let devices: PlayedDevices
let told: string[]
let row = ''

/** As long as anybody would wait. */
async function after(work: Promise<unknown>, time = 60_000): Promise<void> {
  // The clock moves before the work is awaited: the other way round, work that waits for a timer
  // would never end. The time must therefore cover all of its waits.
  await vi.advanceTimersByTimeAsync(time)
  await work
}

/** The same user on the same device, with everything in memory gone. */
async function restart(): Promise<void> {
  // The old links must end first, as the modules would otherwise go on talking to ports that are
  // about to be replaced.
  await after(Promise.all([disconnectPrinter(), disconnectReader()]))
  // Played without a memory, new ports are not allowed. A browser remembers its permissions over a
  // restart, so they are carried over by hand.
  const { isAllowed: printerIs } = devices.printer.port
  const { isAllowed: readerIs } = devices.reader.port
  devices = playDevices()
  Object.assign(devices.printer.port, { isAllowed: printerIs })
  Object.assign(devices.reader.port, { isAllowed: readerIs })
  usePlatform(scriptedPlatform({ serial: devices.serial }))
  // The settings come back from the text that was last written, so a test sees just what has
  // really been saved.
  useSettings(new SettingsModel(JSON.parse(row) as object))
}

beforeEach(async () => {
  vi.spyOn(console, 'debug').mockImplementation(() => {})
  vi.useFakeTimers()
  devices = playDevices()
  usePlatform(scriptedPlatform({ serial: devices.serial }))
  await _setRes('en')
  // The second parameter of the first statement is taken for the settings as JSON. A change to how
  // they are stored has to be followed here.
  connection.write = async ([statement]) => void (row = String(statement!.params[1]))
  useSettings(new SettingsModel())
  deviceDialog.value = null
  told = []
  // Questions and toasts share one list in the order they come. The answer 0 stands for the first
  // button.
  speaker.ask = async (text) => (told.push(text), 0)
  speaker.toast = (_kind, text) => void told.push(text)
})

afterEach(async () => {
  // This needs the faked clock, so the real timers come back only afterwards.
  await after(Promise.all([disconnectPrinter(), disconnectReader()]))
  vi.useRealTimers()
})

it('opens its dialog before a printer is chosen, sets the chosen one up, and prints at once after a restart', async () => {
  await print(label)
  expect([deviceDialog.value, devices.printer.heard]).toEqual(['printer', ''])

  // Starts in the wrong language, so that the setup has something to change.
  devices.printer.values['device.languages'] = 'line_print'
  await after(choosePrinter())
  expect(devices.printer.values).toMatchObject({ 'device.languages': 'zpl', 'ezpl.print_width': '576', 'media.speed': '5' })
  expect([devices.printer.heard.includes('~SD25'), devices.printer.format, printer.name, told]).toEqual([true, 'BRISVOLB03.ZPL', 'XXRAJ 1234', []])

  await restart()
  // The status now comes in three parts, which have to be put together before it can be read.
  devices.printer.pieces = 3
  devices.printer.isPaused = true
  await after(print(label))
  expect([devices.printer.labels.length, told, devices.printer.port.readable]).toEqual([1, [], null])

  deviceDialog.value = null
  // The port drops out of `getPorts`, though the settings still name the printer. That has to lead
  // to the dialog and not to an error.
  devices.printer.port.isAllowed = false
  await after(print(label))
  expect([deviceDialog.value, told], 'the browser doesn’t allow it any more').toEqual(['printer', []])
  devices.printer.port.isAllowed = true
  await after(removePrinter())
  expect([printerSettings().DefaultConfig, devices.printer.port.isAllowed]).toEqual([null, false])
})

// Each row holds the case, the change to the printer, the key of the expected text (empty for
// none) and whether all three labels arrive. A speed of 5 may come back as 5.6, but not as 6.2.
// The printer that never gets done has taken its labels, and is complained about all the same.
it.each<[string, (now: PlayedDevices['printer']) => void, string, boolean]>([
  ['rounds the speed to another one', (now) => (now.answers['media.speed'] = '6.2'), 'CouldNotSetSpeeddarkness', false],
  ['rounds it a little', (now) => (now.answers['media.speed'] = '5.6'), '', true],
  ['keeps another language', (now) => (now.answers['device.languages'] = 'line_print'), 'CouldNotChangeDeviceLanguage', false],
  ['has no paper', (now) => (now.isPaperOut = true), 'OutOfPaper', false],
  ['takes nothing more', (now) => (now.port.isStuck = true), 'CouldNotConnectToDeviceCheckItsOnAndInRange', false],
  ['needs 20 s for each label', (now) => (now.seconds = 20), '', true],
  ['never gets done', (now) => (now.seconds = 40), 'TimedOutWaitingForPrinterToConfirmPrintJobWasASuccess', true],
  ['was given another name', (now) => (now.answers['device.friendly_name'] = 'another'), '', false],
  ['is switched off', (now) => now.port.reach(false), 'CouldNotConnectToDeviceCheckItsOnAndInRange', false],
])('a printer that %s', async (_what, change, problem, prints) => {
  await after(choosePrinter())
  // The printer changes while nobody is connected, so printing has to find out by itself.
  await after(disconnectPrinter())
  change(devices.printer)
  // At 20 s each, three labels are through 60 s after they were sent; at 40 s it would take 120 s,
  // and printing must have given up by then.
  await after(print([label, label, label].join('\r\n')), 120_000)
  expect([told, devices.printer.labels.length === 3]).toEqual([problem ? [res[problem as keyof typeof res]] : [], prints])
  expect([devices.printer.port.readable, progress.blocked.value], 'link and screen are free').toEqual([null, false])
})

it('keeps nobody for more than 15 s once it is out of reach, and leaves the next printer nothing of its settings', async () => {
  await after(choosePrinter())
  await after(savePrintSettings('3', '30'))
  devices.printer.port.isStuck = true
  const printing = print(label)
  // Just over the 15 s that a write may take. Nothing is awaited but the clock, as the printing
  // itself may still be closing its link.
  await after(Promise.resolve(), 15_100)
  expect([told, progress.blocked.value]).toEqual([[res.CouldNotConnectToDeviceCheckItsOnAndInRange], false])
  await after(printing)

  devices.printer.port.isStuck = false
  await after(removePrinter())
  await after(choosePrinter())
  // `heard` only grows, so a later position means sent later: the default darkness 25 has followed
  // the 30 of the printer before.
  expect([devices.printer.values['media.speed'], devices.printer.heard.lastIndexOf('~SD25') > devices.printer.heard.lastIndexOf('~SD30')]).toEqual(['5', true])
})

it('goes on with the labels that are left once there is paper, or forgets them, and sends none twice', async () => {
  await after(choosePrinter())
  devices.printer.seconds = 20
  // The order matters: `heard` is never emptied, so the round that cancels, and with it sends ~JA,
  // has to be the last.
  for (const answer of [0, 1]) {
    const printing = print([label, label, label].join('\r\n'))
    // With 20 s for each label, one is through after 25 s and two still wait when the paper runs
    // out.
    await after(Promise.resolve(), 25_000)
    devices.printer.isPaperOut = true
    speaker.ask = async (text, buttons) => {
      told.push(text, ...buttons)
      devices.printer.isPaperOut = false
      return answer
    }
    await after(printing)
    // Three labels in either round: going on sends none again. The splices empty both lists for
    // the next round.
    expect([told.splice(0), devices.printer.labels.splice(0).length, devices.printer.heard.includes('~JA')]).toEqual([
      [res.OutOfPaper, res.GoOnPrinting, res.Cancel],
      3,
      !!answer,
    ])
    expect([devices.printer.port.readable, progress.blocked.value]).toEqual([null, false])
  }
})

it('is no chosen printer that could not be set up', async () => {
  devices.printer.answers['media.speed'] = '6.2'
  await after(choosePrinter())
  expect([told, printerSettings().DefaultConfig, devices.printer.port.readable]).toEqual([[res.CouldNotSetSpeeddarkness], null, null])
})

it('keeps other settings, and comes back by itself once it senses bars', async () => {
  await after(choosePrinter())
  await after(savePrintSettings('3', '30'))
  // The played printer drops its link and returns when it hears ~JR, so the module has to connect
  // again and send its settings anew.
  await after(senseBars())
  expect([printer.media, printer.isLinked, told]).toEqual(['bar', true, []])
  expect([devices.printer.values['media.speed'], devices.printer.heard.lastIndexOf('~SD30') > devices.printer.heard.indexOf('~JR')]).toEqual(['3', true])
})

it('reads tags, the same one twice too, beside a printer and after it was out of reach', async () => {
  const tags: string[] = []
  const end = takeTags({ isReady: () => true, take: (tag) => void tags.push(tag) })
  devices.choose = () => 'reader'
  devices.reader.isSilent = true
  // The port opens but no answer comes. 5600 ms is just past the 5500 ms that a question may wait.
  await after(chooseReader(), 5600)
  expect([told.length, reader.isLinked]).toEqual([1, false])

  devices.reader.isSilent = false
  await after(chooseReader())
  devices.choose = () => 'printer'
  await after(choosePrinter())
  await after(print(label))
  // Blanks around a tag are cut off. OK(12) answers no question here, so it arrives as a line like
  // the tags, and must not be taken for one.
  for (const line of ['826000000000001', ' 826000000000001 ', 'OK(12)']) await after(devices.reader.read(line), 10)
  expect(tags).toEqual(['826000000000001', '826000000000001'])

  devices.reader.port.reach(false)
  await after(findReader())
  expect(reader.isLinked).toBe(false)
  devices.reader.port.reach(true)
  await after(findReader())
  await after(devices.reader.read('826000000000002'), 10)
  expect(tags.at(-1)).toBe('826000000000002')

  devices.reader.port.reach(false)
  await after(Promise.resolve(), 10)
  // The browser knows its ports no more by the same objects.
  devices = playDevices()
  // Both ports are allowed and neither has been used, so the reader has to be found among them by
  // what it answers.
  for (const { port } of [devices.reader, devices.printer]) port.allow()
  usePlatform(scriptedPlatform({ serial: devices.serial }))
  devices.reader.isSilent = true
  await after(findReader())
  devices.reader.isSilent = false
  await after(findReader())
  expect(reader.isLinked, 'it was too slow at first').toBe(true)
  expect(JSON.parse(settings._JSONify())).toMatchObject({ Wand: { DefaultConfig: { name: '' } }, LabelPrinter: { DefaultConfig: { name: 'XXRAJ 1234' } } })
  end()
})
