import { randomUUID } from 'node:crypto'
import { createReadStream } from 'node:fs'
import { readdir, rm, stat } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { Readable } from 'node:stream'
import type { RequestMember, RequestOf } from '@shared/channels'
import { asText } from '@shared/values'
import { fromActionBody } from '@shared/web-edition/action-body'
import { ZipFile } from 'yazl'
import { Refusal } from '../http'
import type { Account } from '../state'
import type { OfferedDownload, WebBackend, WebHandler, WebRoute } from './backend'

interface Offer {
  accountId: string
  path: string
  fileName: string
}

/** A browser saves one file, so a folder goes as an archive. What lies in it is compressed already. */
async function contentOf(path: string): Promise<AsyncIterable<Uint8Array>> {
  if (!(await stat(path)).isDirectory()) return createReadStream(path)
  const zip = new ZipFile()
  const { outputStream } = zip
  zip.on('error', (error) => outputStream.emit('error', error))
  for (const name of await readdir(path)) zip.addFile(join(path, name), name, { compress: false })
  zip.end()
  return Readable.from(outputStream)
}

/** What the host has saved where it would have asked for a place: the browser fetches it once, and then it goes. */
export function createDownloads() {
  const offers = new Map<string, Offer>()

  const route: WebRoute = {
    method: 'GET',
    path: '/exports',
    async handle({ account, request, answer }) {
      const exportId = asText(request.query.get('exportId'))
      const offer = offers.get(exportId)
      if (offer?.accountId !== account.id) throw new Refusal(404, '下载已过期，请重新导出')
      offers.delete(exportId)
      const name = encodeURIComponent(offer.fileName).replaceAll("'", '%27')
      const headers = { 'content-disposition': `attachment; filename*=UTF-8''${name}`, 'cache-control': 'no-store' }
      try {
        await answer.stream(200, 'application/octet-stream', await contentOf(offer.path), headers)
      } finally {
        await rm(dirname(offer.path), { recursive: true, force: true })
      }
    },
  }

  return {
    route,
    /** `path` is one of a call's `savedFiles`. */
    offer(account: Account, path: string, fileName = basename(path)): OfferedDownload {
      const exportId = randomUUID()
      offers.set(exportId, { accountId: account.id, path, fileName })
      return { exportId, downloadUrl: `/api/vq-web/exports?exportId=${exportId}` }
    },
  }
}

/** For a member that saves a file where the author says: in a browser it becomes a download. */
export const saveAsDownload =
  ({ offerDownload }: Pick<WebBackend, 'offerDownload'>, member: RequestMember): WebHandler =>
  async ({ account, fields, answer, call }) => {
    const { answer: saved, savedFiles } = await call(member, fromActionBody(fields) as RequestOf<RequestMember>)
    const [file] = savedFiles
    if (!saved.success || !file) return answer.json(saved)
    const fileName = basename(file)
    await answer.json({ ...saved, fileName, filePath: fileName, ...offerDownload(account, file) })
  }
