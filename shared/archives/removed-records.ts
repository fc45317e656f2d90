/*
 * Puts into words what a project loses by an overwrite, one line per kind of record. The held
 * workspace is first merged with the selected modules of the incoming one, and a held record whose
 * id the result lacks counts as removed. Knowledge documents lie outside the workspace and are
 * compared apart. Pictures are counted only on cards that stay, and covers are compared along with
 * them.
 */
import { ASSET_KIND_LIST, type AssetRecord, assetImagesOf } from '@shared/assets/kinds'
import { isReferenceDocument } from '@shared/knowledge/reference-documents'
import type { KnowledgeDocument } from '@shared/knowledge/types'
import { containsOnlyDefaultWorkflowDocuments } from '@shared/outline/workflow-documents'
import { isPlaceholderVolumeSummary } from '@shared/stand-ins/outline'
import { listed } from '@shared/text/listed'
import { getChapterCharacterCount } from '@shared/text/plain-text'
import type { ProjectWorkspace } from '@shared/workspace/types'
import { withSelectedFields } from './fields'
import type { ModuleSelection } from './modules'
import type { ArchiveRecords } from './types'

type Records = Omit<ArchiveRecords, 'referenceWorks'>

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
  // The two texts are joined, so characters in either one make the chapter count as written.
  if ('humanizedContent' in record) return getChapterCharacterCount(record.content + record.humanizedContent) === 0
  // Records without this key always count as written, so their loss is reported.
  if (!('workflowDocuments' in record)) return false
  return isPlaceholderVolumeSummary(record.summary) && containsOnlyDefaultWorkflowDocuments(record.workflowDocuments)
}

/** Summaries are made again with their chapters, and documents of a reference work are the library's. */
function removedDocuments(held: KnowledgeDocument[], incoming: KnowledgeDocument[]): string[] {
  // Ids and titles share one set: a held document stays off the list if an incoming one has its id
  // or, under another id, its title.
  const staying = new Set(incoming.flatMap(({ id, title }) => [id, title]))
  return held
    .filter((document) => !isReferenceDocument(document) && document.sourceType !== 'chapter-summary')
    .filter(({ id, title }) => !staying.has(id) && !staying.has(title))
    .map(({ title }) => title)
}

/** The pictures that go from a card or from the covers, though the card stays. */
function removedPictures(held: Records, incoming: Records, after: ProjectWorkspace, selected: ModuleSelection) {
  // With three pictures before and one of them staying, this gives the name followed by "2 张";
  // with none lost, an empty list that flatMap drops.
  const countOf = (name: string, before: string[], staying: string[]) => {
    const { length } = before.filter((image) => !staying.includes(image))
    return length > 0 ? [`${name} ${length} 张`] : []
  }
  const coversOf = ({ project }: Records) => project.coverHistory.map(({ cover }) => cover)
  const ofCards = ASSET_KIND_LIST.flatMap(({ collection }) => {
    const staying = new Map<string, AssetRecord>(after[collection].map((record) => [record.id, record]))
    return held.workspace[collection].flatMap((record) => {
      const next = staying.get(record.id)
      return next ? countOf(record.name, assetImagesOf(record), assetImagesOf(next)) : []
    })
  })
  // Covers belong to the project record, so they can go only when that module is selected.
  return selected.has('project') ? [...ofCards, ...countOf('封面', coversOf(held), coversOf(incoming))] : ofCards
}

/** A line for each kind of record that an overwrite removes. The chapters of `held` come with their bodies. */
export function describeRemoved(held: Records, incoming: Records, selected: ModuleSelection): string[] {
  const { workspace } = held
  // Modules that are not selected keep the held lists here, so nothing of theirs shows up as
  // removed.
  const after = withSelectedFields(workspace, incoming.workspace, selected)
  const characterNames = new Map(workspace.characters.map(({ id, name }) => [id, name]))
  // A volume that a remaining chapter still refers to is not listed, even if the merged outline
  // lacks it.
  const usedVolumes = after.chapters.map(({ volumeId }) => volumeId)

  function nameOf(record: NamedRecord): string {
    if ('title' in record) return record.title
    if ('name' in record) return record.name
    // A relationship has no name of its own. Its two come from the held characters, since the
    // merged workspace may have lost them.
    return [record.fromCharacterId, record.toCharacterId].map((id) => characterNames.get(id)).join('与')
  }

  const removed = Object.entries(NAMED).map(([kind, list]): [string, string[]] => {
    const staying = new Set([...after[list].map(({ id }) => id), ...usedVolumes])
    const records: NamedRecord[] = workspace[list].filter((record) => !staying.has(record.id) && !isUnwritten(record))
    return [kind, records.map(nameOf)]
  })
  if (selected.has('knowledgeDocuments'))
    removed.push(['知识文档', removedDocuments(held.knowledgeDocuments, incoming.knowledgeDocuments)])
  removed.push(['图片', removedPictures(held, incoming, after, selected)])
  // Kinds without losses leave no line, so an empty result means there is nothing to report.
  return removed.flatMap(([kind, names]) => (names.length > 0 ? `${kind}：${listed(names, '个')}` : []))
}
