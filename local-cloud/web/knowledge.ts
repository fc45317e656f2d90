import { basename } from 'node:path'
import type { RequestMember, RequestOf } from '@shared/channels'
import { asRecord, asText, parseJson } from '@shared/values'
import { fromActionBody } from '@shared/web-edition/action-body'
import { Refusal } from '../http'
import { relayQuery, type WebBackend, type WebFamily, type WebHandler, type WebRoute, webRoute } from './backend'

/** The text of a request in the address, for channels that take it bare. */
const relayText =
  (member: RequestMember, name: string): WebHandler =>
  ({ relay, params, request: { query } }) =>
    relay(member, params[name] ?? asText(query.get(name)))

/** Those of a project, each with its text. */
const readSkills: WebHandler = async (request) => {
  const { query } = request.request
  const projectId = asText(query.get('projectId'))
  if (query.get('action') === 'runtimeContract') return request.relay('scanProjectSkills', projectId)
  const { answer: texts } = await request.call('getProjectSkillsContext', projectId)
  const { answer: registry } = await request.call('updateRemoteProjectSkills', projectId)
  if (!texts.success || !registry.success) return request.answer.json(texts.success ? registry : texts)
  const entries = new Map(registry.skills.map((skill) => [skill.id, skill]))
  await request.answer.json({
    success: true,
    skills: texts.skills.map((skill) => ({ ...entries.get(skill.id), ...skill })),
  })
}

const documentRoutes: WebRoute[] = [
  webRoute('GET', '/documents', relayQuery('listScreenplayArtifacts')),
  webRoute('GET', '/documents/:id', async ({ params: { id }, request: { query }, call, answer }) => {
    const { answer: listed } = await call('listScreenplayArtifacts', { projectId: asText(query.get('projectId')) })
    if (!listed.success) return answer.json(listed)
    const result = listed.result.find((artifact) => artifact.id === id)
    if (!result) throw new Refusal(404, '剧本产物不存在')
    await answer.json({ success: true, result })
  }),
  webRoute('POST', '/documents', ({ relay, fields }) => relay('saveScreenplayArtifact', fields.payload)),
  webRoute('DELETE', '/documents/:id', ({ relay, params, request: { query } }) =>
    relay('deleteScreenplayArtifact', { projectId: query.get('projectId'), artifactId: params.id }),
  ),
  webRoute('GET', '/sessions', relayText('listSessions', 'projectId')),
  webRoute('GET', '/sessions/:id', relayText('loadSession', 'id')),
  webRoute('POST', '/sessions', ({ relay, fields }) => relay('saveSession', fields)),
  webRoute('DELETE', '/sessions/:id', relayText('deleteSession', 'id')),
]

/** The uploads answer the host's dialog. A path that a page names would be one of this machine. */
const importWorks =
  (
    { hosts }: Pick<WebBackend, 'hosts'>,
    member: 'importReferenceNovel' | 'importReferenceNovelBatch' | 'importReferenceEpisodeOutline',
  ): WebHandler =>
  async ({ account, pageId, fields, call, answer }) => {
    const { filePaths: _, ...payload } = asRecord(fromActionBody(fields))
    /** The page may have heard nothing yet: without an open work it has no stream. */
    const lastOfBooks = new Map<unknown, unknown>()
    const unfollow = hosts.follow(account, {
      onEvent(event) {
        if (event.member !== 'onReferenceImportProgress' || event.pageId !== pageId) return
        const progress = parseJson(event.json)
        lastOfBooks.set(asRecord(progress).bookId, progress)
      },
      onEnd() {},
    })
    try {
      const { answer: imported } = await call(member, payload as RequestOf<typeof member>)
      await answer.json({ ...imported, progressEvents: [...lastOfBooks.values()] })
    } finally {
      unfollow()
    }
  }

/** The host keeps the text, and the page reads it there. */
const downloadOriginal: WebHandler = async ({ fields, call, answer }) => {
  const { cloudBookId, referenceWorkId, expectedHash } = fields
  const { answer: fetched } = await call('downloadDeconstructionOriginal', {
    cloudBookId: asText(cloudBookId),
    referenceWorkId: asText(referenceWorkId),
    expectedHash: asText(expectedHash),
  })
  if (!fetched.success) return answer.json(fetched)
  await answer.json({ success: true, result: { filePath: basename(fetched.result.filePath) } })
}

export function knowledgeFamily(backend: WebBackend): WebFamily {
  const readText = relayText('readReferenceNovelText', 'refId')
  return {
    routes: [
      ...documentRoutes,
      webRoute('GET', '/skills', readSkills),
      webRoute('GET', '/corpus', readText),
      webRoute('DELETE', '/corpus', relayText('deleteDeconstructionCloudBook', 'cloudBookId')),
    ],
    actions: {
      '/corpus': {
        importReferenceNovel: importWorks(backend, 'importReferenceNovel'),
        importReferenceEpisodeOutline: importWorks(backend, 'importReferenceEpisodeOutline'),
        importBatch: importWorks(backend, 'importReferenceNovelBatch'),
        downloadOriginal,
      },
      // A form with a package names no action.
      '/skills': { '': ({ relay, fields }) => relay('importProjectSkillsPackage', fields.projectId) },
    },
  }
}
