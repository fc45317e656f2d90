// A draft holds the candidates of one run, with the user's choices and edits, until the review is completed.

import { sha256Hex } from '@shared/text/sha256'
import { asList, asRecord, asText, isRecord, numberInRange, type UnknownRecord } from '@shared/values'
import type { AssetExtractionRecord, AssetExtractionType } from '../types'
import type { AppearanceReviewCandidate, CharacterReviewCandidate } from './character-candidates'
import type { PropReviewCandidate } from './prop-candidates'
import type { ReviewRow } from './rows'
import type { SceneExtractionCandidate } from './scene-candidates'
import type { SceneFamilyExtractionCandidate } from './scene-families'

export interface AssetExtractionReview<Candidate extends ReviewRow = ReviewRow> {
  /** When the draft was first shown. Its updates keep it. */
  requestId: number
  projectId: string
  runId?: string
  /** When its run began. */
  startedAt?: string
  projectTitle: string
  candidates: Candidate[]
  progressDone: number
  progressTotal: number
  processedChapters: AssetExtractionRecord[]
  error?: string
  appearances?: ReviewRow[]
  familyCandidates?: ReviewRow[]
}

export interface CharacterExtractionReview extends AssetExtractionReview<CharacterReviewCandidate> {
  appearances: AppearanceReviewCandidate[]
  rawCharacterCount: number
  rawAppearanceCount: number
}

export interface SceneExtractionReview extends AssetExtractionReview<SceneExtractionCandidate> {
  autoDescriptionMode: boolean
  familyCandidates: SceneFamilyExtractionCandidate[]
  rawSceneCount: number
}

export interface PropExtractionReview extends AssetExtractionReview<PropReviewCandidate> {
  rawPropCount: number
}

export interface ReviewOf {
  characters: CharacterExtractionReview
  scenes: SceneExtractionReview
  props: PropExtractionReview
}

/** By type, then by project. */
export type ReviewsByType = { [Type in AssetExtractionType]: Record<string, ReviewOf[Type]> }

export const noReviews = (): ReviewsByType => ({ characters: {}, scenes: {}, props: {} })

/** Drafts of long-text jobs are `shared`, those of extraction runs `legacy`. */
export type ReviewEngine = 'legacy' | 'shared'

export function assetExtractionReviewEngine(draft: unknown): ReviewEngine {
  return asText(asRecord(draft).runId).startsWith('ltd_') ? 'shared' : 'legacy'
}

/** Such a draft is what a run leaves that fails at its first step. It holds nothing back and opens no review. */
export function isEmptyReview(draft: AssetExtractionReview): boolean {
  const lists = [draft.candidates, draft.processedChapters, draft.appearances, draft.familyCandidates]
  return draft.progressDone <= 0 && !lists.some((list) => list?.length)
}

const count = (value: unknown) => numberInRange(value, 0) ?? 0

const OWN_FIELDS: Record<AssetExtractionType, (stored: UnknownRecord) => UnknownRecord> = {
  characters: (stored) => ({
    appearances: stored.appearances,
    rawCharacterCount: count(stored.rawCharacterCount),
    rawAppearanceCount: count(stored.rawAppearanceCount),
  }),
  scenes: (stored) => ({
    autoDescriptionMode: stored.autoDescriptionMode === true,
    familyCandidates: asList(stored.familyCandidates),
    rawSceneCount: count(stored.rawSceneCount),
  }),
  props: (stored) => ({ rawPropCount: count(stored.rawPropCount) }),
}

/** Checks the frame of a draft. Its rows are the panel's, and pass as they are. */
export function normalizeAssetExtractionReview<Type extends AssetExtractionType>(
  assetType: Type,
  projectId: string,
  stored: unknown,
): ReviewOf[Type] | undefined {
  if (!projectId || !isRecord(stored) || stored.projectId !== projectId) return undefined
  if (!Array.isArray(stored.candidates)) return undefined
  if (assetType === 'characters' && !Array.isArray(stored.appearances)) return undefined
  const draft: AssetExtractionReview = {
    requestId: numberInRange(stored.requestId, Number.NEGATIVE_INFINITY) ?? Date.now(),
    projectId,
    ...(typeof stored.runId === 'string' && { runId: stored.runId }),
    ...(typeof stored.startedAt === 'string' && { startedAt: stored.startedAt }),
    projectTitle: asText(stored.projectTitle),
    candidates: stored.candidates,
    progressDone: count(stored.progressDone),
    progressTotal: count(stored.progressTotal),
    processedChapters: Array.isArray(stored.processedChapters) ? stored.processedChapters : [],
    ...(typeof stored.error === 'string' && { error: stored.error }),
    ...OWN_FIELDS[assetType](stored),
  }
  return draft as ReviewOf[Type]
}

interface IdScope {
  projectId: string
  runId?: string
  requestId?: number
}

/** The same for the same candidate of the same run, so that writing it twice makes one asset. */
export function extractionAssetId(
  { projectId, runId, requestId }: IdScope,
  kind: AssetExtractionType | 'scene-family' | 'appearance',
  key: string,
): string {
  return `extract-${kind}-${sha256Hex(JSON.stringify([projectId, runId || requestId, kind, key]))}`
}

export function allocateExtractionReviewIds<
  Draft extends IdScope & { candidates: unknown[]; familyCandidates?: unknown[] },
>(assetType: AssetExtractionType, draft: Draft): Draft {
  const withIds = (rows: unknown[], kind: AssetExtractionType | 'scene-family') =>
    rows.map((row) =>
      isRecord(row) && typeof row.key === 'string'
        ? { ...row, extractionAssetId: extractionAssetId(draft, kind, row.key) }
        : row,
    )
  return {
    ...draft,
    candidates: withIds(draft.candidates, assetType),
    ...(draft.familyCandidates && { familyCandidates: withIds(draft.familyCandidates, 'scene-family') }),
  }
}
