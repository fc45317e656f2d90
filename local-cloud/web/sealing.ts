import { randomUUID } from 'node:crypto'
import { proveLocally } from '@main/support/local-cloud-key'
import { asText } from '@shared/values'
import {
  PIECE_BYTES,
  readSealKey,
  SEAL_BYTES,
  SEAL_META,
  SEAL_PROOF_HEADER,
  SEALED_HEADER,
  type SealedHead,
  type SealKey,
  sealText,
  unseal,
  unsealText,
} from '@shared/web-edition/seal'
import { type Answer, type Body, Refusal } from '../http'
import type { SessionRequest } from './sessions'

/** Follows from the id, so that a page finds its cloud again after a restart. */
const keyOf = (port: number, id: string) => proveLocally('web-seal', port, id)

/** By the id of a page's key: what only the cloud that gave it can tell. */
export const streamWordOf = (port: number, id: string) => proveLocally('web-stream', port, id)

const SEALED_PIECE_BYTES = PIECE_BYTES + SEAL_BYTES

const sealedSize = (size: number) => size + Math.ceil(size / PIECE_BYTES) * SEAL_BYTES
const openSize = (size: number) => size - Math.ceil(size / SEALED_PIECE_BYTES) * SEAL_BYTES

/** Pieces of this size, and whether each is the last one. */
async function* inPieces(chunks: AsyncIterable<Buffer>, size: number): AsyncGenerator<[Buffer, isLast: boolean]> {
  let held: Buffer[] = []
  let length = 0
  for await (const chunk of chunks) {
    let rest = chunk
    while (length + rest.length > size) {
      const missing = size - length
      yield [Buffer.concat([...held, rest.subarray(0, missing)]), false]
      rest = rest.subarray(missing)
      held = []
      length = 0
    }
    held.push(rest)
    length += rest.length
  }
  if (length > 0) yield [Buffer.concat(held), true]
}

const refuseBroken = () => {
  throw new Refusal(400, '请求内容已损坏，请刷新页面后重试')
}

const unsealBody = (key: SealKey, body: Body, sealed: string): Body =>
  async function* (maxBytes) {
    let index = 0
    for await (const [piece, isLast] of inPieces(body(sealedSize(maxBytes)), SEALED_PIECE_BYTES)) {
      const bytes = await unseal(key, new Uint8Array(piece), 'body', sealed, index++, isLast).catch(refuseBroken)
      yield Buffer.from(bytes.buffer)
    }
  }

export interface Received {
  head: SessionRequest
  body: Body
}

export type Sealing = ReturnType<typeof createSealing>

export function createSealing() {
  /** While the cloud was down, a stranger on its port may have heard requests. They are good for that time only. */
  const life = randomUUID()

  return {
    /** Gives a page its key. It must be stored nowhere: who serves the next page at this address could read it there. */
    addKey(page: string, port: number): string {
      const id = randomUUID()
      const content = [id, keyOf(port, id), life, streamWordOf(port, id)].join(' ')
      return page.replace('</head>', `<meta name="${SEAL_META}" content="${content}"></head>`)
    },

    /** Reads what a page has sealed, and proves to it who answers. Other requests stay as they are. */
    async open(received: Received, answer: Answer): Promise<Received> {
      const { head, body } = received
      const sealed = asText(head.headers[SEALED_HEADER])
      if (!sealed) return received
      const [id = '', sealedFor, box = ''] = sealed.split(' ')
      const key = await readSealKey(keyOf(head.port, id))
      const text = await unsealText(key, box, 'head', head.method, head.path, sealedFor).catch(refuseBroken)
      answer.headers[SEAL_PROOF_HEADER] = await sealText(key, life, 'answer', sealed)
      if (sealedFor !== life) throw new Refusal(409, '本地云已重新启动，请重试')
      const told: SealedHead = JSON.parse(text)
      const length = head.headers['content-length']
      const headers = {
        ...told.headers,
        ...head.headers,
        ...(length && { 'content-length': String(openSize(Number(length))) }),
      }
      return {
        head: { ...head, query: new URLSearchParams(told.search), headers },
        body: unsealBody(key, body, sealed),
      }
    },
  }
}
