/** Numbers that look like chance and are the same at every start. */
export class Chance {
  private state: number

  constructor(seed: string) {
    this.state = 2166136261
    for (let index = 0; index < seed.length; index++) this.state = Math.imul(this.state ^ seed.charCodeAt(index), 16777619)
  }

  /** From 0 to just under 1. */
  next(): number {
    this.state = (this.state + 0x6d2b79f5) | 0
    let mixed = Math.imul(this.state ^ (this.state >>> 15), 1 | this.state)
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 4294967296
  }

  /** A whole number, both ends included. */
  whole = (from: number, to: number): number => from + Math.floor(this.next() * (to - from + 1))

  /** Around the middle, seldom far from it. */
  around = (middle: number, spread: number, digits = 0): number =>
    Number((middle + ((this.next() + this.next() + this.next()) / 1.5 - 1) * spread).toFixed(digits))

  is = (probability: number): boolean => this.next() < probability

  pick = <T>(list: readonly T[]): T => list[Math.floor(this.next() * list.length)]!

  id(): string {
    const hex = Array.from({ length: 4 }, () => Math.floor(this.next() * 4294967296).toString(16).padStart(8, '0')).join('').toUpperCase()
    return `${hex.slice(0, 8)}-${hex.slice(8, 12)}-4${hex.slice(13, 16)}-A${hex.slice(17, 20)}-${hex.slice(20)}`
  }
}
