import { createHash } from 'node:crypto'
import { createWriteStream } from 'node:fs'
import { mkdir, open, rm } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { Transform } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { isLocalProof, proveLocally } from '@main/support/local-cloud-key'
import { asText } from '@shared/values'
import { Refusal } from '../http'
import type { Route } from '../route'

const PART_BYTES = 16 * 2 ** 20
const LINK_LIFETIME_MS = 24 * 3600_000
const FOLDER = 'web-uploads'

/** One archive that a page sends in parts. Both ids are safe in a path. */
export interface Upload {
  accountId: string
  uploadId: string
  size: number
}

type SignedRoute = Extract<Route, { open: true }>

const partCount = ({ size }: Upload) => Math.ceil(size / PART_BYTES)

/** Where the parts of large archives arrive. Whoever holds the address of a part may write that part, for a day. */
export function createArchiveUploads(
  dataDir: string,
  find: (accountId: string, uploadId: string) => Upload | undefined,
  noteTag: (upload: Upload, part: number, etag: string) => void,
) {
  const fileOf = ({ accountId, uploadId }: Omit<Upload, 'size'>) => join(dataDir, FOLDER, accountId, uploadId)

  const route: SignedRoute = {
    method: 'PUT',
    path: '/archive-parts/:accountId/:uploadId/:part',
    open: true,
    streamed: true,
    async handle({ request: { query, port }, params, body, answer }) {
      const { accountId = '', uploadId = '', part = '' } = params
      const expires = asText(query.get('expires'))
      const isSigned = isLocalProof(query.get('proof'), 'archive-part', port, accountId, uploadId, part, expires)
      const upload = isSigned && Number(expires) > Date.now() ? find(accountId, uploadId) : undefined
      if (!upload) throw new Refusal(403, '上传地址已失效')
      const start = (Number(part) - 1) * PART_BYTES
      const expected = Math.min(PART_BYTES, upload.size - start)
      const hash = createHash('sha256')
      let received = 0
      const measure = new Transform({
        transform(chunk: Buffer, _, done) {
          hash.update(chunk)
          received += chunk.length
          done(null, chunk)
        },
      })
      await pipeline(body(expected), measure, createWriteStream(fileOf(upload), { flags: 'r+', start }))
      if (received !== expected) throw new Refusal(400, '分片不完整，请重新上传')
      const etag = `"${hash.digest('hex')}"`
      noteTag(upload, Number(part), etag)
      await answer.send(200, 'text/plain', '', { etag })
    },
  }

  return {
    route,
    fileOf,
    partCount,
    /** The addresses of the parts, on the origin that the page itself came from. */
    async open(upload: Upload, { host = '' }: { host?: string }, port: number) {
      const file = fileOf(upload)
      await mkdir(dirname(file), { recursive: true, mode: 0o700 })
      await (await open(file, 'a', 0o600)).close()
      const expires = String(Date.now() + LINK_LIFETIME_MS)
      const urls = Array.from({ length: partCount(upload) }, (_, index) => {
        const { accountId, uploadId } = upload
        const part = String(index + 1)
        const proof = proveLocally('archive-part', port, accountId, uploadId, part, expires)
        return `http://${host}/archive-parts/${accountId}/${uploadId}/${part}?${new URLSearchParams({ expires, proof })}`
      })
      return { uploadId: upload.uploadId, partSize: PART_BYTES, urls }
    },
    remove: (upload: Omit<Upload, 'size'>) => rm(fileOf(upload), { force: true }),
  }
}
