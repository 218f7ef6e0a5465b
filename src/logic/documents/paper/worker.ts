/*
 * Draws papers in a worker: a message carries one paper and a port, and the answer on that port is
 * either what `write` returned or the failure that was caught, so the sender is not left waiting.
 */
import bold from '@expo-google-fonts/inter/600SemiBold/Inter_600SemiBold.ttf?url'
import normal from '@expo-google-fonts/inter/400Regular/Inter_400Regular.ttf?url'
import type { Paper } from '../content'
import type { Fonts } from './sheet'
import { write } from './write'

export type Drawn = ReturnType<typeof write> | { failure: unknown }

let fonts: Fonts | undefined

async function fontFile(address: string): Promise<string> {
  const response = await fetch(address)
  if (!response.ok) throw new Error(`The font for documents could not be loaded (${response.status})`)
  return new FileReaderSync().readAsBinaryString(await response.blob())
}

async function loadFonts(): Promise<Fonts> {
  const [regular, strong] = await Promise.all([fontFile(normal), fontFile(bold)])
  return { normal: regular, bold: strong }
}

addEventListener('message', async ({ data, ports: [answer] }: MessageEvent<Paper>) => {
  let drawn: Drawn
  try {
    // The fonts are kept once both have loaded; after a failed load the next message tries again.
    drawn = write(data, fonts ??= await loadFonts())
  } catch (failure) {
    drawn = { failure }
  }
  answer!.postMessage(drawn)
})
