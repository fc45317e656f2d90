import { asText } from '@shared/values'
import type { ExternalJobClaim, ExternalJobState } from '@shared/web-edition/external-jobs'
import type { WebContext } from '../core/context'
import type { WebMembers } from '../members'

const PATH = '/api/vq-web/canvas/external-jobs'

async function sha256Of(file: File): Promise<string> {
  const digest = await crypto.subtle.digest('SHA-256', await file.arrayBuffer())
  return [...new Uint8Array(digest)].map((byte) => byte.toString(16).padStart(2, '0')).join('')
}

/** What the canvas page needs of the backend to have a job run on the author's own machine. */
export function createExternalJobMembers(context: WebContext) {
  const { request, rawRequest, readRawJson, captureFence, queryString, dataOf } = context

  async function ask(path: string, projectId: string, method?: string, body?: object): Promise<unknown> {
    const answer = await request(path, method, body, projectId)
    if (!answer.ok) throw answer.error
    return dataOf(answer.data)
  }

  return {
    async uploadJobMedium(projectId, file) {
      const fence = captureFence()
      // Browsers have a name of their own for this one.
      const mimeType = file.type.replace('audio/x-m4a', 'audio/mp4')
      const [kind = ''] = mimeType.split('/')
      const fields = { projectId, sha256: await sha256Of(file), mimeType, kind, operationId: crypto.randomUUID() }
      const body = new FormData()
      body.append('file', file)
      for (const [name, value] of Object.entries(fields)) body.append(name, value)
      const options = { method: 'POST', body, projectId }
      const answer = dataOf(await readRawJson(await rawRequest('/api/vq-web/assets/upload', options, fence), fence))
      const mediaId = asText(Reflect.get(Object(answer), 'mediaId'))
      if (!mediaId) throw new Error('素材没有上传成功，请重试')
      return { mediaId, mimeType }
    },
    claimExternalJob: async ({ projectId, ...node }) =>
      (await ask(PATH, projectId, 'POST', { action: 'claim', projectId, ...node })) as ExternalJobClaim,
    readExternalJob: async (projectId, nodeId) =>
      (await ask(`${PATH}?${queryString({ projectId, nodeId })}`, projectId)) as ExternalJobState | null,
  } satisfies WebMembers
}
