import { platformApi } from '@renderer/platform/api'
import type { MaterialModule } from '@shared/archives/json-envelope'
import { chapterKey } from '@shared/chapters/chapter-key'
import { hasWrittenContent } from '@shared/chapters/outline-sync'
import { inCommonVolumes } from '@shared/chapters/plan-links'
import { type ChapterOverwrite, isBlankChapter } from '@shared/chapters/reimport'
import type { ChapterRecord, ChapterVersionRecord } from '@shared/chapters/types'
import { withNotesOfPlan } from '@shared/outline/expansion-notes'
import { isDigest } from '@shared/text/digest'
import { findReplacedChapters, mergeImportedChapters } from '@shared/transfer/merge-chapters'
import { inPlanOrder, mergeImportedOutline } from '@shared/transfer/merge-outline'
import { matchRevision } from '@shared/transfer/revision'
import type { ImportMode, ImportModule, ImportPayloads } from '@shared/transfer/types'
import { STORY_COLLECTIONS } from '@shared/workspace/payload'
import type { ProjectWorkspace } from '@shared/workspace/types'
import type { ChapterBodies } from './chapters/bodies'
import type { ChapterHeadings } from './chapters/headings'
import { joinVersions, listChapterVersions } from './chapters/stored-versions'
import type { StoreCore } from './core'
import { renumbered } from './core/lists'
import type { EntityImages } from './images/entity-images'

type Importer<Module extends ImportModule> = (
  payload: ImportPayloads[Module],
  mode: ImportMode,
  projectId: string,
) => Promise<string[]>

type ChapterTexts = Pick<ChapterRecord, 'content' | 'humanizedContent'>

interface ChapterImport {
  /** The chapters whose text it may replace. */
  replacedIds: string[]
  merge(held: ProjectWorkspace): ChapterOverwrite & Partial<Pick<ProjectWorkspace, 'outlineItems'>>
}

const READS_AT_ONCE = 100
/** A new book has a volume and a chapter already. */
const STORY_MATERIAL = STORY_COLLECTIONS.filter((name) => name !== 'outlineVolumes' && name !== 'chapters')
const PROJECT_GONE = '项目已不存在，未执行导入'

export function createModuleImport(
  core: StoreCore,
  { syncWorkspaceImageEntityOperation }: Pick<EntityImages, 'syncWorkspaceImageEntityOperation'>,
  { whileTitlesChange }: ChapterHeadings,
  { readBookTexts }: ChapterBodies,
) {
  const { state, ledger, workspaces, persistence } = core

  /** Past the store: every body put there would redraw the page, only to push another one out. */
  async function readTexts(projectId: string, chapter: ChapterRecord): Promise<[string, ChapterTexts]> {
    const { id, title, humanizedContent } = chapter
    if (!ledger.cold.has(chapterKey(projectId, id)) && !isDigest(humanizedContent)) return [id, chapter]
    const stored = await core.bodies.readStoredChapter(projectId, id)
    if (!stored) throw new Error(`“${title || id}”正文读取失败`)
    return [id, stored]
  }

  /** The texts that an overwriting import is about to replace, by chapter id. */
  async function readReplacedTexts(projectId: string, ids: readonly string[]) {
    const texts: [string, ChapterTexts][] = []
    for (let start = 0; start < ids.length; start += READS_AT_ONCE) {
      const batch = ids.slice(start, start + READS_AT_ONCE).flatMap((id) => workspaces.findChapter(projectId, id) ?? [])
      texts.push(...(await Promise.all(batch.map((chapter) => readTexts(projectId, chapter)))))
    }
    return new Map(texts)
  }

  /** What has come in finds its counterpart, and the volume of that. */
  function withPlaces(projectId: string, held: ProjectWorkspace, next: ProjectWorkspace): ProjectWorkspace {
    const known = new Set([...held.chapters, ...held.outlineItems].map(({ id }) => id))
    return inCommonVolumes(workspaces.withLinks(projectId, held, next), (id) => !known.has(id))
  }

  /** `versions` are those that the import has to know, of which the page holds its own only. */
  async function runChapterImport(
    projectId: string,
    versions: ChapterVersionRecord[],
    plan: (held: ProjectWorkspace) => ChapterImport,
  ) {
    const keyOf = (chapterId: string) => chapterKey(projectId, chapterId)
    const withVersions = (held: ProjectWorkspace): ProjectWorkspace => ({
      ...held,
      chapterVersions: joinVersions(held.chapterVersions, versions),
    })
    core.editorFlushes.call()
    await persistence.flushChapterMutations()
    const { replacedIds, merge } = plan(withVersions(workspaces.getProjectWorkspace(projectId)))
    const texts = await readReplacedTexts(projectId, replacedIds)
    core.editorFlushes.call()
    if (!workspaces.findProject(projectId)) throw new Error(PROJECT_GONE)

    const withTexts = (chapter: ChapterRecord) => {
      const read = texts.get(chapter.id)
      if (!read) return chapter
      const content = ledger.cold.has(keyOf(chapter.id)) ? read.content : chapter.content
      const humanizedContent = isDigest(chapter.humanizedContent) ? read.humanizedContent : chapter.humanizedContent
      return { ...chapter, content, humanizedContent }
    }
    const held = workspaces.getProjectWorkspace(projectId)
    const { importedChapterIds, removedChapterIds, ...collections } = merge(
      withVersions({ ...held, chapters: held.chapters.map(withTexts) }),
    )
    const ownIds = new Set(held.chapterVersions.map(({ id }) => id))
    const storedIds = new Set(versions.map(({ id }) => id).filter((id) => !ownIds.has(id)))
    const chapterVersions = collections.chapterVersions.filter(({ id }) => !storedIds.has(id))
    for (const key of importedChapterIds.map(keyOf)) {
      // No save writes the body of a cold chapter, and a read that is under way would bring the old one back.
      ledger.cold.delete(key)
      ledger.loadStates.delete(key)
      ledger.invalidateReads(key)
    }
    for (const id of removedChapterIds) {
      persistence.queueExplicitCloudDelete(projectId, 'chapter', id)
      ledger.forget(keyOf(id))
    }
    const outlineItems = renumbered(collections.outlineItems ?? held.outlineItems)
    whileTitlesChange(projectId, () =>
      core.changeProject(projectId, () =>
        withPlaces(projectId, held, { ...held, ...collections, chapterVersions, outlineItems }),
      ),
    )
    // The save that follows at once carries the whole book; a publication would send it a second time.
    persistence.cancelPendingWorkspaceSync()
    return importedChapterIds
  }

  /** A blank chapter makes way for those of a file, unless it has versions. */
  function listVersionsOfBlanks(projectId: string): Promise<ChapterVersionRecord[]> {
    const book = workspaces.getProjectWorkspace(projectId)
    const context = workspaces.getChapterContext(projectId)
    const blanks = book.chapters.filter((chapter) => isBlankChapter(chapter, book, context))
    const ids = blanks.map(({ id }) => id)
    return listChapterVersions(core, projectId, ids)
  }

  const importChapters: Importer<'chapters'> = async (payload, mode, projectId) => {
    const versions = mode === 'overwrite' ? await listVersionsOfBlanks(projectId) : []
    const revision = mode === 'overwrite' ? matchRevision(await readBookTexts(projectId), payload.chapters) : undefined
    return runChapterImport(projectId, versions, (book) => {
      const kind = workspaces.getProjectKind(projectId)
      const replaced =
        mode === 'overwrite'
          ? [...findReplacedChapters(book, payload, kind, revision, workspaces.getChapterContext(projectId)).values()]
          : []
      return {
        replacedIds: replaced.flatMap((chapter) => chapter?.id ?? []),
        merge: (held) => mergeImportedChapters(held, payload, mode, workspaces.getChapterContext(projectId), revision),
      }
    })
  }

  const importChapterRecords: Importer<'chapterRecords'> = async (data, mode, projectId) => {
    const { prepareModuleImport, mergeModule } = await import('@shared/archives/module-merge')
    const versions = mode === 'overwrite' ? await listChapterVersions(core, projectId) : []
    return runChapterImport(projectId, versions, (book) => {
      const imported = prepareModuleImport('chapters', data, book, mode, workspaces.getProjectKind(projectId))
      const importedChapterIds = imported.chapters.map(({ id }) => id)
      return {
        replacedIds: importedChapterIds,
        merge: (held) => ({
          ...mergeModule('chapters', held, imported, workspaces.getChapterContext(projectId)),
          importedChapterIds,
          removedChapterIds: [],
        }),
      }
    })
  }

  const importRecords =
    (module: Exclude<MaterialModule, 'chapters'>) => async (data: unknown, mode: ImportMode, projectId: string) => {
      const { mergeModule, picturesForHeldCards, prepareModuleImport } = await import('@shared/archives/module-merge')
      if (!workspaces.findProject(projectId)) throw new Error(PROJECT_GONE)
      const prepare = (held: ProjectWorkspace) =>
        prepareModuleImport(module, data, held, mode, workspaces.getProjectKind(projectId))
      const before = workspaces.getProjectWorkspace(projectId)
      const additions = picturesForHeldCards(before, prepare(before))
      // From a save, a stored card takes no picture that it does not list yet.
      for (const addition of additions)
        await syncWorkspaceImageEntityOperation({ ...addition, projectId, imagePatchOperation: 'add' })
      if (!workspaces.findProject(projectId)) throw new Error(PROJECT_GONE)
      core.editorFlushes.call()
      core.changeProject(projectId, (held) => {
        const context = workspaces.getChapterContext(projectId)
        const imported = prepare(held)
        const merged = workspaces.withLinks(projectId, held, mergeModule(module, held, imported, context))
        return module === 'outline' ? workspaces.withChaptersOfPlan(projectId, merged) : merged
      })
      // Only from a list that was saved can a borrowed picture give way to its copy.
      if (additions.length > 0) await persistence.persistWorkspace()
      return []
    }

  const importOutline: Importer<'outline'> = async (payload, mode, projectId) => {
    if (!workspaces.findProject(projectId)) throw new Error(PROJECT_GONE)
    core.editorFlushes.call()
    const kind = workspaces.getProjectKind(projectId)
    let importedIds: string[] = []
    whileTitlesChange(projectId, () =>
      core.changeProject(projectId, (held) => {
        const { order, ...merged } = mergeImportedOutline(held, payload, mode, kind)
        importedIds = order
        const linked = withPlaces(projectId, held, { ...held, ...merged })
        const outlineItems = renumbered(linked.outlineItems)
        const outlineVolumes = withNotesOfPlan(linked.outlineVolumes, held.outlineItems, outlineItems)
        const planned = workspaces.withChaptersOfPlan(projectId, { ...linked, outlineItems, outlineVolumes })
        // The chapters of a novel stand where their author has put them.
        const revises = mode === 'overwrite' && kind === 'short-drama'
        return revises ? { ...planned, chapters: inPlanOrder(planned.chapters, order) } : planned
      }),
    )
    return importedIds
  }

  const importers: { [Module in ImportModule]: Importer<Module> } = {
    chapters: importChapters,
    outline: importOutline,
    chapterRecords: importChapterRecords,
    outlineRecords: importRecords('outline'),
    characters: importRecords('characters'),
    relations: importRecords('relations'),
    scenes: importRecords('scenes'),
    props: importRecords('props'),
    inspiration: importRecords('inspiration'),
  }

  /** A book that cannot be read has told the author so. */
  async function bringBook(projectId: string): Promise<void> {
    if (await core.books.ensureProjectWorkspace(projectId)) return
    throw new Error(workspaces.findProject(projectId) ? '作品读取失败，未执行导入' : PROJECT_GONE)
  }

  function isUnwritten(projectId: string): boolean {
    const book = workspaces.getProjectWorkspace(projectId)
    const context = workspaces.getChapterContext(projectId)
    return (
      STORY_MATERIAL.every((name) => book[name].length === 0) &&
      !book.chapters.some((chapter) => hasWrittenContent(chapter, context))
    )
  }

  /** A wrong file can replace a whole cast. Only the host's backup has it then. */
  async function backUp(): Promise<void> {
    core.editorFlushes.call()
    const { success, error } = await persistence.flushAll()
    if (!success) throw new Error(`导入前保存当前项目失败：${error || '请检查本地存储后重试'}`)
    const answer = await platformApi.backUpBeforeImport()
    if (!answer.success) throw new Error(answer.error)
  }

  /**
   * Merges an imported payload into a project and answers the ids of its chapters or outline items there, in the payload's order.
   * It rejects, with nothing changed, when a text that it would replace cannot be read, or nothing could be backed up.
   */
  async function importModuleData<Module extends ImportModule>(
    module: Module,
    payload: ImportPayloads[Module],
    mode: ImportMode,
    projectId = state.selectedProjectId.value,
  ): Promise<string[]> {
    await bringBook(projectId)
    if (mode === 'overwrite' && !isUnwritten(projectId)) await backUp()
    return importers[module](payload, mode, projectId)
  }

  return { importModuleData }
}
