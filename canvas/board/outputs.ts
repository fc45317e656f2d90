import type { CanvasMode } from '@shared/canvas/requests'
import type { CanvasChapterScope } from '@shared/canvas/scope-storage'
import type { BoardContent, CanvasCard, CardReference } from './card'
import type { CardKind } from './kinds'

export interface CardResult {
  kind: CardKind
  /** Where the backend serves it. */
  url: string
  mimeType: string
  createdAt: string
  /** Whether it still lies in the cloud. Without a word it is on this machine. */
  arrival?: 'pending' | 'failed'
  /** Whose order it was; known while it has not arrived. */
  account?: string
  /** Why it has not arrived. */
  message?: string
  /** The references that went along with its order. Earlier versions did not note them. */
  madeWith?: CardReference[]
}

/** A generation that is under way. It is on disk before its request leaves, and is never sent a second time. */
export interface CardRun {
  /** By this id the cloud finds what became of the request. */
  requestId: string
  kind: CardKind
  model: string
  startedAt: string
  /** `sending` until the cloud has named its task, `searching` while nobody knows whether it ever got the request. */
  state: 'sending' | 'searching' | 'generating'
  /** Whose order it is, by the gateway's name for the account. Nobody else learns what becomes of it. */
  account?: string
  /** What the status of a video is asked by. */
  submitId?: string
  /** Why it takes longer. */
  message?: string
  madeWith?: CardReference[]
}

/** What a card has made. The newest result comes first. */
export interface CardOutput {
  results: CardResult[]
  run?: CardRun
  /** Why the last generation came to nothing. */
  failure?: string
  /** The author has ended it, so nothing went wrong. */
  isCanceled?: boolean
}

/** Or is making it. */
export const hasMade = (output?: CardOutput) => !!output && (output.results.length > 0 || output.run !== undefined)

/** The result that stands for the card. */
export function shownResult({ results }: CardOutput, preferred?: CanvasCard['preferred']): CardResult | undefined {
  const isNewest = preferred?.newest === results[0]?.url
  return (isNewest && results.find(({ url }) => url === preferred?.url)) || results[0]
}

export type BoardOutputs = Record<string, CardOutput>

/** One chapter's board, as the page gets it. */
export interface BoardState {
  scope: CanvasChapterScope
  projectTitle: string
  isTeamProject?: boolean
  chapterTitle: string
  mode: CanvasMode
  content: BoardContent
  outputs: BoardOutputs
}

/** What the backend tells the page while it is open. */
export type BackendEvent =
  { type: 'board'; chapterId: string } | { type: 'output'; chapterId: string; cardId: string; output: CardOutput }
