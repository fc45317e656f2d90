// Which documents of a reference work serve the request at hand.
import { finiteNumber, trimmedText } from '@shared/values'
import { isFingerprintDocument } from './reference-documents'
import type { KnowledgeDocument } from './types'

type Documents = readonly KnowledgeDocument[]

/** Where the request is in its own book. */
export interface PlaceInPlan {
  /** From 1. */
  chapter: number
  /** How many chapters the whole book is to have, not only those of its outline so far; 0 where nobody has said. */
  planned: number
}

/** What an adaptation has decided, such as 必须遵守, is told to the drama alone that was made from its run. */
export const isLentTo =
  (runId = '') =>
  ({ metadata }: KnowledgeDocument): boolean =>
    ['', runId].includes(trimmedText(metadata.adaptationRunId))

/** An extraction saves its documents one after the other. Earlier versions did not say which run wrote them. */
const RUN_MS = 10 * 60_000

const timeOf = ({ createdAt }: KnowledgeDocument) => Date.parse(createdAt) || 0
const runOf = ({ metadata }: KnowledgeDocument) => trimmedText(metadata.agentRun)

/** The style as it was described last, whichever project was open then. Earlier descriptions stay in the library. */
export function withLatestStyle(documents: Documents): KnowledgeDocument[] {
  const fingerprints = documents.filter(isFingerprintDocument)
  const [latest] = fingerprints.toSorted((a, b) => timeOf(b) - timeOf(a))
  const isInForce = (document: KnowledgeDocument) =>
    !latest ||
    (runOf(document) === runOf(latest) && (runOf(latest) !== '' || timeOf(latest) - timeOf(document) <= RUN_MS))
  return documents.filter((document) => !isFingerprintDocument(document) || isInForce(document))
}

interface Range {
  start: number
  end: number
}

/** The chapters of which a document tells the plot. */
export function toldChapters({ metadata }: KnowledgeDocument): Range | undefined {
  const start = finiteNumber(metadata.chapterStart) ?? 0
  return start > 0 ? { start, end: Math.max(start, finiteNumber(metadata.chapterEnd) ?? start) } : undefined
}

/**
 * Of the plot only what lies as far into its book as the request into its own, or has its number where nobody knows how
 * far that is. What has no place, such as 情绪模块, always serves.
 */
export function withPlotAtPlace(documents: Documents, place: PlaceInPlan | undefined): KnowledgeDocument[] {
  const ranges = documents.flatMap((document) => toldChapters(document) ?? [])
  if (!place || ranges.length === 0) return [...documents]
  const last = Math.max(...ranges.map(({ end }) => end))
  const { chapter, planned } = place
  const sought = Math.min(last, planned > chapter ? Math.ceil((chapter / planned) * last) : chapter)
  const distanceOf = ({ start, end }: Range) => Math.max(0, start - sought, sought - end)
  const nearest = Math.min(...ranges.map(distanceOf))
  return documents.filter((document) => {
    const range = toldChapters(document)
    // The list of all nodes begins with the first ones.
    return range ? distanceOf(range) === nearest : document.metadata.plotIndex !== true
  })
}
