// Documents that a skill delivers in batches. Each batch says whether another one follows.
import type { ChapterParallelDocument } from '@shared/chapters/types'
import { readFineStoryboardCheckpoint } from '@shared/storyboard/fine-checkpoint'
import type { SplitAuthor } from '@shared/storyboard/split-document'
import { doubtLine, joinSections } from '@shared/storyboard/split-notices'
import { STAGED_PROFILES } from '@shared/storyboard/split-profiles'
import type { SplitAnswer } from '../documents'
import { SCRIPT_SPLIT_PHASE_MAX_ATTEMPTS } from '../requests'
import { BATCH_KINDS, type BatchKind, type BatchKindName, type BatchReading } from './batch-kinds'
import { doneWord, type SplitPhases } from './types'

/**
 * How many units the whole document has: as its index lists them, else as a marker counts them. 0 where neither says.
 * An index that stops where a first batch does, while its marker counts more, is that of the batch alone.
 */
function unitCountOf({ indexed, total = 0, continues }: BatchReading): number {
  const listed = Math.max(0, ...indexed)
  return continues && total > listed ? total : listed || total
}

/** A batch that begins with the last units once more loses them: the document has them already. */
function withoutSeen(kind: BatchKind, reading: BatchReading, seen: readonly number[]): BatchReading {
  const from = reading.numbers.findIndex((number) => !seen.includes(number))
  const first = reading.numbers[from]
  if (from < 1 || first === undefined) return reading
  return { ...reading, numbers: reading.numbers.slice(from), content: kind.contentFrom(reading.content, first) }
}

/** The units that go on from the document without a gap. What stands behind one, or is there twice, is asked for anew. */
function upToGap(kind: BatchKind, reading: BatchReading, seen: readonly number[]): BatchReading {
  const { numbers, content } = reading
  const isInPlace = (number: number, at: number) =>
    number === seen.length + 1 + at && numbers.lastIndexOf(number) === at
  const gap = numbers.findIndex((number, at) => !isInPlace(number, at))
  if (gap < 0) return reading
  const before = { numbers: numbers.slice(0, gap), content: kind.contentBefore(content, gap) }
  return { ...reading, ...before, continues: true, isFinal: false }
}

/** Why nothing in the batch goes on from the document, for the user. */
function describeUnusable({ name, unit, noUnit, idOf, named }: BatchKind, numbers: number[], seen: number[]) {
  const [first] = numbers
  if (first === undefined) return `${name}续批没有输出${noUnit}`
  if (seen.includes(first)) return `${name}续批重复输出了${named(first)}`
  if (first === seen.length + 1) return `${name}本批${unit}编号重复`
  return `${name}续批应从${named(seen.length + 1)} 开始，实际从 ${idOf(first)} 开始`
}

/** Ends a skill that always announces one more batch. */
const MAX_BATCHES = 40

interface Progress {
  text: string
  author: SplitAuthor
  last: BatchReading
  /** Numbers from 1 on without a gap. */
  seen: number[]
  /** 0 while nothing has told it. */
  unitCount: number
  count: number
}

/** A document that holds every unit of its index is whole, whatever its last batch announces or forgets to say. */
const isWhole = ({ unitCount, seen }: Progress) => unitCount > 0 && seen.length >= unitCount

function resume(checkpoint: ChapterParallelDocument, modelKey: string): Progress {
  const { fine } = BATCH_KINDS
  const last = upToGap(fine, fine.read(readFineStoryboardCheckpoint(checkpoint.content)), [])
  if (last.numbers.length === 0) throw new Error('精细分镜检查点没有可识别的 B 段，无法续接。')
  return {
    text: last.content,
    author: { modelKey: checkpoint.modelKey || modelKey },
    last: { ...last, continues: true },
    seen: last.numbers,
    unitCount: unitCountOf(last),
    count: 1,
  }
}

export async function runBatches(run: SplitPhases, kindName: BatchKindName): Promise<ChapterParallelDocument> {
  const kind = BATCH_KINDS[kindName]
  const { profile, first, later } = STAGED_PROFILES[kindName]
  const staged = { scriptSplitMode: 'skill-staged', scriptSplitExecutionProfile: profile } as const
  const { documents, message } = run

  /** Those of its units that go on from the document. What else it holds is kept until all is there. */
  async function take(answer: SplitAnswer, seen: number[]): Promise<BatchReading> {
    const given = withoutSeen(kind, kind.read(answer.output), seen)
    const taken = upToGap(kind, given, seen)
    if (taken !== given) await documents.saveReceived(answer.output, answer)
    return taken
  }

  async function begin(): Promise<Progress> {
    const context = { ...staged, ...kind.firstContext, scriptSplitPhase: first }
    const answer = await run.ask({ label: 'Skill 第一段', modelKey: run.modelKey, context })
    const last = await take(answer, [])
    if (last.numbers.length === 0) throw new Error(describeUnusable(kind, kind.read(answer.output).numbers, []))
    return { text: last.content, author: answer, last, seen: last.numbers, unitCount: unitCountOf(last), count: 1 }
  }

  async function continueFrom(progress: Progress, label: string, attempt = 1): Promise<Progress> {
    const { text, author, seen, unitCount, count } = progress
    const context = {
      ...staged,
      ...kind.contextOf(count + 1, seen.length + 1, seen.map(kind.idOf)),
      scriptSplitPhase: later,
      scriptSplitPriorOutput: text,
    }
    const answer = await run.ask({ label, modelKey: author.modelKey, context, attempt })
    const last = await take(answer, seen)
    if (last.numbers.length === 0) {
      const { numbers } = kind.read(answer.output)
      if (numbers.length === 0) {
        // It would say so each time, and be paid for it.
        const end = `模型写到${kind.named(seen.length)} 就结束了，后面的${kind.unit}没有写。`
        documents.saveShort(joinSections(text, doubtLine(end)), author)
        throw new Error(`${end}已有的可以照常使用；要补上其余的，用同样的设置再拆分一次，选“接着写”。`)
      }
      const reason = describeUnusable(kind, numbers, seen)
      if (attempt === SCRIPT_SPLIT_PHASE_MAX_ATTEMPTS) throw new Error(reason)
      message?.warning(`${reason}，正在使用同一线路再请求一次。`)
      return continueFrom(progress, label, attempt + 1)
    }
    return {
      text: joinSections(text, last.content),
      author: answer,
      last,
      seen: [...seen, ...last.numbers],
      unitCount: unitCount || unitCountOf(last),
      count: count + 1,
    }
  }

  let progress = run.resumed ? resume(run.resumed, run.modelKey) : await begin()
  let isStored = run.resumed !== undefined
  while (!isWhole(progress) && (progress.unitCount > 0 || progress.last.continues)) {
    const { text, author, seen, count } = progress
    if (count >= MAX_BATCHES) throw new Error(`${kind.name}自动续批超过 ${MAX_BATCHES} 批，${kind.kept}`)
    const next = kind.named(seen.length + 1)
    if (!isStored) {
      documents.saveCheckpoint(kind.checkpointOf(text, count, kind.idOf(seen.length)), author)
      message?.info(`${kind.name}第 ${count} 批已完成，正在从${next} 自动续批。`)
    }
    progress = await continueFrom(progress, isStored ? `精细分镜从${next} 续接` : `${kind.name}第 ${count + 1} 批`)
    isStored = false
  }

  const { text, author, last, count } = progress
  const isFinished = isWhole(progress) || last.isFinal
  const saved = await documents.saveFinished(kind.closed(text, isFinished), author)
  const done = `${kind.documentName}${doneWord(run)}（自动完成 ${count} 批）`
  if (isFinished) message?.success(done)
  else message?.warning(`${done}，但模型没有说明是否写完，请核对结尾`)
  return saved
}
