// What the writing and outline tasks answer.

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
