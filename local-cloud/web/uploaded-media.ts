import { createReadStream } from 'node:fs'
import { hashFile, sha256Of } from '@main/support/file-digests'
import { logError } from '@main/support/log-error'
import { bareMimeType } from '@main/support/media-types'
import { asText, trimmedText } from '@shared/values'
import type { JobMedium } from '@shared/web-edition/external-jobs'
import { createFileStore } from '../file-store'
import { Refusal } from '../http'
import { sendStoredFile } from '../stored-file'
import type { WebBackend, WebHandler, WebRoute } from './backend'

const MEDIA_HEADERS = { 'x-content-type-options': 'nosniff', 'cache-control': 'private, no-cache' }

function mediaTypeOf(value: unknown): string {
  const type = bareMimeType(asText(value))
  if (!/^(?:image|audio|video)\/[\w.+-]+$/.test(type)) throw new Refusal(415, '只能上传图片、音频和视频')
  return type
}

export type UploadedMedia = ReturnType<typeof createUploadedMedia>

/** The pictures, sounds and videos that jobs on the authors' own machines start from and end with. */
export function createUploadedMedia({ db, dataDir, projectEnds }: WebBackend) {
  const files = createFileStore(dataDir, 'web-media')
  db.exec(`
    CREATE TABLE IF NOT EXISTS web_uploaded_media (
      account_id TEXT NOT NULL, project_id TEXT NOT NULL, media_id TEXT NOT NULL, mime_type TEXT NOT NULL,
      PRIMARY KEY (account_id, project_id, media_id)
    ) STRICT`)
  const ofProject = 'account_id = ? AND project_id = ?'
  const typeOf = db
    .prepare<string[], string>(`SELECT mime_type FROM web_uploaded_media WHERE ${ofProject} AND media_id = ?`)
    .pluck()
  const all = db.prepare<string[], string>(`SELECT media_id FROM web_uploaded_media WHERE ${ofProject}`).pluck()
  const write = db.prepare('INSERT OR REPLACE INTO web_uploaded_media VALUES (?, ?, ?, ?)')
  const forget = db.prepare(`DELETE FROM web_uploaded_media WHERE ${ofProject}`)

  projectEnds.push(({ id }, projectId) => {
    const ended = all.all(id, projectId)
    forget.run(id, projectId)
    for (const mediaId of ended) files.remove(mediaId).catch((error) => logError('[web-media]', error))
  })

  const receive: WebHandler = async ({ account, fields, files: [file], answer }) => {
    // Large videos are offered to a storage of their own first, and there is none.
    if (fields.action === 'prepare') throw new Refusal(405, '本地云只接受整个文件')
    const projectId = trimmedText(fields.projectId)
    const mimeType = mediaTypeOf(fields.mimeType)
    if (!file || !projectId) throw new Refusal(400, '缺少文件或作品')
    const sha256 = await hashFile(file.path)
    if (sha256 !== fields.sha256) throw new Refusal(400, '文件在上传途中损坏，请重试')
    // An upload that is sent again, because its answer was lost, is the same one.
    const identity = JSON.stringify([account.id, projectId, sha256, mimeType])
    const mediaId = `media-${sha256Of(identity).slice(0, 32)}`
    await files.write(mediaId, createReadStream(file.path))
    write.run(account.id, projectId, mediaId, mimeType)
    await answer.json({ success: true, result: { mediaId } })
  }

  const route: WebRoute = {
    method: 'GET',
    path: '/media/(?<id>media-[0-9a-f]{32})',
    async handle(request) {
      const { id = '' } = request.params
      const type = typeOf.get(request.account.id, asText(request.request.query.get('projectId')), id)
      const file = type && (await files.open(id))
      if (!file) throw new Refusal(404, '素材不存在')
      await sendStoredFile(request, file, type, MEDIA_HEADERS)
    },
  }

  return {
    route,
    receive,
    /** Nothing when the project has no such media. */
    find(accountId: string, projectId: string, mediaId: string): JobMedium | undefined {
      const mimeType = typeOf.get(accountId, projectId, mediaId)
      return mimeType === undefined ? undefined : { mediaId, mimeType }
    },
  }
}
