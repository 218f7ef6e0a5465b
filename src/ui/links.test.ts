/*
 * Checks that reserved characters in a typed number or address come out encoded, except the
 * leading plus and the "@".
 */
import { expect, test } from 'vitest'
import { mailLink, phoneLink } from './links'

test('what somebody typed as an address adds nothing to a link', () => {
  expect(phoneLink(' +44 1632 960001 #9')).toBe('tel:+44%201632%20960001%20%239')
  expect(mailLink('jo.o’neil@farm.example?bcc=x@y.example&body=hi')).toBe('mailto:jo.o%E2%80%99neil@farm.example%3Fbcc%3Dx%40y.example%26body%3Dhi')
})
