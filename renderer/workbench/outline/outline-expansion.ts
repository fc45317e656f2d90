// New outline items from the AI. An answer goes to the project that asked, whichever is open by then.
import { flawOf, requestAi } from '@renderer/ai/client'
import { buildReferenceUsageLabel } from '@renderer/ai/context/references'
import { trackAi } from '@renderer/ai/tracked'
import type { AppStore } from '@renderer/store'
import type { CutMark } from '@shared/ai/types'
import type { OutlineNodeDraft } from '@shared/ai/writing-results'
import { bookOf } from '@shared/chapters/book'
import { noteExpansion } from '@shared/outline/expansion-notes'
import { followingTitles, nextUnitNumber } from '@shared/outline/next-number'
import type { OutlineItem, OutlineVolume } from '@shared/outline/types'
import type { ProjectRecord } from '@shared/projects/types'
import { UNTOLD_PLOT } from '@shared/stand-ins/texts'
import { normalizeShortDramaEpisodeTitle } from '@shared/text/episode-titles'
import { normalizeLookupKey, readUnitTitle } from '@shared/text/unit-titles'
import { unitWordsOf } from '@shared/text/unit-words'
import { buildBatchRequest, buildItemRequest } from './outline-requests'

const EXPANSION = { kind: 'outline', panel: 'outline', leastTimeoutMs: 300_000 }

export const itemExpansionKey = (projectId: string) => `outline-expand:${projectId}`
export const volumeExpansionKey = (volumeId: string) => `outline-expand-volume:${volumeId}`

export interface Expansion {
  firstItemId: string
  notice: string
  /** Not if the model has refused a part, or left it out. */
  isWhole: boolean
}

interface AddedItem extends OutlineNodeDraft {
  id: string
}

/** Models may begin with the nodes that they were shown. A number and a name together tell one. */
function withoutRepeated(entries: readonly OutlineNodeDraft[], items: readonly OutlineItem[]): OutlineNodeDraft[] {
  const known = new Set(items.map(({ title }) => normalizeLookupKey(title)))
  return entries.filter(({ title }) => !(readUnitTitle(title)?.name && known.has(normalizeLookupKey(title))))
}

/** They are numbered on from those that the volume has by now. What has no plot is `missing`. */
function addItems(store: AppStore, project: ProjectRecord, volumeId: string, given: OutlineNodeDraft[]) {
  const workspace = store.projectWorkspaces[project.id]
  const volume = workspace?.outlineVolumes.find(({ id }) => id === volumeId)
  if (!workspace) throw new Error('项目已不存在，本次结果未保存')
  if (!volume) throw new Error(`${unitWordsOf(project.projectKind).volume}已不存在，本次结果未保存`)
  const { outlineVolumes, outlineItems } = workspace
  const added = withoutRepeated(given, bookOf(workspace).presentPlan())
  const entries = added.filter(({ summary }) => summary)
  if (entries.length === 0) throw new Error('AI 只重复了已有的节点，没有新增')
  const names = entries.map(({ title }) => title)
  const units = store.getPlottedUnits(project.id)
  const firstEpisode = nextUnitNumber(outlineVolumes, volumeId, units, 'short-drama')
  const titles =
    project.projectKind === 'short-drama'
      ? names.map((title, index) => normalizeShortDramaEpisodeTitle(title, firstEpisode + index, '新剧情节点'))
      : followingTitles(names, outlineVolumes, volumeId, outlineItems, units)
  const items = entries.map((entry, index): AddedItem => {
    const item = { ...entry, title: titles[index] ?? entry.title }
    return { ...item, id: store.createOutlineItem({ ...item, volumeId, status: 'planned' }, project.id) }
  })
  return { items, missing: added.filter(({ summary }) => !summary) }
}

const referenceNote = (store: AppStore, project: ProjectRecord) =>
  buildReferenceUsageLabel(project.selectedReferenceWorkIds, store.referenceWorks)

const noteFlaw = (result: CutMark) => {
  const flaw = flawOf(result)
  return flaw ? `（${flaw}）` : ''
}

/** By hand. The next one joins its volume, also after a look at another page. */
export const lastAdded = { id: '' }

/** Where a single new item goes: to the volume that is being written. */
export function expansionVolume(store: AppStore): OutlineVolume | undefined {
  return store.findAuthorVolume() ?? store.outlineVolumes[0]
}

export async function expandOutline(store: AppStore, project: ProjectRecord): Promise<Expansion> {
  const volume = expansionVolume(store)
  if (!volume) throw new Error(`请先创建一个${unitWordsOf(project.projectKind).volume}`)
  const task = {
    ...EXPANSION,
    key: itemExpansionKey(project.id),
    label: 'AI 扩写大纲',
    description: '正在补充一条剧情大纲节点',
  }
  const { result } = await trackAi(task, async (run) => requestAi(await buildItemRequest(store, volume), run))

  const { items } = addItems(store, project, volume.id, [{ ...result, summary: result.summary || UNTOLD_PLOT }])
  return {
    firstItemId: items[0]?.id ?? '',
    isWhole: !flawOf(result),
    notice: `AI 已补充新的大纲节点${noteFlaw(result)}；${referenceNote(store, project)}`,
  }
}

export async function expandVolume(store: AppStore, project: ProjectRecord, volume: OutlineVolume): Promise<Expansion> {
  const task = {
    ...EXPANSION,
    key: volumeExpansionKey(volume.id),
    label: `AI 补全${unitWordsOf(project.projectKind).volume}·${volume.title}`,
    description: `正在为《${volume.title}》补充 3-5 个剧情节点`,
  }
  const { result } = await trackAi(task, async (run) => requestAi(await buildBatchRequest(store, volume), run))

  const { entries } = result
  if (entries.length === 0) throw new Error('AI 没有返回有效的大纲节点')
  const { items, missing } = addItems(store, project, volume.id, entries)
  const notes = noteExpansion(unitWordsOf(project.projectKind).volume, volume.title, items)
  for (const key of ['task_plan', 'pending_hooks'] as const)
    store.appendWorkflowDocumentEntry(volume.id, key, notes[key].title, notes[key].text, project.id)
  // The numbers that they came with are those of others by now.
  const names = missing.map(({ title }) => `《${readUnitTitle(title)?.name || title}》`).join('')
  const lack = names && `，没有写出${names}`
  return {
    firstItemId: items[0]?.id ?? '',
    isWhole: !lack && !flawOf(result),
    notice: `已为 ${volume.title} 补充 ${items.length} 个大纲节点${lack}${noteFlaw(result)}；${referenceNote(store, project)}`,
  }
}
