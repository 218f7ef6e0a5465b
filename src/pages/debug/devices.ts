import { playDevices } from '@/logic/devices/played'
import { getAnimalsByManagementID } from '@/models/clients/animals'

function button(label: string, act: (button: HTMLButtonElement) => void): HTMLButtonElement {
  const made = Object.assign(document.createElement('button'), { type: 'button', textContent: label })
  // The cursor stays where it is.
  made.addEventListener('mousedown', (event) => event.preventDefault())
  made.addEventListener('click', () => act(made))
  return made
}

/** A label printer and a tag reader for whoever has none: a panel on the page takes their place. */
export function playWithDevices(): void {
  const devices = playDevices(localStorage)
  // Defined like this, the property can be neither assigned nor redefined with another value
  // afterwards.
  Object.defineProperty(navigator, 'serial', { value: devices.serial })
  devices.choose = () => (confirm('The browser’s list of devices. OK: the printer. Cancel: the reader.') ? 'printer' : 'reader')

  const label = Object.assign(document.createElement('pre'), { hidden: true })
  devices.printer.onLabel = (text) => Object.assign(label, { textContent: text, hidden: false })
  const panel = document.createElement('aside')
  panel.append(
    button('Read a tag', () => {
      const typed = prompt('The cow’s number, or a tag') ?? ''
      // Cancel and an empty field both give '' and read nothing. A known number sends the RFID of
      // the first animal found, other text goes to the reader as it was typed.
      if (typed) void devices.reader.read(getAnimalsByManagementID(typed)[0]?.RFID ?? typed)
    }),
    button('Take the paper out', (paper) => {
      devices.printer.isPaperOut = !devices.printer.isPaperOut
      paper.textContent = devices.printer.isPaperOut ? 'Put paper in' : 'Take the paper out'
    }),
    button('Last label', () => (label.hidden = !label.hidden)),
    label,
  )
  panel.style.cssText = 'position: fixed; z-index: 9999; left: 4px; top: 64px; max-width: 60vw; opacity: 0.9; font-size: 12px'
  label.style.cssText = 'max-height: 50vh; overflow: auto; padding: 8px; background: white; color: black; white-space: pre-wrap'
  document.body.append(panel)
}
