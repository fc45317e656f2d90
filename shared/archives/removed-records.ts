import { getChapterCharacterCount } from '@shared/text/plain-text'
import type { ProjectWorkspace } from '@shared/workspace/types'
import { withSelectedFields } from './fields'
import type { ModuleSelection } from './modules'

const SHOWN_NAMES = 5

/** What an author calls by its name. */
const NAMED = {
  章节: 'chapters',
  大纲: 'outlineItems',
  角色: 'characters',
  势力: 'organizations',
  场景: 'sceneLocations',
  道具: 'propItems',
  灵感: 'inspirationEntries',
} as const satisfies Record<string, keyof ProjectWorkspace>

type NamedRecord = ProjectWorkspace[(typeof NAMED)[keyof typeof NAMED]][number]

const isEmptyChapter = (record: NamedRecord) =>
  'humanizedContent' in record && getChapterCharacterCount(record.content + record.humanizedContent) === 0

/** A line for each kind of record that an overwrite removes. The chapters of `held` come with their bodies. */
export function describeRemoved(
  held: ProjectWorkspace,
  incoming: ProjectWorkspace,
  selected: ModuleSelection,
): string[] {
  const after = withSelectedFields(held, incoming, selected)
  return Object.entries(NAMED).flatMap(([kind, list]) => {
    const staying = new Set(after[list].map(({ id }) => id))
    const removed: NamedRecord[] = held[list].filter((record) => !staying.has(record.id) && !isEmptyChapter(record))
    const names = removed.slice(0, SHOWN_NAMES).map((record) => ('title' in record ? record.title : record.name))
    const rest = removed.length > SHOWN_NAMES ? ` 等 ${removed.length} 个` : ''
    return removed.length > 0 ? `${kind}：${names.join('、')}${rest}` : []
  })
}
