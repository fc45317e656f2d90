import { createHash } from 'node:crypto'

export type Random = ReturnType<typeof createRandom>

/** The same name gives the same numbers. */
export function createRandom(name: string) {
  let drawn = 0
  const fraction = () => createHash('sha256').update(`${name}/${drawn++}`).digest().readUInt32BE() / 2 ** 32
  /** Both ends included. */
  const between = (least: number, most: number) => least + Math.floor(fraction() * (most - least + 1))
  return {
    between,
    chance: (share: number) => fraction() < share,
    shuffle: <T>(list: readonly T[]): T[] =>
      list
        .map((entry) => [fraction(), entry] as const)
        .sort(([one], [other]) => one - other)
        .map(([, entry]) => entry),
    pick: <T>(choices: readonly T[]): T => choices[between(0, choices.length - 1)]!,
    /** Common Chinese characters in an order that no other text has. */
    text: (length: number) => String.fromCharCode(...Array.from({ length }, () => between(0x4e00, 0x5dff))),
  }
}
