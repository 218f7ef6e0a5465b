/*
 * Reads the log-ins once, on first import: a missing or malformed settings.json makes that import
 * fail, and later changes to the environment have no effect.
 */
import { readFileSync } from 'node:fs'

export interface Login {
  username: string
  password: string
}

type Role = 'vet' | 'vet2' | 'farmer'

/** The demo log-ins of settings.json. PRACTICE_VET_PASSWORD, PRACTICE_FARMER_USERNAME and so on replace them. */
export const demoLogins = readLogins()

function readLogins(): Record<Role, Login> {
  const settings = JSON.parse(readFileSync(new URL('./settings.json', import.meta.url), 'utf8')) as Record<Role, Login>
  // An empty variable still replaces the file's value, since ?? passes over only null and
  // undefined.
  const login = (role: Role): Login => ({
    username: process.env[`PRACTICE_${role.toUpperCase()}_USERNAME`] ?? settings[role].username,
    password: process.env[`PRACTICE_${role.toUpperCase()}_PASSWORD`] ?? settings[role].password,
  })
  return { vet: login('vet'), vet2: login('vet2'), farmer: login('farmer') }
}
