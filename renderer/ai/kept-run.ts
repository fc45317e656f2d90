// What a run of several requests has received, until it is through: the next one for the same order goes on from there.
import { createKeptList } from '@renderer/store/kept-list'
import { fnv1aBase36 } from '@shared/text/fingerprint'
import { asRecord, asText } from '@shared/values'

/** A storyboard on its way takes some 20 000 characters, a memo a tenth of that. */
const MAX_LENGTH = 500_000

const keptRuns = createKeptList(
  'plotvane:unfinished-storyboards',
  ({ id, order, results }) => ({ id: asText(id), order: asText(order), results: asRecord(results) }),
  MAX_LENGTH,
)

export type KeptRun = ReturnType<typeof openKeptRun>

/**
 * Asked when an earlier run for the same order has stopped on its way, with the number of its results: whether to go on
 * from them, or nothing to leave it.
 */
export type AskToContinue = (results: number) => Promise<boolean | undefined>

/**
 * `order` is all that the author has decided on: the text, the skill, the options and the wishes. What an earlier version
 * has kept may stand under `formerOrder`.
 */
export function openKeptRun(id: string, order: unknown, formerOrder = order) {
  const [fingerprint, former] = [order, formerOrder].map((each) => fnv1aBase36(JSON.stringify(each))) as [
    string,
    string,
  ]
  const held = keptRuns.list().find((run) => run.id === id)
  let results = held && [fingerprint, former].includes(held.order) ? held.results : {}

  return {
    /** Answers false when the author has left it at that. Unasked, the run goes on. */
    async begin(askToContinue?: AskToContinue): Promise<boolean> {
      const count = Object.keys(results).length
      const goesOn = count > 0 && askToContinue ? await askToContinue(count) : true
      if (!goesOn) results = {}
      return goesOn !== undefined
    },
    isContinued: () => Object.keys(results).length > 0,
    get: (key: string | number): unknown => results[key],
    keep(key: string | number, result: unknown): void {
      results = { ...results, [key]: result }
      keptRuns.keep({ id, order: fingerprint, results })
    },
    drop(key: string | number): void {
      const { [key]: _, ...others } = results
      results = others
    },
    forget: (): void => keptRuns.forget(id),
  }
}
