import type { RequestMember } from '@shared/channels'
import { chapterFieldsOf } from '@shared/mutations/apply'
import type { ChapterAssetAssociationMutation, WorkspaceMutation } from '@shared/mutations/types'
import { asRecord, asText, finiteNumber, parseJson, recordList, trimmedText } from '@shared/values'
import { relayQuery, type WebBackend, type WebFamily, type WebHandler, type WebRoute, webRoute } from './backend'
import { type ChapterTexts, createChapterTexts } from './chapter-texts'
import { createEpisodeImages } from './episode-images'
import { createRealtime } from './realtime'

const loadWorkspace: WebHandler = ({ relay, request: { query } }) =>
  relay(
    'loadWorkspace',
    {
      partial: query.get('partial') === 'true',
      projectId: query.get('projectId') ?? undefined,
      opens: query.get('opens') === 'true',
      books: parseJson(query.get('books')),
      takesDigests: query.get('takesDigests') === 'true',
    },
    { loadId: query.get('loadId') ?? undefined },
  )

/** A draft comes with the revision that it was written on from. Once the chapter has another text, it is too late. */
function isOutdated(texts: ChapterTexts, { account, fields }: Parameters<WebHandler>[0]): boolean {
  return recordList(fields.mutations).some(({ projectId, entityId, baseRevision }) => {
    const base = finiteNumber(baseRevision)
    return base !== undefined && base !== texts.revisionOf(account, asText(projectId), asText(entityId))
  })
}

/** The receipt, with the revision of each text that it confirms. */
const mutateWorkspaceBatch =
  (texts: ChapterTexts): WebHandler =>
  async (request) => {
    const { account, answer, call, fields } = request
    if (isOutdated(texts, request)) return answer.json({ success: false, error: '正文已在别处更新' })
    const mutations = fields.mutations as WorkspaceMutation[]
    const { answer: saved } = await call('mutateWorkspaceBatch', { mutations })
    if (!saved.success) return answer.json(saved)
    const revisions = mutations.flatMap((mutation) => {
      const { content } = chapterFieldsOf(mutation)
      const { projectId, entityId } = mutation
      return content === undefined ? [] : [[entityId, texts.note(account, projectId, entityId, content)]]
    })
    await answer.json({ ...saved, publishedRevisions: Object.fromEntries(revisions) })
  }

function chapterRoutes(texts: ChapterTexts): WebRoute[] {
  const projectOf = ({ request }: Parameters<WebHandler>[0]) => asText(request.query.get('projectId'))

  const readChapter: WebHandler = async (request) => {
    const {
      account,
      params,
      request: { query },
      answer,
      call,
      relay,
    } = request
    const projectId = projectOf(request)
    const { id = '' } = params
    if (query.get('kind') === 'version') return relay('readChapterVersionFromDb', { projectId, versionId: id })
    const { answer: read } = await call('readChapterFromDb', { projectId, chapterId: id })
    // Of a chapter that has been deleted the texts are still known.
    const publishedRevision = read.success
      ? texts.note(account, projectId, id, read.result.content)
      : texts.revisionOf(account, projectId, id)
    const draftHash = asText(query.get('draftHash'))
    const wasDraftPublished = texts.hasSince(account, projectId, id, draftHash, Number(query.get('draftRevision')))
    const revisions = { publishedRevision, wasDraftPublished }
    await answer.json(read.success ? { ...read, result: { ...read.result, ...revisions } } : { ...read, ...revisions })
  }

  const commitEdit: WebHandler = async ({ account, params: { id = '' }, fields, answer, call }) => {
    const { projectId, oldContent, newContent } = fields
    const edit = {
      projectId: asText(projectId),
      chapterId: id,
      oldContent: asText(oldContent),
      newContent: asText(newContent),
    }
    const { answer: saved } = await call('commitChapterEdit', edit)
    if (!saved.success) return answer.json(saved)
    const publishedRevision = texts.note(account, edit.projectId, id, edit.newContent)
    await answer.json({ success: true, result: { ...saved.result, publishedRevision } })
  }

  const ask = (path: string, member: RequestMember): WebRoute => ({
    method: 'GET',
    path,
    handle: (request) => request.relay(member, { projectId: projectOf(request), chapterId: request.params.id }),
  })
  const post = (path: string, member: RequestMember): WebRoute => ({
    method: 'POST',
    path,
    handle: ({ relay, fields, params: { id } }) =>
      relay(member, id === undefined ? fields : { ...fields, chapterId: id }),
  })

  return [
    ask('/chapters/sync-statuses', 'listCanonicalChapterSyncStatuses'),
    ask('/chapters/:id/sync-status', 'getCanonicalChapterSyncStatus'),
    post('/chapters/publish-preview', 'previewCanonicalChapterPublication'),
    post('/chapters/publish', 'publishCanonicalChapters'),
    post('/chapters/:id/publish', 'syncCanonicalChapterNow'),
    webRoute('GET', '/chapters/:id', readChapter),
    webRoute('PUT', '/chapters/:id', commitEdit),
  ]
}

export function writingFamily(backend: WebBackend): WebFamily {
  const texts = createChapterTexts(backend.db)
  backend.projectEnds.push(texts.forgetProject)
  const episodeImages = createEpisodeImages(texts)
  const saveMutations = mutateWorkspaceBatch(texts)
  const reads = new Map<string, WebHandler>([
    [
      'episodeCloudImages',
      (request) => {
        const { query } = request.request
        const [projectId, chapterId] = [asText(query.get('projectId')), asText(query.get('chapterId'))]
        return episodeImages.read(request, { projectId, chapterId })
      },
    ],
    ['histories', relayQuery('getWorkspaceCloudProjectHistories')],
    ['conflicts', relayQuery('getWorkspaceCloudConflicts')],
    ['syncLogs', relayQuery('getWorkspaceCloudSyncLogs')],
  ])
  const deleteProject: WebHandler = async ({ account, fields, call, answer }) => {
    const projectId = asText(fields.projectId)
    const { answer: deleted } = await call('deleteLocalProject', { projectId })
    if (deleted.success) for (const forget of backend.projectEnds) forget(account, projectId)
    await answer.json(deleted)
  }
  return {
    routes: [
      webRoute('GET', '/workspace', (request) =>
        (reads.get(asText(request.request.query.get('action'))) ?? loadWorkspace)(request),
      ),
      createRealtime(backend),
      ...chapterRoutes(texts),
    ],
    actions: {
      '/workspace': {
        saveWorkspace: ({ relay, fields }) =>
          relay('saveWorkspace', fields.payload, { loadId: trimmedText(fields.loadId) }),
        mutateWorkspaceBatch(request) {
          const change = recordList(request.fields.mutations).find(
            ({ payload }) => 'cloudImageChange' in asRecord(payload),
          )
          return change
            ? episodeImages.change(request, change as unknown as ChapterAssetAssociationMutation)
            : saveMutations(request)
        },
        pushPatches: ({ relay, fields: { projectId } }) => relay('pushWorkspaceCloudPatches', { projectId }),
        deleteProject,
        // As pages of older releases call it.
        deleteLocalProject: deleteProject,
      },
    },
  }
}
