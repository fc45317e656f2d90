import { isPlaceholderVolumeSummary } from '@shared/outline/placeholders'
import { containsOnlyDefaultWorkflowDocuments } from '@shared/outline/workflow-documents'
import { getChapterCharacterCount } from '@shared/text/plain-text'
import type { ProjectWorkspace } from '@shared/workspace/types'
import { withSelectedFields } from './fields'
import type { ModuleSelection } from './modules'

const SHOWN_NAMES = 5

/** What an author calls by its name. */
const NAMED = {
  章节: 'chapters',
  分卷: 'outlineVolumes',
  大纲: 'outlineItems',
  世界观: 'worldviewEntries',
  剧情线索: 'plotThreads',
  角色: 'characters',
  势力: 'organizations',
  关系: 'characterRelationships',
  场景: 'sceneLocations',
  道具: 'propItems',
  灵感: 'inspirationEntries',
} as const satisfies Record<string, keyof ProjectWorkspace>

type NamedRecord = ProjectWorkspace[(typeof NAMED)[keyof typeof NAMED]][number]

/** Nobody misses a chapter without text, or a volume that says no more than that it is one. */
function isUnwritten(record: NamedRecord): boolean {
  if ('humanizedContent' in record) return getChapterCharacterCount(record.content + record.humanizedContent) === 0
  if (!('workflowDocuments' in record)) return false
  return isPlaceholderVolumeSummary(record.summary) && containsOnlyDefaultWorkflowDocuments(record.workflowDocuments)
}

/** A line for each kind of record that an overwrite removes. The chapters of `held` come with their bodies. */
export function describeRemoved(
  held: ProjectWorkspace,
  incoming: ProjectWorkspace,
  selected: ModuleSelection,
): string[] {
  const after = withSelectedFields(held, incoming, selected)
  const names = new Map(held.characters.map(({ id, name }) => [id, name]))
  const usedVolumes = after.chapters.map(({ volumeId }) => volumeId)

  function nameOf(record: NamedRecord): string {
    if ('title' in record) return record.title
    if ('name' in record) return record.name
    return [record.fromCharacterId, record.toCharacterId].map((id) => names.get(id)).join('与')
  }

  return Object.entries(NAMED).flatMap(([kind, list]) => {
    const staying = new Set([...after[list].map(({ id }) => id), ...usedVolumes])
    const removed: NamedRecord[] = held[list].filter((record) => !staying.has(record.id) && !isUnwritten(record))
    const shown = removed.slice(0, SHOWN_NAMES).map(nameOf).join('、')
    const rest = removed.length > SHOWN_NAMES ? ` 等 ${removed.length} 个` : ''
    return removed.length > 0 ? `${kind}：${shown}${rest}` : []
  })
}
