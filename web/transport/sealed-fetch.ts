import {
  PIECE_BYTES,
  readSealKey,
  SEAL_META,
  SEAL_PROOF_HEADER,
  SEALED_HEADER,
  type SealedHead,
  type SealKey,
  seal,
  sealText,
  unsealText,
} from '@shared/web-edition/seal'

const STRANGER =
  '本地云已停止，它的端口现在由其他程序占用。文字和密码都没有泄露，没有保存的内容仍在这个页面里；请重新启动应用，在此之前不要刷新页面。'

interface Line {
  id: string
  key: SealKey
  /** Of the cloud. After a restart its first answer tells the new one. */
  life: string
}

/** What the local cloud has put into the page. Nothing where another kind of cloud has served it. */
export function readSealMeta() {
  const content = document.querySelector<HTMLMetaElement>(`meta[name="${SEAL_META}"]`)?.content
  const [id = '', key = '', life = '', streamWord = ''] = content?.split(' ') ?? []
  return id ? { id, key, life, streamWord } : undefined
}

async function readLine(): Promise<Line | undefined> {
  const meta = readSealMeta()
  return meta && { ...meta, key: await readSealKey(meta.key) }
}

let pageLine: Promise<Line | undefined> | undefined

async function sealBody(
  key: SealKey,
  body: Blob | ArrayBuffer,
  sealed: string,
  signal?: AbortSignal | null,
): Promise<Blob> {
  const size = body instanceof Blob ? body.size : body.byteLength
  const pieces: BlobPart[] = []
  for (let start = 0; start < size; start += PIECE_BYTES) {
    signal?.throwIfAborted()
    const end = start + PIECE_BYTES
    const piece = body.slice(start, end)
    const bytes = new Uint8Array(piece instanceof Blob ? await piece.arrayBuffer() : piece)
    const sealedPiece = await seal(key, bytes, 'body', sealed, pieces.length, end >= size)
    // The browser may keep a blob on the disk.
    pieces.push(body instanceof Blob ? new Blob([sealedPiece]) : sealedPiece)
  }
  return new Blob(pieces)
}

/**
 * As `fetch`, and nobody but the cloud that has served this page reads the request or answers it. Where the page came
 * without a key, as from a site with a certificate, it is `fetch`.
 */
export async function sealedFetch(address: string, init: RequestInit): Promise<Response> {
  pageLine ??= readLine()
  const line = await pageLine
  const { origin, pathname, search } = new URL(address, location.origin)
  if (!line || origin !== location.origin) return fetch(address, init)

  const { method = 'GET', headers, body, signal } = init
  const content = new Response(body)
  const told: SealedHead = {
    search,
    headers: { ...Object.fromEntries(content.headers), ...Object.fromEntries(new Headers(headers)) },
  }
  // The page stands still while it makes a blob, so a text, which an author may be typing, does not become one first.
  const whole = body ? await (typeof body === 'string' ? content.arrayBuffer() : content.blob()) : undefined
  for (;;) {
    const { id, key, life } = line
    const box = await sealText(key, JSON.stringify(told), 'head', method, pathname, life)
    const sealed = `${id} ${life} ${box}`
    const answer = await fetch(pathname, {
      ...init,
      headers: { [SEALED_HEADER]: sealed },
      body: whole && (await sealBody(key, whole, sealed, signal)),
    })
    const proof = answer.headers.get(SEAL_PROOF_HEADER) ?? ''
    const currentLife = await unsealText(key, proof, 'answer', sealed).catch(() => undefined)
    if (currentLife === life) return answer
    await answer.body?.cancel()
    if (currentLife === undefined) throw new Error(STRANGER)
    // It has restarted, and did nothing yet: what was meant for its earlier life may come from whoever overheard it.
    line.life = currentLife
  }
}
