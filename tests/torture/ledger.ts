// What the author was promised, kept outside the program.

/** By place: a book, a chapter in it, or a version of that. A chapter's value is its text. */
export type Facts = Map<string, string>
/** `undefined` takes the place away. */
export type Change = [place: string, value: string | undefined]

const SEPARATOR = ' / '
export const placeOf = (...names: string[]) => names.join(SEPARATOR)

const show = (value: string | undefined) =>
  value === undefined ? 'nothing' : `${value.length} characters ending in ${JSON.stringify(value.slice(-16))}`

export type Ledger = ReturnType<typeof createLedger>

/** What `comesByItself` may be found before the program has said a word of it. */
export function createLedger(stored: Facts, comesByItself: (place: string) => boolean = () => false) {
  const latest: Facts = new Map(stored)
  let acknowledged: Facts = new Map(stored)
  /** Each was begun since the last acknowledgement, and may or may not have been stored. */
  let open: Change[][] = []
  let rules: { broken: string; holds(found: Facts): boolean }[] = []
  let acknowledgedEdits = 0
  const listeners: (() => void)[] = []

  const placesIn = (place: string) => [...latest.keys()].filter((key) => key.startsWith(place + SEPARATOR))

  function apply(facts: Facts, changes: Change[]): void {
    for (const [place, value] of changes) {
      if (value === undefined) facts.delete(place)
      else facts.set(place, value)
    }
  }

  const tellAll = () => {
    for (const listener of listeners) listener()
  }

  /**
   * To be called before the program hears of the edit. Its places come or go together. The answer is for a program that
   * says that this one edit is saved, and nothing of others.
   */
  function begin(...changes: Change[]): () => void {
    open.push(changes)
    apply(latest, changes)
    return () => {
      apply(acknowledged, changes)
      open = open.filter((edit) => edit !== changes)
      acknowledgedEdits++
      tellAll()
    }
  }

  function wrongValues(found: Facts): string[] {
    const begun = open.flat()
    return [...new Set([...acknowledged.keys(), ...found.keys()])].flatMap((place) => {
      const value = found.get(place)
      if (!acknowledged.has(place) && comesByItself(place)) return []
      if (value === acknowledged.get(place) || begun.some(([at, later]) => at === place && later === value)) return []
      return [`${place}: acknowledged ${show(acknowledged.get(place))}, found ${show(value)}`]
    })
  }

  function halfDoneEdits(found: Facts): string[] {
    return open.flatMap((changes) => {
      // A place that another open edit adds or removes as well tells nothing about this one.
      const others = open.filter((edit) => edit !== changes).flat()
      const own = changes.filter(([place]) => !others.some(([at]) => at === place))
      const present = own.filter(([place]) => found.has(place)).length
      return present > 0 && present < own.length ? [`${changes[0]?.[0]}: only ${present} of ${own.length} parts`] : []
    })
  }

  return {
    begin,
    valueAt: (place: string) => latest.get(place),
    acknowledgedAt: (place: string) => acknowledged.get(place),
    /** The names directly below a place, or those of the books. */
    namesIn(...names: string[]): string[] {
      const paths = (names.length ? placesIn(placeOf(...names)) : [...latest.keys()]).map((key) => key.split(SEPARATOR))
      return paths.flatMap((path) => (path.length === names.length + 1 ? path.slice(-1) : [])).sort()
    },
    beginRemoval: (place: string) => begin(...[place, ...placesIn(place)].map((key): Change => [key, undefined])),
    /** What is below a place, to be begun below another one. */
    contentOf: (place: string): Change[] =>
      placesIn(place).map((key) => [key.slice(place.length + SEPARATOR.length), latest.get(key)]),
    /** Something that must be true of whatever is stored, until the next acknowledgement. */
    require: (broken: string, holds: (found: Facts) => boolean) => void rules.push({ broken, holds }),
    /** The program has said that all so far is saved. */
    acknowledge(): void {
      acknowledged = new Map(latest)
      acknowledgedEdits += open.length
      open = []
      rules = []
      tellAll()
    },
    onAcknowledged: (listener: () => void) => void listeners.push(listener),
    counts: () => ({ acknowledged: acknowledgedEdits, open: open.length }),
    faultsIn: (found: Facts): string[] => [
      ...wrongValues(found),
      ...halfDoneEdits(found),
      ...rules.filter(({ holds }) => !holds(found)).map(({ broken }) => broken),
    ],
  }
}
