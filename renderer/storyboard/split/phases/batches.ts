// Documents that a skill delivers in batches. Each batch says whether another one follows.
import type { ChapterParallelDocument } from '@shared/chapters/types'
import { readFineStoryboardCheckpoint } from '@shared/storyboard/fine-checkpoint'
import type { SplitAuthor } from '@shared/storyboard/split-document'
import { joinSections } from '@shared/storyboard/split-notices'
import { STAGED_PROFILES } from '@shared/storyboard/split-profiles'
import { BATCH_KINDS, type BatchKindName, type BatchReading } from './batch-kinds'
import { assertBatchProgress, assertBatchScope, expectedNumbers, nextNumber } from './batch-progress'
import { doneWord, type SplitPhases } from './types'

/** Ends a skill that always announces one more batch. */
const MAX_BATCHES = 40

interface Progress {
  text: string
  author: SplitAuthor
  last: BatchReading
  seen: number[]
  expected: number[]
  count: number
}

function resume(checkpoint: ChapterParallelDocument, modelKey: string): Progress {
  const { read } = BATCH_KINDS.fine
  const last = read(readFineStoryboardCheckpoint(checkpoint.content))
  const expected = expectedNumbers(last)
  if (last.numbers.length === 0) throw new Error('精细分镜检查点没有可识别的 B 段，无法续接。')
  if (Math.max(...last.numbers) >= Math.max(...expected)) throw new Error('精细分镜检查点没有可续接的后续 B 段。')
  return {
    text: last.content,
    author: { modelKey: checkpoint.modelKey || modelKey },
    last: { ...last, next: undefined, continues: true },
    seen: last.numbers,
    expected,
    count: 1,
  }
}

export async function runBatches(run: SplitPhases, kindName: BatchKindName): Promise<ChapterParallelDocument> {
  const kind = BATCH_KINDS[kindName]
  const { profile, first, later } = STAGED_PROFILES[kindName]
  const staged = { scriptSplitMode: 'skill-staged', scriptSplitExecutionProfile: profile } as const
  const { documents, message } = run

  async function begin(): Promise<Progress> {
    const context = { ...staged, ...kind.firstContext, scriptSplitPhase: first }
    const answer = await run.ask({ label: 'Skill 第一段', modelKey: run.modelKey, context })
    const last = kind.read(answer.output)
    const expected = expectedNumbers(last)
    assertBatchProgress(kind, last, [], 1, expected)
    assertBatchScope(kind, last)
    return { text: last.content, author: answer, last, seen: last.numbers, expected, count: 1 }
  }

  async function continueFrom({ text, author, seen, expected, count }: Progress, next: number, label: string) {
    const context = {
      ...staged,
      ...kind.contextOf(count + 1, next, seen.map(kind.idOf)),
      scriptSplitPhase: later,
      scriptSplitPriorOutput: text,
    }
    const answer = await run.ask({ label, modelKey: author.modelKey, context })
    const last = kind.read(answer.output)
    assertBatchProgress(kind, last, seen, next, expected)
    const joined = joinSections(text, last.content)
    return { text: joined, author: answer, last, seen: [...seen, ...last.numbers], expected, count: count + 1 }
  }

  let progress = run.resumed ? resume(run.resumed, run.modelKey) : await begin()
  let isStored = run.resumed !== undefined
  while (progress.last.continues) {
    const { text, author, last, seen, expected, count } = progress
    if (count >= MAX_BATCHES) throw new Error(`${kind.name}自动续批超过 ${MAX_BATCHES} 批，${kind.kept}`)
    const next = nextNumber(kind, last.next, seen, expected)
    if (!isStored) {
      documents.saveCheckpoint(kind.checkpointOf(text, count, kind.idOf(next - 1)), author)
      message?.info(`${kind.name}第 ${count} 批已完成，正在从${kind.named(next)} 自动续批。`)
    }
    const label = isStored ? `精细分镜从${kind.named(next)} 续接` : `${kind.name}第 ${count + 1} 批`
    progress = await continueFrom(progress, next, label)
    isStored = false
  }

  const { author, last, expected, count } = progress
  // The markers, by which a batch may have said that it is the last one, are not part of the text.
  const needsLine = last.isFinal && kind.lastBatchLine && !kind.read(progress.text).isFinal
  const text = needsLine ? joinSections(progress.text, kind.lastBatchLine ?? '') : progress.text
  const { errors } = kind.inspectWhole(text, expected, count > 1 && !last.isFinal)
  if (errors.length > 0) throw new Error(`${kind.name}续批未完整交付：${errors.join('；')}`)
  const saved = await documents.saveFinished(kind.approved(text), author)
  message?.success(`${kind.documentName}${doneWord(run)}（自动完成 ${count} 批）`)
  return saved
}
