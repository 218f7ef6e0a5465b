import { chromium, type BrowserContext, type BrowserContextOptions, type Page } from 'playwright'

export const screens: Record<'phone' | 'smallTablet' | 'tablet', BrowserContextOptions> = {
  phone: { viewport: { width: 412, height: 915 }, isMobile: true, hasTouch: true, deviceScaleFactor: 2 },
  smallTablet: { viewport: { width: 1000, height: 640 }, isMobile: true, hasTouch: true },
  tablet: { viewport: { width: 1280, height: 800 }, isMobile: true, hasTouch: true },
}

export interface Device {
  context: BrowserContext
  page: Page
}

/** A phone or tablet with storage on a real disk: an ordinary private window would keep it in memory. */
export async function launchDevice(profile: string, options: BrowserContextOptions): Promise<Device> {
  const context = await chromium.launchPersistentContext(profile, {
    executablePath: process.env.CHROMIUM ?? '/usr/bin/chromium',
    ...options,
    args: ['--disable-background-networking'],
  })
  const page = context.pages()[0] ?? (await context.newPage())
  // As for an app on the home screen: the browser keeps its data, so nobody has to be warned.
  await (await context.newCDPSession(page)).send('Browser.grantPermissions', { permissions: ['durableStorage'] })
  return { context, page }
}
