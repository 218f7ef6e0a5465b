import type { Page } from 'playwright'
import { expect, test } from 'vitest'
import { tap } from './entries'
import { follow, logIn, openDevice, openPractice, screens } from './harness'

/** Draws a line on the report, from one place to another: shares of its width and height. */
async function draw(app: Page, [left, top]: readonly [number, number], [right, bottom]: readonly [number, number]): Promise<void> {
  const fingers = await app.context().newCDPSession(app)
  const { x, y, width, height } = (await app.locator('cropper-canvas').boundingBox())!
  const touch = (type: 'touchStart' | 'touchMove' | 'touchEnd', ...places: number[]) =>
    fingers.send('Input.dispatchTouchEvent', {
      type,
      touchPoints: places.map((share) => ({ x: x + width * (left + (right - left) * share), y: y + height * (top + (bottom - top) * share) })),
    })
  await touch('touchStart', 0)
  for (const share of [0.2, 0.6, 1]) await touch('touchMove', share)
  await touch('touchEnd')
}

test('on a small phone, a vet enlarges a laboratory’s report, frames a part and sends it with what it means', async () => {
  const practice = await openPractice()
  const { page: app } = await openDevice(`${practice.url}/vet/`, { screen: { ...screens.phone, viewport: { width: 360, height: 740 } } })
  await logIn(app)
  const fits = () => app.evaluate(() => [...document.querySelectorAll('html, .content')].every(({ scrollWidth, clientWidth }) => scrollWidth <= clientWidth))
  await follow(app, 'Lab Results')
  await app.getByRole('button', { name: /Laboratory report/ }).first().click()

  await app.getByRole('combobox', { name: 'Stage / Group' }).click()
  await app.getByRole('option').first().click()
  await app.getByRole('button', { name: 'Go Full Screen' }).click()
  await tap(app, 'Show larger')
  await tap(app, 'Close')
  await tap(app, 'Create Report')
  await draw(app, [0.2, 0.3], [0.8, 0.6])
  expect(await fits()).toBe(true)
  await tap(app, 'Write Report')
  await app.getByLabel('Notes').fill('Two cows need treatment.')
  expect([await app.getByRole('checkbox', { name: 'Include Original Document' }).isChecked(), await fits()]).toEqual([false, true])
  await tap(app, 'Send')
  await tap(app, 'Yes')

  await expect.poll(() => practice.held('email').length).toBe(1)
  const [email] = practice.held('email')
  const reported = () => practice.held('alert').find(({ LabResultGroupID }) => LabResultGroupID === email!.refID)
  await expect.poll(reported).toMatchObject({ ClientID: email!.clientID, IsComplete: true, CategoryTwo: expect.stringMatching(/./) })
})
