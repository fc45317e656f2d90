import { normalizeDramaMode } from '@shared/projects/options'
import {
  asList,
  asRecord,
  asText,
  choice,
  clamp,
  finiteNumber,
  isOneOf,
  isRecord,
  nowIso,
  recordList,
  trimmedText,
  type UnknownRecord,
  uniqueTrimmedList,
} from '@shared/values'
import type { FusionContinuitySnapshot } from './continuity-types'
import {
  FUSION_ADAPTATION_MODES,
  type FusionAllocationPlan,
  type FusionEpisodeGroup,
  type FusionEpisodeSlot,
  type FusionWorkspaceState,
  REVERSE_STAGE_IDS,
} from './types'

const GROUP_SIZE = 10
const DEFAULT_EPISODE_COUNT = 60
const MAX_EPISODE_COUNT = 200

export interface FusionBoardRequest
  extends Pick<FusionWorkspaceState, 'projectKind' | 'targetEpisodeCount' | 'targetPlatform' | 'dramaMode'> {
  selectedReferenceWorkIds?: readonly string[]
}

export const emptyAllocationPlan = (updatedAt = nowIso()): FusionAllocationPlan => ({
  status: 'idle',
  allocations: [],
  coverageWarnings: [],
  updatedAt,
})

function freshGroup(index: number, episodeCount: number, now: string): FusionEpisodeGroup {
  const startEpisode = index * GROUP_SIZE + 1
  const endEpisode = Math.min(episodeCount, startEpisode + GROUP_SIZE - 1)
  return {
    id: `fusion-group-${startEpisode}-${endEpisode}`,
    startEpisode,
    endEpisode,
    collapsed: index > 0,
    macroSources: [],
    reviewStatus: 'idle',
    instruction: '',
    error: '',
    updatedAt: now,
    allocationPlan: emptyAllocationPlan(now),
  }
}

export function freshSlot(episodeNumber: number): FusionEpisodeSlot {
  return {
    episodeNumber,
    sourceBlocks: [],
    draft: null,
    dirty: false,
    appliedAt: '',
    outlineItemId: '',
    chapterId: '',
    scriptDraft: null,
  }
}

export function createFusionWorkspaceState(request: FusionBoardRequest): FusionWorkspaceState {
  const count = clamp(
    Math.round(finiteNumber(request.targetEpisodeCount) ?? DEFAULT_EPISODE_COUNT),
    1,
    MAX_EPISODE_COUNT,
  )
  const now = nowIso()
  return {
    version: 1,
    projectKind: request.projectKind,
    targetEpisodeCount: count,
    targetPlatform: trimmedText(request.targetPlatform),
    dramaMode: request.dramaMode,
    selectedReferenceWorkIds: uniqueTrimmedList(request.selectedReferenceWorkIds),
    stagedSources: [],
    continuityLedger: '',
    globalInstruction: '',
    adaptationStageContract: [],
    adaptationCharacterLedger: [],
    adaptationRelationshipLedger: [],
    continuitySnapshots: [],
    activeContinuitySnapshot: null,
    scriptGenerationState: {
      status: 'idle',
      requestedStart: 1,
      requestedEnd: count,
      completedEpisodes: [],
      failedEpisodes: [],
      error: '',
      updatedAt: now,
    },
    groups: Array.from({ length: Math.ceil(count / GROUP_SIZE) }, (_, index) => freshGroup(index, count, now)),
    episodes: Array.from({ length: count }, (_, index) => freshSlot(index + 1)),
    reverseStages: REVERSE_STAGE_IDS.map((id, index) => ({
      id,
      status: index === 0 ? 'idle' : 'locked',
      draft: null,
      instruction: '',
      updatedAt: now,
    })),
    viewport: { x: 300, y: 64, zoom: 0.9 },
    createdAt: now,
    updatedAt: now,
  }
}

/** The entries belong to the studio and stay as it wrote them. */
function storedList<Entry>(value: unknown): Entry[] {
  return [...asList(value)] as Entry[]
}

/** An archive or a teammate can bring anything, and one entry that is no record would keep the studio from opening. */
const storedRecords = <Entry>(value: unknown) => storedList<Entry>(recordList(value))

/** A count that was damaged must not cost the board its slots. */
function storedEpisodeCount(stored: UnknownRecord): number {
  const slotNumbers = recordList(stored.episodes).map((slot) => finiteNumber(slot.episodeNumber) ?? 0)
  return finiteNumber(stored.targetEpisodeCount) ?? Math.max(DEFAULT_EPISODE_COUNT, ...slotNumbers)
}

function restoreGroup(fresh: FusionEpisodeGroup, storedGroups: UnknownRecord[]): FusionEpisodeGroup {
  const stored =
    storedGroups.find((group) => group.id === fresh.id) ??
    storedGroups.find((group) => group.startEpisode === fresh.startEpisode)
  if (!stored) return fresh
  const plan = asRecord(stored.allocationPlan)
  return {
    ...fresh,
    ...stored,
    // A group is read episode by episode, and a made-up end would never come.
    startEpisode: fresh.startEpisode,
    endEpisode: fresh.endEpisode,
    macroSources: storedRecords(stored.macroSources),
    instruction: asText(stored.instruction),
    allocationPlan: { ...fresh.allocationPlan, ...plan, allocations: storedRecords(plan.allocations) },
  }
}

function restoreSlot(fresh: FusionEpisodeSlot, storedSlots: UnknownRecord[]): FusionEpisodeSlot {
  const slot = { ...fresh, ...storedSlots.find((stored) => stored.episodeNumber === fresh.episodeNumber) }
  return { ...slot, sourceBlocks: storedRecords(slot.sourceBlocks), scriptDraft: slot.scriptDraft ?? null }
}

const EMPTY_SNAPSHOT: FusionContinuitySnapshot = {
  schemaVersion: 1,
  throughEpisode: 0,
  generatedAt: '',
  authoritativeEpisodeNumbers: [],
  episodeProgress: [],
  activeCharacters: [],
  relationshipProgress: [],
  openThreads: [],
  resolvedBeats: [],
  continuityLedger: '',
  inputFingerprint: '',
}

const restoreSnapshot = (stored: unknown): FusionContinuitySnapshot | null =>
  isRecord(stored) ? { ...EMPTY_SNAPSHOT, ...stored } : null

/** Null for a project without a board. Fields that are not named here pass through. */
export function normalizeFusionWorkspaceState(value: unknown): FusionWorkspaceState | null {
  if (!isRecord(value)) return null
  const { adaptationMode, adaptationRunId: storedRunId, ...stored } = value
  const fresh = createFusionWorkspaceState({
    projectKind: choice(stored.projectKind, ['novel'], 'short-drama'),
    targetEpisodeCount: storedEpisodeCount(stored),
    targetPlatform: asText(stored.targetPlatform),
    dramaMode: normalizeDramaMode(stored.dramaMode),
  })
  const adaptationRunId = asText(storedRunId)
  const viewport = asRecord(stored.viewport)
  const groups = recordList(stored.groups)
  const slots = recordList(stored.episodes)
  const stages = recordList(stored.reverseStages)
  return {
    ...fresh,
    ...stored,
    projectKind: fresh.projectKind,
    targetEpisodeCount: finiteNumber(stored.targetEpisodeCount) ?? fresh.targetEpisodeCount,
    targetPlatform: asText(stored.targetPlatform),
    dramaMode: fresh.dramaMode,
    selectedReferenceWorkIds: storedList(stored.selectedReferenceWorkIds),
    stagedSources: storedRecords(stored.stagedSources),
    continuityLedger: asText(stored.continuityLedger),
    globalInstruction: asText(stored.globalInstruction),
    adaptationStageContract: storedRecords(stored.adaptationStageContract),
    adaptationCharacterLedger: storedRecords(stored.adaptationCharacterLedger),
    adaptationRelationshipLedger: storedRecords(stored.adaptationRelationshipLedger),
    continuitySnapshots: storedRecords(stored.continuitySnapshots),
    activeContinuitySnapshot: restoreSnapshot(stored.activeContinuitySnapshot),
    scriptGenerationState: { ...fresh.scriptGenerationState, ...asRecord(stored.scriptGenerationState) },
    groups: fresh.groups.map((group) => restoreGroup(group, groups)),
    episodes: fresh.episodes.map((slot) => restoreSlot(slot, slots)),
    reverseStages: fresh.reverseStages.map((stage) => ({ ...stage, ...stages.find(({ id }) => id === stage.id) })),
    viewport: {
      x: finiteNumber(viewport.x) ?? fresh.viewport.x,
      y: finiteNumber(viewport.y) ?? fresh.viewport.y,
      zoom: finiteNumber(viewport.zoom) ?? fresh.viewport.zoom,
    },
    ...(isOneOf(adaptationMode, FUSION_ADAPTATION_MODES) && { adaptationMode }),
    ...(adaptationRunId && { adaptationRunId }),
  }
}
