import type { ChannelSender } from '@main/channels/types'
import { logError } from '@main/support/log-error'
import { canWrite, type SqliteDatabase } from '@main/support/sqlite'
import type { AnswerOf } from '@shared/channels'
import type { AppSettingsRecord } from '@shared/channels/workspace'
import { parseWorkspaceMutationBatch } from '@shared/mutations/parse'
import { normalizeStoredAppSettings } from '@shared/settings/normalize'
import { asRecord, asText, errorCode, errorMessage, isRecord, trimmedList, trimmedText } from '@shared/values'
import { type AbridgedPayload, restore } from '@shared/workspace/abridged'
import { withBooks } from '@shared/workspace/books'
import { DEFAULT_THEME, readCloudSyncGeneration } from '@shared/workspace/envelope'
import type { WorkspacePayload } from '@shared/workspace/types'
import { readAssetIds, readRunLogs } from './across-books'
import { readChapterAssociations, readStoredChapter, readStoredChapterVersion } from './chapters'
import type { WorkspaceCore, WorkspaceStoreOptions } from './core'
import { protectWorkspaceImagesFromStaleSnapshot } from './image-protection'
import { listOutdated } from './outdated'
import {
  noteBodyRead,
  noteGenerationReached,
  notePassed,
  noteProjectGiven,
  notePublishedAsStored,
  noteSettingsSaved,
  noteSettingsSent,
  type PageState,
  withMissingPatches,
} from './page-state'
import { ALL_BUT_VERSIONS, TABLES } from './rows/tables'
import { baseOf } from './snapshot/base'
import { projectReadOptions } from './snapshot/project'
import { readSelectedProjectId, readStoredAssets, readWorkspaceSnapshot } from './snapshot/read'
import { writeAppSettingsRow } from './snapshot/write'
import { keepTextDigests } from './text-digests'
import { withoutDeletedLocalProjects } from './tombstones'
import { listChapterVersions, withStoredTexts } from './versions'

function logged(operation: string): (error: unknown) => never {
  return (error) => {
    logError(`[workspace] ${operation} failed:`, error)
    throw error
  }
}

/** A page whose load failed holds defaults, which must not reach the stored settings. */
function assertLoaded(page: PageState): void {
  if (page.loadFailed && !page.base) throw new Error('本机工作区尚未加载')
}

function isStale(core: WorkspaceCore, payload: unknown): boolean {
  return !isRecord(payload) || (readCloudSyncGeneration(payload) ?? core.generation) < core.generation
}

/** On arrival, whatever becomes of the payload. A stale one was built before the replacement that the page goes on from. */
function receive(core: WorkspaceCore, page: PageState, received: AbridgedPayload, serial: number): WorkspacePayload {
  if (!isRecord(received)) return received
  const generation = readCloudSyncGeneration(received) ?? core.generation
  noteGenerationReached(page, generation)
  if (!isStale(core, received)) {
    const payload = restore(received, page.lastPassed)
    if (isPublishable(payload)) notePassed(page, payload)
    return payload
  }

  // It is answered as skipped, and kept in case the page does not live to send it again.
  const earlier = page.earlier?.get(generation)
  if (earlier) {
    const payload = restore(received, earlier.lastPassed)
    if (isPublishable(payload)) {
      notePassed(earlier, payload)
      earlier.publication = { serial, payload }
    }
  }
  return received
}

function registerLoads(core: WorkspaceCore, { channels, setDarkMode }: WorkspaceStoreOptions): void {
  const load =
    (coldChapterBodies: boolean) =>
    async (request: unknown, { windowId }: ChannelSender): Promise<AnswerOf<'loadWorkspace'>> => {
      const page = core.pageOf(windowId)
      try {
        return await core.readInTurn((db): AnswerOf<'loadWorkspace'> => {
          const { partial, projectId: named, opens, books, takesDigests } = asRecord(request)
          const projectId = partial === true ? trimmedText(named) : ''
          // Where nothing can be written, a load fails while changes wait: the page would go on without them, and its next
          // save would drop them. A book that no page has changed opens all the same, and so does what is left of a damaged file.
          if (!db.readonly && (!projectId || core.isPublished(projectId))) core.writePublications(db)
          const held = Array.isArray(books)
            ? [...new Set([readSelectedProjectId(db), ...books.map(String)])]
            : undefined
          const textDigests = takesDigests === true
          // Later there may be less left of a damaged file.
          const versions = !textDigests || db.readonly
          const part = projectId
            ? projectReadOptions(projectId, { bodies: !coldChapterBodies, versions })
            : { coldChapterBodies, books: held, ...(!versions && { tables: ALL_BUT_VERSIONS }) }
          if (textDigests) keepTextDigests(db, TABLES.chapters, projectId ? [projectId] : (held ?? []))
          // Who reads a single project with its whole texts is about to copy or to export it.
          const humanizedSources = projectId !== '' && !textDigests && !db.readonly
          const stored = readWorkspaceSnapshot(db, { ...part, textDigests, humanizedSources, skipsDamage: db.readonly })
          // The connection would keep the library's pages in its cache, beside the records.
          db.pragma('shrink_memory')
          const payload = core.steps.filterLoaded(db, stored)
          if (opens === true) noteProjectGiven(page, payload, projectId)
          if (!projectId) {
            if (canWrite(db) && core.steps.has('afterLoad')) setImmediate(core.steps.afterLoad, db)
            if (canWrite(db)) core.forgetOldMutations()
            setDarkMode(payload.appSettings.darkMode)
          }
          if (partial !== true) {
            // A page that loads anew while the author types still goes on from the texts that it has read.
            page.base = baseOf(payload, page.base)
            page.lastPassed = payload
            page.shared = payload.workspaces
            page.earlier = undefined
            page.patches = undefined
            page.takesDigests = textDigests
          }
          return {
            success: true,
            payload,
            bootstrapVersion: coldChapterBodies ? 2 : 1,
            cloudSyncGeneration: core.generation,
            patchSerial: core.getPatchSerial(),
            takesAbridged: true,
          }
        })
      } catch (error) {
        logError('[workspace] loadWorkspace failed:', error)
        page.loadFailed = true
        return {
          success: false,
          payload: null,
          error: errorMessage(error, 'Unknown workspace load error'),
          code: errorCode(error) || undefined,
        }
      }
    }
  channels.handle('loadWorkspace', load(true))
  channels.handle('loadWorkspaceWithBodies', load(false))
}

function registerChapterChannels(core: WorkspaceCore, { channels, env = process.env }: WorkspaceStoreOptions): void {
  channels.handle('mutateWorkspaceBatch', async (request, { windowId }) => {
    if (env.VQ_WORKSPACE_MUTATION_V1 === '0') {
      return { success: false, fallbackToSnapshot: true, error: '章节增量保存已通过回滚开关关闭' }
    }
    const mutations = parseWorkspaceMutationBatch(asRecord(request).mutations)
    return { success: true, receipt: await core.mutate(mutations, core.pageOf(windowId)) }
  })

  channels.handle('flushWorkspaceMutations', async () => {
    await core.flushMutations()
    return { success: true }
  })

  channels.handle('readChapterFromDb', (request, { windowId }) => {
    const projectId = trimmedText(asRecord(request).projectId)
    const chapterId = trimmedText(asRecord(request).chapterId)
    if (!projectId || !chapterId) throw new Error('缺少 projectId 或 chapterId。')
    // In turn: a page that has just saved a chapter and let go of its body must not get the older text back.
    return core.readInTurn((db) => {
      const result = readStoredChapter(db, projectId, chapterId)
      if (!result) throw new Error('章节不存在')
      noteBodyRead(core.pageOf(windowId), projectId, chapterId, result.content)
      return { success: true as const, result }
    })
  })

  channels.handle('readChapterAssetAssociations', async ({ projectId, chapterId }) => {
    const result = await core.readInTurn((db) => readChapterAssociations(db, projectId, chapterId))
    if (!result) throw new Error('章节不存在')
    return { success: true, result }
  })

  channels.handle('listChapterVersions', async (request) => {
    const { projectId, chapterIds } = asRecord(request)
    const ids = Array.isArray(chapterIds) ? trimmedList(chapterIds) : undefined
    const versions = await core.readInTurn((db) => listChapterVersions(db, trimmedText(projectId), ids))
    return { success: true, versions }
  })

  channels.handle('listOutdated', async (request) => {
    const projectId = trimmedText(asRecord(request).projectId)
    return { success: true, ...(await core.readInTurn((db) => listOutdated(db, projectId))) }
  })

  channels.handle('readChapterVersionFromDb', async (request) => {
    const projectId = trimmedText(asRecord(request).projectId)
    const versionId = trimmedText(asRecord(request).versionId)
    if (!projectId || !versionId) throw new Error('缺少 projectId 或 versionId。')
    const result = await core.readInTurn((db) => readStoredChapterVersion(db, projectId, versionId))
    if (!result) throw new Error('版本不存在')
    return { success: true, result }
  })
}

/** With what the pages have not saved yet. */
function registerQuestionsAcrossBooks(core: WorkspaceCore, { channels }: WorkspaceStoreOptions): void {
  const readAll = <T>(read: (db: SqliteDatabase) => T) =>
    core.readInTurn((db) => {
      if (canWrite(db)) core.writePublications(db)
      return read(db)
    })

  channels.handle('listAiRuns', async (request) => {
    const held = trimmedList(asRecord(request).heldProjectIds)
    return { success: true, books: await readAll((db) => readRunLogs(db, held)) }
  })
  channels.handle('listAssetIds', async () => ({ success: true, ids: await readAll(readAssetIds) }))
}

function readSettingsRequest(request: unknown): AppSettingsRecord {
  const { theme, selectedProjectId, appSettings } = asRecord(request)
  if (typeof theme !== 'string' || !isRecord(appSettings)) throw new Error('设置没有保存，请重新打开设置再试')
  return {
    theme: theme || DEFAULT_THEME,
    selectedProjectId: asText(selectedProjectId),
    appSettings: normalizeStoredAppSettings(appSettings),
  }
}

/** Enough of a shape to keep and pass on; it is normalized only when it is needed. */
function isPublishable(payload: WorkspacePayload): boolean {
  const { projects, workspaces, __coldChapterIds = [] } = payload
  return Array.isArray(projects) && Array.isArray(__coldChapterIds) && isRecord(workspaces)
}

function registerSaves(core: WorkspaceCore, { channels, setDarkMode }: WorkspaceStoreOptions): void {
  let lastSerial = 0

  channels.handle('saveWorkspace', async (received, { windowId }) => {
    const page = core.pageOf(windowId)
    const serial = ++lastSerial
    const payload = receive(core, page, received, serial)
    // One that speaks only of some books leaves the list as it is.
    const isWhole = () => isPublishable({ ...payload, projects: payload.projects ?? page.base?.payload.projects })
    // What a broken payload lacks would be filled in with defaults, over what the author has.
    if (!isStale(core, payload) && !isWhole()) throw new Error('工作区数据不完整，没有保存')
    const { saved, cloudSyncGeneration } = await core
      .inTurn((db) => {
        if (isStale(core, payload)) return { cloudSyncGeneration: core.generation }
        assertLoaded(page)
        return { saved: core.savePage(db, page, payload, serial), cloudSyncGeneration: core.generation }
      })
      .catch(logged('saveWorkspace'))
    if (!saved) return { success: true, skipped: true, cloudSyncGeneration }
    return { success: true, cloudSyncGeneration, ...(await core.steps.beforeSaveAnswer(saved)) }
  })

  channels.handle('saveAppSettings', async (request, { windowId }) => {
    const page = core.pageOf(windowId)
    const settings = readSettingsRequest(request)
    noteSettingsSent(page, settings)
    await core
      .inTurn((db) => {
        assertLoaded(page)
        writeAppSettingsRow(db, settings)
        noteSettingsSaved(page, settings)
        core.announceToOthers(db, page, [{ kind: 'update', table: TABLES.appSettings, row: { id: 1 } }])
      })
      .catch(logged('saveAppSettings'))
    setDarkMode(settings.appSettings.darkMode)
    return { success: true }
  })

  channels.handle('publishWorkspaceSync', (received, { windowId }) => {
    const page = core.pageOf(windowId)
    const serial = ++lastSerial
    const payload = receive(core, page, received, serial)
    if (isStale(core, payload) || !isPublishable(payload)) return { success: true, skipped: true }
    assertLoaded(page)
    page.publication = { serial, payload }
    return core.database.use((db) => {
      let repaired = false
      const {
        __crossedNumbers,
        __explicitCloudDeletes,
        __overwrittenTexts,
        __receipt,
        __replacedBodies,
        ...published
      } = payload
      const changed = Object.keys(payload.workspaces).filter((id) => payload.workspaces[id] !== page.shared?.[id])
      notePublishedAsStored(page, changed, payload, (...chapter) => readStoredChapter(db, ...chapter)?.content)
      const spoken = withBooks(published, (id) => changed.includes(id))
      const shared = protectWorkspaceImagesFromStaleSnapshot(
        // The other windows may be ahead of this one.
        withoutDeletedLocalProjects(db, withMissingPatches(page, spoken)),
        { workspaces: readStoredAssets(db, changed) },
        {
          explicitlyRemovedImagesByEntity: core.steps.readRemovedImages(db, changed),
          onChanged: () => (repaired = true),
        },
      )
      page.shared = payload.workspaces
      const told = core.takeDigests() ? shared : withStoredTexts(db, shared)
      channels.broadcast('onWorkspaceSync', told, repaired ? {} : { exceptWindowId: windowId })
      return { success: true as const }
    })
  })
}

export function registerWorkspaceChannels(core: WorkspaceCore, options: WorkspaceStoreOptions): void {
  registerLoads(core, options)
  registerChapterChannels(core, options)
  registerQuestionsAcrossBooks(core, options)
  registerSaves(core, options)
}
