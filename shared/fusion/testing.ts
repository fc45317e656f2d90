/*
 * Builds small fusion records for tests: a board from the real state factory, and source blocks,
 * outline drafts and script drafts from literal defaults. The literal builders spread the caller's
 * fields last, so a test names just what matters to it and its value wins over the default.
 */
import { createFusionWorkspaceState } from './state'
import type { FusionEpisodeDraft, FusionScriptDraft, FusionSourceSnapshot, FusionWorkspaceState } from './types'

export function aBoard(targetEpisodeCount = 80): FusionWorkspaceState {
  return createFusionWorkspaceState({
    projectKind: 'short-drama',
    targetEpisodeCount,
    targetPlatform: '',
    dramaMode: 'domestic',
  })
}

/**
 * The id also serves as document id and label, so two blocks with different ids differ in all
 * three unless `fields` says otherwise.
 */
export function aBlock(id: string, fields: Partial<FusionSourceSnapshot> = {}): FusionSourceSnapshot {
  return {
    id,
    documentId: id,
    referenceWorkId: 'work',
    sourceTitle: '灯船',
    sourceFileName: '',
    label: id,
    unitLabel: '章',
    granularity: 'single',
    startUnit: 0,
    endUnit: 0,
    content: '',
    ...fields,
  }
}

/** A plot card of an adaptation. */
export const aCard = (id: string, startUnit: number, endUnit: number): FusionSourceSnapshot =>
  aBlock(id, { cardId: id, granularity: 'ten', unitLabel: '集', startUnit, endUnit })

/**
 * Spreading copies this shallowly, so all drafts share the two arrays. Replace them through
 * `fields` instead of pushing to them.
 */
const CANDIDATE = {
  title: '',
  sourceEvidenceRefs: [],
  dialogueAnchors: [],
  inputFingerprint: '',
  generatedAt: '',
  instruction: '',
}

export function aDraft(fields: Partial<FusionEpisodeDraft> = {}): FusionEpisodeDraft {
  return {
    ...CANDIDATE,
    wordTarget: '1000',
    conflict: '',
    summary: '',
    endingHook: '',
    sourceEvidence: [],
    status: 'candidate',
    ...fields,
  }
}

export function aScript(fields: Partial<FusionScriptDraft> = {}): FusionScriptDraft {
  return {
    ...CANDIDATE,
    episodeNumber: 1,
    screenplay: '',
    durationSeconds: 0,
    sceneCount: 0,
    continuityLedger: '',
    validationWarnings: [],
    status: 'candidate',
    error: '',
    ...fields,
  }
}
