import { watch } from 'vue'
import { isStoreBlocked } from '@/data/store'
import { platform } from '@/platform'
import { NoAnswer, openLink, type Link } from './link'

/** One of the user's devices. A port has neither a name nor an ID that outlasts a restart: the device is known by what it answers. */
export interface Device {
  /** As long as the app runs. */
  port: SerialPort | null
  /** Fails, or is false, when another one answers. */
  isIt(link: Link): Promise<boolean>
  /** Where another one has answered: nobody wants to wait for that again. */
  readonly elsewhere: Set<SerialPort>
}

const devices = new Set<Device>()

export function addDevice(isIt: Device['isIt']): Device {
  const device: Device = { port: null, isIt, elsewhere: new Set() }
  devices.add(device)
  return device
}

const links = new Set<Link>()

async function openPort(port: SerialPort): Promise<Link> {
  const link = await openLink(port)
  links.add(link)
  return link
}

export async function closeLink(link: Link | null): Promise<void> {
  if (!link) return
  links.delete(link)
  await link.close()
}

// The app goes on in another window, which wants them too.
watch(isStoreBlocked, (isBlocked) => isBlocked && links.forEach((link) => void closeLink(link)))

/** Shows the browser's own list, which only opens right after a tap. Null when the user has closed it. */
export async function choosePort(): Promise<SerialPort | null> {
  try {
    return await platform.serial!.requestPort()
  } catch (failure) {
    if (failure instanceof DOMException && failure.name === 'NotFoundError') return null
    throw failure
  }
}

/** The device behind a port is known from now on: nobody else asks there. */
export function keepPort(device: Device, port: SerialPort): void {
  for (const other of devices) if (other.port === port) other.port = null
  device.port = port
}

let turn: Promise<unknown> = Promise.resolve()

/** Two that open the same port at once would refuse each other. */
function inTurn<T>(work: () => Promise<T>): Promise<T> {
  const done = turn.then(work)
  turn = done.catch(() => {})
  return done
}

/** Links to a device that was just chosen. */
export const linkTo = (port: SerialPort): Promise<Link> => inTurn(() => openPort(port))

/** Links to a device that was chosen before. Null when the browser doesn't allow its port any more; fails while it is out of reach. */
export async function linkAgain(device: Device): Promise<Link | null> {
  const allowed = await platform.serial!.getPorts()
  // Nobody else asks there: a printer needn't wait for a reader that is out of reach.
  if (device.port && allowed.includes(device.port)) return linkIfIt(device, device.port)
  device.port = null
  return inTurn(() => find(device, allowed))
}

async function find(device: Device, allowed: readonly SerialPort[]): Promise<Link | null> {
  let failure: unknown = null
  for (const port of allowed.filter((one) => isFree(one) && !device.elsewhere.has(one))) {
    try {
      const link = await linkIfIt(device, port)
      if (link) return link
      device.elsewhere.add(port)
    } catch (reason) {
      // Another kind of device doesn't understand the question.
      if (reason instanceof NoAnswer) device.elsewhere.add(port)
      else failure = reason
    }
  }
  if (failure) throw failure
  // One of them has to be it, and may have been too slow.
  device.elsewhere.clear()
  return null
}

const isFree = (port: SerialPort): boolean => !port.readable && ![...devices].some((device) => device.port === port)

async function linkIfIt(device: Device, port: SerialPort): Promise<Link | null> {
  const link = await openPort(port)
  let isIt = false
  try {
    isIt = await device.isIt(link)
  } finally {
    if (isIt) keepPort(device, port)
    else await closeLink(link)
  }
  return isIt ? link : null
}

/** Takes back what the user has allowed. */
export async function forgetPort(device: Device): Promise<void> {
  if (!device.port) await closeLink(await linkAgain(device).catch(() => null))
  const { port } = device
  device.port = null
  await port?.forget()
}
