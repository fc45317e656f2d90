import { platformApi } from '@renderer/platform/api'
import type { RequestOf } from '@shared/channels'
import { chapterKey } from '@shared/chapters/chapter-key'
import type { ChapterRecord } from '@shared/chapters/types'
import { copyDocument } from '@shared/copies/document'
import { findStrayVoices, withOwnVoices } from '@shared/copies/own-voices'
import { assetPathMove, createWorkspaceEntityIdMap, type MovePath, remapWorkspaceEntityIds } from '@shared/copies/remap'
import { borrowersOf, remapProjectAssetPathsInSummary } from '@shared/copies/remap-paths'
import { isLibraryDocument } from '@shared/knowledge/reference-documents'
import { nowIso, uniqueId } from '@shared/values'
import type { ProjectWorkspace } from '@shared/workspace/types'
import { withWholeTexts } from '../chapters/whole-texts'
import type { StoreCore } from '../core'
import { updateById } from '../core/lists'
import { collectForeignProjectAssetIds, remapProjectAssetPathsInWorkspace } from './duplicate-paths'
import type { ProjectLifecycle } from './lifecycle'

interface DuplicateOptions {
  titleSuffix?: string
  open?: boolean
}

function titleOfCopy(title: string, suffix: string): string {
  return title.includes(suffix) ? `${title} ${new Date().toLocaleDateString('zh-CN')}` : title + suffix
}

async function withStoredBody(projectId: string, chapter: ChapterRecord): Promise<ChapterRecord> {
  const answer = await platformApi.readChapterFromDb({ projectId, chapterId: chapter.id })
  if (!answer.success) throw new Error(answer.error || '复制前读取章节正文失败')
  const { content, humanizedContent = '' } = answer.result
  return { ...chapter, content, humanizedContent }
}

export function createProjectDuplication(core: StoreCore, { listProject, showInWorkbench }: ProjectLifecycle) {
  const { state, ledger, workspaces, books, persistence } = core

  /** Answers where each of the source's files lies now. */
  async function copyAssets(request: RequestOf<'copyProjectAssets'>): Promise<MovePath> {
    const answer = await platformApi.copyProjectAssets(request)
    if (!answer.success) throw new Error(answer.error || '复制作品资源失败')
    const { missingFiles = [], renamed } = answer
    if (missingFiles.length > 0) {
      const named = missingFiles.slice(0, 3).join('、') + (missingFiles.length > 3 ? '等' : '')
      core.notices.call(`有 ${missingFiles.length} 个文件没能从云端取得，副本里缺少它们：${named}`)
    }
    const { fromProjectId, toProjectId, entityIds, joins } = request
    // Of a work that is on another machine there may be nothing here yet. Under its own path, a picture can still arrive.
    if (joins && !answer.copied && !workspaces.findProject(fromProjectId)) return (path) => path
    return assetPathMove(fromProjectId, toProjectId, { idMap: new Map(entityIds), renamed })
  }

  /** The project as it is now, with the text of every chapter. */
  async function readForCopy(projectId: string): Promise<ProjectWorkspace> {
    core.editorFlushes.call()
    await persistence.flushChapterMutations()
    const { error } = core.saveStatus.value
    if (error) throw new Error(`复制前保存正文失败：${error}`)
    const held = workspaces.findWorkspace(projectId)
    if (!held) throw new Error('源作品已不存在，无法复制')

    // Noted before the first wait: a chapter that is opened meanwhile is no longer cold, but still blank in `held`.
    const inStorageOnly = new Set([...ledger.cold, ...ledger.withheld])
    const source = await withWholeTexts(projectId, held)
    const chapters: ChapterRecord[] = []
    for (const chapter of source.chapters) {
      const needsBody = inStorageOnly.has(chapterKey(projectId, chapter.id))
      chapters.push(needsBody ? await withStoredBody(projectId, chapter) : chapter)
    }
    const { autoReceipts: _ofTheOriginal, ...assetExtractionState } = source.assetExtractionState
    return { ...source, chapters, assetExtractionState }
  }

  /** Answers the id of a copy that shares no record and no file with its original. A failure changes nothing. */
  async function duplicateProjectAsLocal(projectId: string, options: DuplicateOptions = {}): Promise<string> {
    const { titleSuffix = ' - 团队版', open = true } = options
    const original = workspaces.findProject(projectId)
    if (!original) throw new Error('找不到要复制的作品')
    if (!(await books.ensureProjectWorkspace(projectId))) throw new Error('找不到要复制的作品数据')
    const source = await readForCopy(projectId)

    const id = uniqueId('project')
    const idMap = createWorkspaceEntityIdMap(source, uniqueId).set(projectId, id)
    const move = await copyAssets({ fromProjectId: projectId, toProjectId: id, entityIds: [...idMap] })
    // Deleted meanwhile, it had no files left to copy.
    if (!workspaces.findProject(projectId)) throw new Error('源作品已不存在，无法复制')

    const summary = {
      ...original,
      id,
      title: titleOfCopy(original.title, titleSuffix),
      lastEdited: nowIso(),
      storyboardCreative: remapWorkspaceEntityIds(original.storyboardCreative, idMap),
    }
    const project = remapProjectAssetPathsInSummary(summary, move)
    const documents = state.knowledgeDocuments.value.filter(
      (document) => document.projectId === projectId && !isLibraryDocument(document, state.referenceWorks.value),
    )
    for (const document of documents) idMap.set(document.id, uniqueId('knowledge'))
    const workspace = remapProjectAssetPathsInWorkspace(remapWorkspaceEntityIds(source, idMap), project, move)
    state.knowledgeDocuments.value = [
      ...state.knowledgeDocuments.value,
      ...documents.map((document) => copyDocument(document, idMap)),
    ]
    listProject(project, workspace)
    if (open) showInWorkbench(id, 'overview')
    persistence.schedulePersist('fast')
    return id
  }

  /** Answers whether there were any that lay with another character. */
  async function takeOwnVoices(projectId: string): Promise<boolean> {
    const entityIds = findStrayVoices(workspaces.getProjectWorkspace(projectId).characters, projectId)
    if (entityIds.length === 0) return false
    const request = { fromProjectId: projectId, toProjectId: projectId, entityIds, joins: true }
    const answer = await platformApi.copyProjectAssets(request)
    if (!answer.success) throw new Error(answer.error || '复制作品资源失败')
    core.changeProject(projectId, (held) => ({
      ...held,
      characters: held.characters.map((each) => withOwnVoices(each, projectId, entityIds, answer.renamed)),
    }))
    return true
  }

  /** Gives the project its own copy of the pictures that it borrows. Answers whether there were any. */
  async function ensureProjectAssetPathsOwnedByProject(projectId: string): Promise<boolean> {
    const isHeld = await books.ensureProjectWorkspace(projectId)
    const project = workspaces.findProject(projectId)
    if (!project) return false
    if (!isHeld) throw new Error('作品读取失败，借用的图片没有检查')
    const workspace = workspaces.getProjectWorkspace(projectId)
    const lenders = [...collectForeignProjectAssetIds(project, workspace)]
    const moves: MovePath[] = []
    for (const fromProjectId of lenders) {
      const entityIds = [...borrowersOf(workspace, fromProjectId)]
      moves.push(await copyAssets({ fromProjectId, toProjectId: projectId, entityIds, joins: true }))
    }

    // The copies take time: only the paths change, in the project as it stands now.
    const current = workspaces.findProject(projectId)
    if (!current) return false
    for (const move of moves) {
      state.projects.value = updateById(state.projects.value, projectId, (held) =>
        remapProjectAssetPathsInSummary(held, move),
      )
      core.changeProject(projectId, (held) => remapProjectAssetPathsInWorkspace(held, current, move))
    }
    return (await takeOwnVoices(projectId)) || lenders.length > 0
  }

  return { duplicateProjectAsLocal, ensureProjectAssetPathsOwnedByProject }
}
