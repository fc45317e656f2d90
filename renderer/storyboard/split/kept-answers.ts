// What a run has received and accepted, until its document is whole: the next one for the same order goes on from there.
import { createKeptList } from '@renderer/store/kept-list'
import { fnv1aBase36 } from '@shared/text/fingerprint'
import { asRecord, asText, recordList } from '@shared/values'
import type { SplitAnswer } from './documents'

/** Storage is small, and whoever lets that many runs fail begins most of them anew. */
const MAX_RUNS = 8

const keptRuns = createKeptList('plotvane:unfinished-splits', ({ id, order, answers }) => ({
  id: asText(id),
  order: asText(order),
  answers: recordList(answers).map(({ output, modelKey, meta }): SplitAnswer => {
    const answer = { output: asText(output), modelKey: asText(modelKey) }
    return { ...answer, ...(meta !== undefined && { meta: asRecord(meta) as SplitAnswer['meta'] }) }
  }),
}))

/** `order` is all that the author has decided on: the text, the skill, the options and the wishes. */
export function openKeptAnswers(taskKey: string, order: unknown) {
  const fingerprint = fnv1aBase36(JSON.stringify(order))
  const held = keptRuns.list().find(({ id }) => id === taskKey)
  let answers = held?.order === fingerprint ? held.answers : []
  let used = 0

  return {
    count: answers.length,
    beginAnew(): void {
      answers = []
    },
    /** What an earlier run was answered here. */
    next: (): SplitAnswer | undefined => answers[used],
    /** The run asks for the same once more. */
    refuse(): void {
      answers = answers.slice(0, used)
    },
    /** The run goes on from the answer. One that it refuses is not kept, or the next run would end there, too. */
    accept({ output, modelKey, meta }: SplitAnswer): void {
      used += 1
      if (used <= answers.length) return
      const author = meta && { meta: { id: meta.id, modelProtocol: meta.modelProtocol } }
      answers = [...answers, { output, modelKey, ...author }]
      keptRuns.keep({ id: taskKey, order: fingerprint, answers })
      for (const { id } of keptRuns.list().slice(MAX_RUNS)) keptRuns.forget(id)
    },
    forget: (): void => keptRuns.forget(taskKey),
  }
}
