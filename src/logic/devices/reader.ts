import { reactive, watch } from 'vue'
import { toast } from '@/core/dialogs'
import { tryAddBreadcrumb } from '@/core/errors'
import { format, res } from '@/core/texts'
import { isStoreBlocked } from '@/data/store'
import { registerSettings } from '@/data/user/settings'
import { platform } from '@/platform'
import { watchKeyboard } from './keyboard'
import { NoAnswer, type Link } from './link'
import { addDevice, choosePort, closeLink, keepPort, linkAgain, linkTo } from './ports'
import { tellTag } from './tags'

/** The reader that is chosen; an older version gave it another name. */
interface ChosenReader {
  DefaultConfig: { name: string } | null
  DefaultWandConfig?: object | null
}

const own = registerSettings(() => ({ Wand: { DefaultConfig: null } as ChosenReader }))

export const reader = reactive({ isLinked: false, isLinking: false })
let link: Link | null = null
/** The user has ended the link, and wants no other until they choose one. */
let isOff = false

const isChosen = (): boolean => !!(own.now.Wand.DefaultConfig ?? own.now.Wand.DefaultWandConfig)

/** Older reads that the reader still keeps would come as new ones. */
async function clearSession(now: Link): Promise<boolean> {
  const [, session] = /OK\((\d+)\)/.exec(await now.ask('get_current\r\n', (answer) => /^OK[^\n]*\n/m.test(answer))) ?? []
  if (!session) throw new NoAnswer(res.TheDeviceDoesNotAnswer)
  await now.ask(`clear_session ${session}\r\n`, (answer) => /^(OK|ERR)[^\n]*\n/m.test(answer))
  return true
}

const device = addDevice(clearSession)

/** An answer that comes late is no tag. */
function hear(line: string): void {
  tryAddBreadcrumb('Wand', line)
  if (!/^(OK|ERR)\b/.test(line)) tellTag(line)
}

function use(now: Link): void {
  link = now
  reader.isLinked = true
  now.onLine = hear
  void now.lost.then(() => {
    if (link === now) toast.warning(res.TheWandIsOutOfReachItConnectsAgainByItself)
    void drop(now)
  })
}

async function drop(one: Link | null): Promise<void> {
  if (one === link) {
    link = null
    reader.isLinked = false
  }
  await closeLink(one)
}

async function linking(work: () => Promise<void>): Promise<void> {
  reader.isLinking = true
  try {
    await work()
  } finally {
    reader.isLinking = false
  }
}

async function connect(port: SerialPort): Promise<void> {
  const now = await linkTo(port)
  try {
    await clearSession(now)
  } catch (failure) {
    await closeLink(now)
    throw failure
  }
  keepPort(device, port)
  use(now)
  await own.change({ Wand: { DefaultConfig: { name: '' } } })
}

function offerAgain(port: SerialPort, failure: unknown): void {
  toast.offer(format(res.FailedToConnectToFORMATO0FORMATCErrorFORMATO1FORMATC, res.Wand, (failure as Error).message), {
    label: res.Connect,
    go: () => void tryToConnect(port),
  })
}

async function tryToConnect(port: SerialPort): Promise<void> {
  isOff = false
  try {
    await linking(() => connect(port))
  } catch (failure) {
    tryAddBreadcrumb('Wand Connection Error', String(failure))
    offerAgain(port, failure)
  }
}

/** Right after a tap. */
export async function chooseReader(): Promise<void> {
  const port = await choosePort()
  if (!port) return
  await drop(link)
  await tryToConnect(port)
}

export async function disconnectReader(): Promise<void> {
  isOff = true
  await drop(link)
}

/** Links to the chosen reader wherever it may be back. Out of reach, it stays so in silence. */
export async function findReader(): Promise<void> {
  if (!platform.serial || !isChosen() || isOff || reader.isLinked || reader.isLinking || isStoreBlocked()) return
  await linking(async () => {
    const found = await linkAgain(device)
    if (found) use(found)
  }).catch((failure: unknown) => {
    tryAddBreadcrumb('Wand Connection Error', String(failure))
    if (device.port && failure instanceof NoAnswer) offerAgain(device.port, failure)
  })
}

/** From the start on. The user's settings say whether there is a reader. */
export function listenToReaders(): void {
  watchKeyboard()
  if (!platform.serial) return
  watch(isChosen, () => void findReader())
  platform.on('resume', () => void findReader())
  platform.serial.addEventListener('connect', () => void findReader())
}
