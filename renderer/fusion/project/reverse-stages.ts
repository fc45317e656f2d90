// The opening material of a project, derived backwards from its confirmed outlines.
import { castBriefFor } from '@renderer/ai/context/cast'
import { roomOnLine } from '@renderer/ai/context/rooms'
import type { AppStore } from '@renderer/store'
import { nearestWithin } from '@shared/ai/context-budget'
import type { FusionReverseStage, FusionReverseStageId, FusionWorkspaceState } from '@shared/fusion/types'
import { describeTie } from '@shared/opening/known-material'
import { toldDocuments } from '@shared/opening/told-documents'
import { asList, nowIso, pickFields, scalarText, scalarTextList, type UnknownRecord } from '@shared/values'
import { isDeletedThere } from './outlines'

export const REVERSE_STAGE_LABELS: Record<FusionReverseStageId, string> = {
  story: '故事梗概',
  characters: '人物与关系',
  world: '世界与势力',
  positioning: '题材定位',
  title: '作品名',
  audit: '通篇检查',
}

/** Derived material needs all outlines in the project, but for those that their author has deleted there. */
export const hasAllOutlines = ({ episodes }: FusionWorkspaceState, store: AppStore): boolean =>
  episodes.every((episode) => episode.appliedAt !== '' || isDeletedThere(store, episode)) &&
  !episodes.every((episode) => isDeletedThere(store, episode))

export const changeStage = (
  board: FusionWorkspaceState,
  id: FusionReverseStageId,
  changes: Partial<FusionReverseStage>,
): FusionWorkspaceState => ({
  ...board,
  reverseStages: board.reverseStages.map((stage) =>
    stage.id === id ? { ...stage, ...changes, updatedAt: nowIso() } : stage,
  ),
})

/** The stage after it can be opened from now on. */
export function confirmStage(
  board: FusionWorkspaceState,
  id: FusionReverseStageId,
  draft: UnknownRecord,
): FusionWorkspaceState {
  const confirmed = changeStage(board, id, { draft, written: draft, status: 'confirmed' })
  const next = board.reverseStages[board.reverseStages.findIndex((stage) => stage.id === id) + 1]
  return next?.status === 'locked' ? changeStage(confirmed, next.id, { status: 'idle' }) : confirmed
}

/** In characters, of each list. */
const ROOM = 12_000

/** What earlier stages have settled is told as its author has it in the project by now. */
export function settledStages({ reverseStages }: FusionWorkspaceState, store: AppStore) {
  const { currentProject: project, characters, characterRelationships: ties, worldviewEntries, organizations } = store
  const within = <Item extends object>(list: readonly Item[]) => nearestWithin(list, 0, roomOnLine(ROOM))
  const settled: Partial<Record<FusionReverseStageId, UnknownRecord>> = {
    story: { documents: toldDocuments(store.currentWorkspace, project).filter(({ key }) => key !== 'findings') },
    characters: {
      characters: within(castBriefFor(characters)),
      relationships: within(ties.map((tie) => ({ tie: describeTie(tie, characters), description: tie.description }))),
    },
    world: {
      worldviewEntries: within(pickFields(worldviewEntries, 'type', 'title', 'content')),
      organizations: within(pickFields(organizations, 'name', 'type', 'description')),
    },
    positioning: { genre: project?.genre },
    title: { selectedTitle: project?.title },
  }
  return reverseStages.flatMap(({ id, status, draft }) =>
    status === 'confirmed' && draft ? { id, payload: settled[id] ?? draft } : [],
  )
}

const MEMBER_LABELS: Record<string, string> = {
  synopsis: '故事梗概',
  premise: '一句话前提',
  coreConflict: '核心冲突',
  emotionCurve: '情绪曲线',
  endingLogic: '结局逻辑',
  characters: '角色',
  relationships: '关系',
  worldviewEntries: '世界观',
  organizations: '组织',
  genre: '题材',
  selectedTitle: '作品名',
  summary: '先改什么',
  continuity: '前后不一致',
  openThreads: '没有收的钩子',
  pacing: '节奏',
}

function entryLine(entry: UnknownRecord, unit: string): string {
  const { fromName, toName, tags: _tags, form: _form, intensity: _intensity, episodes, openedIn, ...others } = entry
  const place = scalarTextList(episodes)
    .concat(scalarText(openedIn) || [])
    .map((number) => `第 ${number} ${unit}`)
  const people = fromName ? [`${scalarText(fromName)} → ${scalarText(toName)}`] : []
  return [...place, ...people, ...Object.values(others).map((value) => scalarText(value))].filter(Boolean).join(' · ')
}

/** What a stage would write, for its author to read. */
export function describeStage(payload: UnknownRecord, unit: string): { label: string; lines: string[] }[] {
  return Object.entries(payload).flatMap(([name, value]) => {
    const lines = Array.isArray(value)
      ? asList(value).map((entry) => (typeof entry === 'object' ? entryLine({ ...entry }, unit) : scalarText(entry)))
      : [scalarText(value)]
    const written = lines.filter(Boolean)
    return written.length > 0 ? [{ label: MEMBER_LABELS[name] ?? name, lines: written }] : []
  })
}
