const letters = '0123456789ABCDEFGHJKMNPQRSTVWXYZ'

/** Chance that can be repeated: the same seed gives the same choices. */
export class Chance {
  constructor(private state: number) {}

  /** 0 ≤ x < 1 (mulberry32). */
  next() {
    this.state = (this.state + 0x6d2b79f5) | 0
    let mixed = Math.imul(this.state ^ (this.state >>> 15), 1 | this.state)
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 4294967296
  }
  below(count: number) {
    return Math.floor(this.next() * count)
  }
  happens(probability: number) {
    return this.next() < probability
  }
  pick<T>(list: readonly T[]): T {
    return list[this.below(list.length)]!
  }
  some<T>(list: readonly T[], most = list.length): T[] {
    const left = [...list]
    return Array.from({ length: this.below(Math.min(most, left.length) + 1) }, () =>
      left.splice(this.below(left.length), 1),
    ).flat()
  }
  id() {
    return `0${Array.from({ length: 25 }, () => this.pick([...letters])).join('')}`
  }
  uuid() {
    const hex = Array.from({ length: 32 }, () => this.below(16).toString(16)).join('')
    return hex.replace(/^(.{8})(.{4}).(.{3}).(.{3})(.{12})$/, '$1-$2-4$3-8$4-$5')
  }
}
