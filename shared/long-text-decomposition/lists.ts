export const distinct = <T>(values: Iterable<T>): T[] => [...new Set(values)]

/** The first value that stands twice. */
export function firstRepeat<T>(values: readonly T[]): T | undefined {
  const seen = new Set<T>()
  return values.find((value) => seen.size === seen.add(value).size)
}

/** Whatever their order, with repeats counted. */
export function haveSameMembers(left: readonly string[], right: readonly string[]): boolean {
  const sorted = right.toSorted()
  return left.length === right.length && left.toSorted().every((value, index) => value === sorted[index])
}

export function indexBy<T>(entries: readonly T[], keyOf: (entry: T) => string): Map<string, T> {
  return new Map(entries.map((entry) => [keyOf(entry), entry]))
}

/**
 * The largest count up to `total` that passes, or 0. A test may cost as much as its count, so the search works upwards
 * and never tries more than twice the answer.
 */
export function largestFitting(total: number, fits: (count: number) => boolean): number {
  let passed = 0
  let failed = total + 1
  while (failed - passed > 1) {
    const count = failed > total ? Math.min(total, passed * 2 || 1) : Math.floor((passed + failed) / 2)
    if (fits(count)) passed = count
    else failed = count
  }
  return passed
}

/** Cuts into consecutive runs, each as long as fits. */
export function fittingRuns<T>(entries: readonly T[], fits: (run: T[]) => boolean, tooLarge: string): T[][] {
  const runs: T[][] = []
  for (let from = 0; from < entries.length; ) {
    const count = largestFitting(entries.length - from, (size) => fits(entries.slice(from, from + size)))
    if (!count) throw new Error(tooLarge)
    runs.push(entries.slice(from, from + count))
    from += count
  }
  return runs
}

export function createUnionFind<T>() {
  const parents = new Map<T, T>()
  function rootOf(member: T): T {
    let root = member
    while (parents.has(root)) root = parents.get(root)!
    for (let at = member; at !== root; ) {
      const parent = parents.get(at)!
      parents.set(at, root)
      at = parent
    }
    return root
  }
  return {
    rootOf,
    /** The root of the first member becomes the root of all. */
    join(members: readonly T[]): void {
      const [root, ...others] = distinct(members.map(rootOf))
      for (const other of others) parents.set(other, root!)
    },
  }
}
