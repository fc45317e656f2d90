// The opening material of a project, derived backwards from its confirmed outlines.
import type { AppStore } from '@renderer/store'
import type { FusionReverseStage, FusionReverseStageId, FusionWorkspaceState } from '@shared/fusion/types'
import {
  asList,
  finiteNumber,
  nowIso,
  recordList,
  scalarText,
  scalarTextList,
  type UnknownRecord,
} from '@shared/values'

export const REVERSE_STAGE_LABELS: Record<FusionReverseStageId, string> = {
  story: '故事梗概',
  characters: '人物与关系',
  world: '世界与势力',
  positioning: '题材定位',
  title: '作品名',
  audit: '通篇检查',
}

/** Derived material needs all outlines in the project. */
export function hasAllOutlines({ episodes }: FusionWorkspaceState, { outlineItems }: AppStore): boolean {
  const ids = new Set(outlineItems.map(({ id }) => id))
  return episodes.every(({ outlineItemId, appliedAt }) => appliedAt !== '' && ids.has(outlineItemId))
}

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
  const confirmed = changeStage(board, id, { draft, status: 'confirmed' })
  const next = board.reverseStages[board.reverseStages.findIndex((stage) => stage.id === id) + 1]
  return next?.status === 'locked' ? changeStage(confirmed, next.id, { status: 'idle' }) : confirmed
}

function createPeople(store: AppStore, { characters, relationships }: UnknownRecord): void {
  const ids = new Map(store.characters.map(({ id, name }) => [name.trim(), id]))
  // Each new one is listed first.
  for (const person of recordList(characters).toReversed()) {
    const name = scalarText(person.name)
    if (!name || ids.has(name)) continue
    const tags = scalarTextList(person.tags).map((label) => ({ label }))
    const fields = { name, role: scalarText(person.role), description: scalarText(person.description), tags }
    ids.set(name, store.createCharacter(fields))
  }
  for (const { fromName, toName, type, description, intensity } of recordList(relationships)) {
    const [fromCharacterId, toCharacterId] = [ids.get(scalarText(fromName)), ids.get(scalarText(toName))]
    if (!fromCharacterId || !toCharacterId) continue
    store.createCharacterRelationship({
      fromCharacterId,
      toCharacterId,
      type: scalarText(type),
      description: scalarText(description),
      intensity: finiteNumber(intensity) ?? 50,
    })
  }
}

function createWorld(store: AppStore, { worldviewEntries, organizations }: UnknownRecord): void {
  // Each new one is listed first.
  for (const { type, title, content } of recordList(worldviewEntries).toReversed()) {
    store.createWorldviewEntry({ type: scalarText(type), title: scalarText(title), content: scalarText(content) })
  }
  for (const { name, type, description, motto } of recordList(organizations).toReversed()) {
    store.createOrganization({
      name: scalarText(name),
      type: scalarText(type),
      description: scalarText(description),
      motto: scalarText(motto),
    })
  }
}

/** Into the open project. */
export function writeStage(store: AppStore, id: FusionReverseStageId, payload: UnknownRecord): void {
  const volumeId = store.outlineVolumes[0]?.id ?? ''
  const text = (name: string) => scalarText(payload[name])
  const writers: Record<FusionReverseStageId, () => void> = {
    story() {
      const setting = [
        `核心梗概：${text('premise')}`,
        `核心冲突：${text('coreConflict')}`,
        `情绪曲线：${text('emotionCurve')}`,
        `结局逻辑：${text('endingLogic')}`,
      ].join('\n')
      store.updateWorkflowDocument(volumeId, 'current_status', text('synopsis'))
      store.updateWorkflowDocument(volumeId, 'novel_setting', setting)
    },
    characters: () => createPeople(store, payload),
    world: () => createWorld(store, payload),
    positioning: () => store.updateProject(store.selectedProjectId, { genre: text('genre') }),
    title: () => {
      if (text('selectedTitle')) store.updateProject(store.selectedProjectId, { title: text('selectedTitle') })
    },
    audit: () => store.updateWorkflowDocument(volumeId, 'findings', JSON.stringify(payload, null, 2)),
  }
  writers[id]()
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
  const { fromName, toName, tags: _tags, intensity: _intensity, episodes, openedIn, ...others } = entry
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
