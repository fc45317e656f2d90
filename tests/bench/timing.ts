export const median = (values: number[]) =>
  values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)] ?? Number.NaN

export async function timed(work: () => unknown): Promise<number> {
  const start = performance.now()
  await work()
  return performance.now() - start
}

/** Answers its own time in milliseconds. */
type Side = () => Promise<number>

/** The medians of both sides of a ratio. They take turns, also in going first, so that a busy spell hits both. */
export async function sideBySide(rounds: number, sides: { measured: Side; reference: Side }) {
  const times = { measured: [] as number[], reference: [] as number[] }
  for (let round = 0; round < rounds; round++) {
    const order = round % 2 ? (['measured', 'reference'] as const) : (['reference', 'measured'] as const)
    for (const side of order) times[side].push(await sides[side]())
  }
  return { value: median(times.measured), reference: median(times.reference) }
}
