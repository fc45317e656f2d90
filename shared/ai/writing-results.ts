// What the writing and outline tasks answer.
import { isRecord, scalarText, scalarTextList, type UnknownRecord } from '@shared/values'
import { readLines, readTexts } from './reply-values'

/** Drafts, repairs and summaries. */
export interface TextResult {
  content: string
}

/** The answer of `outline-item`. */
export interface OutlineNodeDraft {
  title: string
  wordTarget: string
  conflict: string
  summary: string
}

/** The answer of `outline-batch` and `outline-chain`. */
export interface OutlineEntriesResult {
  entries: OutlineNodeDraft[]
}

/** The answer of `outline-enhance`. An empty text is no suggestion, and a volume has no conflict. */
export type OutlineEnhanceResult = Omit<OutlineNodeDraft, 'conflict'> & { conflict?: string }

export interface DetectedPlotThread {
  title: string
  description: string
  tags: string[]
}

export interface DetectedPlotThreads {
  entries: DetectedPlotThread[]
}

export interface ScenePlanResult {
  scenes: { focus: string }[]
}

/** The plan of one chapter: the draft is written to it, and audited against it. */
export interface ChapterMemo {
  currentTask: string
  readerExpectation: string
  payoffs: string[]
  holds: string[]
  transitionFunctions: string
  decisionChecks: string[]
  endingChanges: string[]
  doNotDo: string[]
  emotionArc: string
}

export interface ChapterMemoResult {
  memo: ChapterMemo
}

/** Models answer several sentences as a list, and an arc as a record of its stages. */
const sentenceOf = (value: unknown) =>
  isRecord(value) ? scalarTextList(Object.values(value)).join('→') : readTexts(value).join('；')

export function normalizeMemo(memo: UnknownRecord): ChapterMemo {
  return {
    currentTask: sentenceOf(memo.currentTask),
    readerExpectation: sentenceOf(memo.readerExpectation),
    payoffs: readTexts(memo.payoffs),
    holds: readTexts(memo.holds),
    transitionFunctions: sentenceOf(memo.transitionFunctions),
    decisionChecks: readTexts(memo.decisionChecks),
    endingChanges: changesOf(memo.endingChanges),
    doNotDo: readTexts(memo.doNotDo),
    emotionArc: sentenceOf(memo.emotionArc),
  }
}

/** A change has a type, which invites records such as { type, change }, or one of all changes by their types. */
function changesOf(changes: unknown): string[] {
  if (isRecord(changes) && Object.keys(changes).some((name) => name.endsWith('变化'))) {
    return readLines(changes).split('\n')
  }
  const changeOf = (change: unknown) =>
    isRecord(change) ? scalarTextList(Object.values(change)).join('：') : scalarText(change)
  return [changes].flat().map(changeOf).filter(Boolean)
}
