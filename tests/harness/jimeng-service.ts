// The Jimeng web service, made up: it takes requests only as the real one would, and counts what it would charge for.
import { execFileSync } from 'node:child_process'
import { createHash, createHmac, randomUUID } from 'node:crypto'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { createServer, type IncomingHttpHeaders, type RequestListener } from 'node:http'
import { createServer as createSecureServer } from 'node:https'
import type { AddressInfo, Server } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { crc32 } from 'node:zlib'
import { writeTestVideo } from '@local-cloud/videos/testing'
import { asRecord, parseJson, type UnknownRecord } from '@shared/values'

const MARKERS = { signPrefix: '1a2b', signSuffix: '3c4d' }
const KEYS = { access_key_id: 'upload-key', secret_access_key: 'upload-secret', session_token: 'upload-token' }
const PICTURE = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNkYPhfDwAChwGA60e6kgAAAABJRU5ErkJggg==',
  'base64',
)
const RATIOS = ['21:9', '16:9', '3:2', '4:3', '1:1', '3:4', '2:3', '9:16']
const ONE_MINUTE = 60

interface JimengSubmission {
  historyId: string
  kind: 'image' | 'video'
  /** From a page of the service, in a browser. */
  isFromPage: boolean
  query: Record<string, string>
  body: UnknownRecord
  /** The text of `draft_content`, read. */
  draft: UnknownRecord
}

interface JimengUpload {
  /** What a draft calls it. */
  uri: string
  service: 'imagex' | 'vod'
  bytes: Buffer
}

interface Incoming {
  method: string
  url: URL
  headers: IncomingHttpHeaders
  body: Buffer
}

/** JSON, a status, a page or a file. */
type Answer = { json: unknown } | { status: number } | { type: string; content: string | Buffer }

/** Its script signs what the page sends. */
const HOME_PAGE = `<!doctype html><meta charset="utf-8"><title>即梦</title><img src="/banner.png">
  <script>
    const plainFetch = window.fetch
    window.fetch = (address, init) =>
      plainFetch(address, { ...init, headers: { ...init.headers, 'x-page-signature': 'signed' } })
    window.byted_acrawler = {}
  </script>`

const byRatio = <Value>(value: (index: number) => Value) =>
  Object.fromEntries(RATIOS.map((ratio, index) => [ratio, value(index)]))
const sizes = (width: number) => byRatio((index) => ({ width: width + index, height: width - index }))

/** `request` arrives as the path with the query that its sender has signed, before further keys were added. */
function isSigned({ url, headers }: Incoming): boolean {
  const [signed = ''] = `${url.pathname}${url.search}`.split(/(?:\?aid=\d+)?&device_platform=/)
  const time = headers['device-time']
  const text = [MARKERS.signPrefix, signed.slice(-7), 7, '5.8.0', time, '', MARKERS.signSuffix].join('|')
  return headers.sign === createHash('md5').update(text).digest('hex')
}

function isUploadSigned({ method, url, headers, body }: Incoming, service: string): boolean {
  const time = String(headers['x-amz-date'])
  const hash = (content: string | Buffer) => createHash('sha256').update(content).digest('hex')
  const signedHeaders = `${body.length ? 'x-amz-content-sha256;' : ''}x-amz-date;x-amz-security-token`
  const values = signedHeaders.split(';').map((name) => `${name}:${headers[name]}\n`)
  const query = url.search.slice(1).split('&').sort().join('&')
  const request = [method, '/', query, values.join(''), signedHeaders, hash(body)].join('\n')
  const scope = [time.slice(0, 8), 'cn-north-1', service, 'aws4_request']
  let key: string | Buffer = `AWS4${KEYS.secret_access_key}`
  for (const part of scope) key = createHmac('sha256', key).update(part).digest()
  const text = ['AWS4-HMAC-SHA256', time, scope.join('/'), hash(request)].join('\n')
  return String(headers.authorization).endsWith(`Signature=${createHmac('sha256', key).update(text).digest('hex')}`)
}

/** Close it when the test has ended. */
export async function startJimengService() {
  const folder = mkdtempSync(join(tmpdir(), 'plotvane-jimeng-'))
  const records = new Map<string, { kind: 'image' | 'video'; owner: number; status: number; failCode?: string }>()
  const uploads = new Map<string, JimengUpload>()
  const service = {
    origin: '',
    /** For the studio: where the service is, its certificate, and shorter waits. */
    env: {} as Record<string, string>,
    /** The one that is logged in. Another one in its place is a new login to the same account. */
    sessionId: 'f00dfeedf00dfeedf00dfeedf00dfeed',
    /** Of somebody else, who knows nothing of the first one's records. */
    otherSessionId: 'cafecafecafecafecafecafecafecafe',
    credit: 100,
    /** How far its clock is ahead. */
    clockOffsetMs: 0,
    /** Each refuses one submission. */
    refusals: [] as { ret: string; errmsg: string }[],
    /** Answers to requests with this path break off. What was asked is done all the same. */
    cutPath: undefined as string | undefined,
    /** The next request with this path never arrives. */
    lostPath: undefined as string | undefined,
    /** Hangs up when a connection is used again, as happens to one that has been idle for too long. */
    hangsUpOnReuse: false,
    /** What the upload services answer in place of a place for the bytes. */
    uploadFault: undefined as object | undefined,
    /** New records are in the making until `release`. */
    holdsRecords: false,
    /** New records fail with this code. */
    failCode: undefined as string | undefined,
    /** So many downloads of results are refused as expired. */
    expiredDownloads: 0,
    /** What a finished video is, in place of a real one. */
    resultVideo: undefined as { type: string; content: string | Buffer } | undefined,
    submissions: [] as JimengSubmission[],
    cancelled: [] as string[],
    /** Method and path of everything that it was asked. */
    requests: [] as string[],
    uploads: () => [...uploads.values()],
    uploadOf: (uri: string) => uploads.get(uri),
    release(): void {
      service.holdsRecords = false
      for (const record of records.values()) record.status = finalStatus(record)
    },
    close(): void {
      for (const server of [web, storage]) server.close().closeAllConnections()
      rmSync(folder, { recursive: true, force: true })
    },
  }

  const usedConnections = new WeakSet<object>()

  const finalStatus = ({ failCode }: { failCode?: string }) => (failCode ? 30 : 50)
  const now = () => Math.floor((Date.now() + service.clockOffsetMs) / 1000)
  const done = (data: unknown): Answer => ({ json: { ret: '0', data } })
  const refused = (errmsg: string, ret = '1015'): Answer => ({ json: { ret, errmsg } })

  /** The user's id; 0 without a login. */
  function userOf({ cookie }: IncomingHttpHeaders): number {
    const cookies = String(cookie).split('; ')
    return [service.sessionId, service.otherSessionId].findIndex((id) => cookies.includes(`sessionid=${id}`)) + 1
  }

  function submit({ url, headers, body }: Incoming): Answer {
    const refusal = service.refusals.shift()
    const content = asRecord(parseJson(body.toString()))
    const draft = asRecord(parseJson(content.draft_content))
    const kind = JSON.stringify(draft).includes('image_base_component') ? 'image' : 'video'
    const historyId = String(7_000_000 + service.submissions.length)
    service.submissions.push({
      historyId,
      kind,
      isFromPage: 'x-page-signature' in headers,
      query: Object.fromEntries(url.searchParams),
      body: content,
      draft,
    })
    if (refusal) return { json: refusal }
    const { failCode, holdsRecords } = service
    const status = holdsRecords ? 20 : finalStatus({ failCode })
    records.set(historyId, { kind, owner: userOf(headers), failCode, status })
    return done({ aigc_data: { history_record_id: historyId } })
  }

  function recordFor(id: string, user: number) {
    const record = records.get(id)
    if (record?.owner !== user) return undefined
    const address = `${service.origin}/results/${id}`
    const image = { large_images: [{ image_url: `${address}.png?sign=1` }] }
    const video = { transcoded_video: { origin: { video_url: `${address}.mp4?sign=1` } } }
    const item_list = record.status === 50 ? [record.kind === 'image' ? { image } : { video }] : []
    return { history_record_id: id, status: record.status, fail_code: record.failCode, item_list }
  }

  function answerApi(request: Incoming): Answer {
    const { url, headers, body } = request
    const isFromPage = 'x-page-signature' in headers
    const user = userOf(headers)
    if (!isFromPage && !isSigned(request)) return refused('sign error')
    if (!isFromPage && Math.abs(Number(headers['device-time']) - now()) > ONE_MINUTE)
      return refused('signed_time_expired')
    if (url.pathname === '/passport/account/info/v2') {
      return { json: user ? { user_id: user } : { data: { error_code: 1 } } }
    }
    if (!user) return refused('login required')
    const content = asRecord(parseJson(body.toString()))
    const idsOf = (list: unknown) => (Array.isArray(list) ? list.map(String) : [])
    switch (url.pathname) {
      case '/commerce/v1/benefits/user_credit':
        return done({ credit: { gift_credit: service.credit, purchase_credit: 0, vip_credit: 0 } })
      case '/commerce/v1/benefits/credit_receive':
        service.credit += 60
        return done({ cur_total_credits: service.credit })
      case '/mweb/v1/get_upload_token':
        return done(content.scene === 1 ? { ...KEYS, space_name: 'space' } : KEYS)
      case '/mweb/v1/aigc_draft/generate':
        return submit(request)
      case '/mweb/v1/aigc_draft/cancel_generate':
        service.cancelled.push(String(content.history_id))
        return { json: { ret: 0 } }
      case '/mweb/v1/get_history_by_ids':
        return done(Object.fromEntries(idsOf(content.history_ids).map((id) => [id, recordFor(id, user)])))
      case '/mweb/v1/get_history_records':
        return done({ history_list: idsOf(content.history_record_ids).map((id) => recordFor(id, user)) })
    }
    return { status: 404 }
  }

  function resultFile(path: string): Answer {
    if (service.expiredDownloads) {
      service.expiredDownloads--
      return { status: 403 }
    }
    if (path.endsWith('.png')) return { type: 'image/png', content: PICTURE }
    if (!service.resultVideo) {
      const file = join(folder, 'result.mp4')
      writeTestVideo(file, 1)
      service.resultVideo = { type: 'video/mp4', content: readFileSync(file) }
    }
    return service.resultVideo
  }

  function answerWeb(request: Incoming): Answer {
    const { pathname } = request.url
    if (request.method === 'POST') return answerApi(request)
    if (pathname === '/') return { type: 'text/html; charset=utf-8', content: HOME_PAGE }
    return pathname.startsWith('/results/') ? resultFile(pathname) : { status: 404 }
  }

  /** An upload is told where to go, goes there, and is confirmed. */
  function answerStorage(request: Incoming): Answer {
    const { url, headers, body } = request
    const [, uri] = url.pathname.split('/upload/v1/')
    if (uri) {
      const upload = uploads.get(uri)
      const isWhole = Number.parseInt(String(headers['content-crc32']), 16) === crc32(body)
      if (!upload || headers.authorization !== `store ${uri}` || !isWhole)
        return { json: { code: 4000, message: '校验失败' } }
      uploads.set(uri, { ...upload, bytes: body })
      return { json: { code: 2000 } }
    }
    const action = url.searchParams.get('Action') ?? ''
    const kind = action.includes('Image') ? 'imagex' : 'vod'
    const isKnown = headers['x-amz-security-token'] === KEYS.session_token && isUploadSigned(request, kind)
    if (!isKnown)
      return { json: { ResponseMetadata: { Error: { Code: 'SignatureDoesNotMatch', Message: '签名不符' } } } }
    if (service.uploadFault) return { json: service.uploadFault }
    if (action.startsWith('Apply')) {
      const newUri = `tos-cn-i/${randomUUID()}`
      uploads.set(newUri, { uri: newUri, service: kind, bytes: Buffer.alloc(0) })
      const place = { StoreInfos: [{ StoreUri: newUri, Auth: `store ${newUri}` }], SessionKey: newUri }
      const { host } = url
      return kind === 'imagex'
        ? { json: { Result: { UploadAddress: { ...place, UploadHosts: [host] } } } }
        : { json: { Result: { InnerUploadAddress: { UploadNodes: [{ ...place, UploadHost: host }] } } } }
    }
    const { SessionKey } = asRecord(parseJson(body.toString()))
    const VideoMeta = { Width: 320, Height: 180, Duration: 1.2345, Fps: 24 }
    return { json: { Result: { Results: [kind === 'imagex' ? { Uri: SessionKey } : { Vid: SessionKey, VideoMeta }] } } }
  }

  const listener =
    (answer: (request: Incoming) => Answer): RequestListener =>
    async (request, response) => {
      const isReused = usedConnections.has(request.socket)
      usedConnections.add(request.socket)
      if (isReused && service.hangsUpOnReuse) return request.socket.destroy()
      const chunks: Buffer[] = []
      for await (const chunk of request) chunks.push(chunk)
      const { method = '', headers } = request
      const url = new URL(request.url ?? '/', `http://${headers.host}`)
      if (url.pathname === service.lostPath) {
        service.lostPath = undefined
        return request.socket.destroy()
      }
      service.requests.push(`${method} ${url.pathname}`)
      response.setHeader('date', new Date(now() * 1000).toUTCString())
      const reply = answer({ method, url, headers, body: Buffer.concat(chunks) })
      if (url.pathname === service.cutPath) {
        response.writeHead(200, { 'content-length': 100 }).write('{"ret":')
        setImmediate(() => response.destroy())
      } else if ('json' in reply) {
        response.setHeader('content-type', 'application/json').end(JSON.stringify(reply.json))
      } else if ('status' in reply) response.writeHead(reply.status).end()
      else response.setHeader('content-type', reply.type).end(reply.content)
    }

  async function portOf(server: Server): Promise<number> {
    await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
    return (server.address() as AddressInfo).port
  }

  const [keyFile, certificate, settings] = ['key.pem', 'certificate.pem', 'settings.json'].map((name) =>
    join(folder, name),
  )
  execFileSync(
    'openssl',
    [
      ...['req', '-x509', '-newkey', 'ec', '-pkeyopt', 'ec_paramgen_curve:prime256v1', '-nodes', '-days', '2'],
      ...[
        '-subj',
        '/CN=127.0.0.1',
        '-addext',
        'subjectAltName=IP:127.0.0.1',
        '-keyout',
        keyFile!,
        '-out',
        certificate!,
      ],
    ],
    { stdio: 'ignore' },
  )
  const web = createServer(listener(answerWeb))
  const storage = createSecureServer(
    { key: readFileSync(keyFile!), cert: readFileSync(certificate!) },
    listener(answerStorage),
  )
  service.origin = `http://127.0.0.1:${await portOf(web)}`
  const storageUrl = `https://127.0.0.1:${await portOf(storage)}`
  writeFileSync(
    settings!,
    JSON.stringify({
      ...MARKERS,
      baseUrl: service.origin,
      homeUrl: service.origin,
      cookieDomain: '127.0.0.1',
      imageUploadUrl: storageUrl,
      videoUploadUrl: storageUrl,
      imageAppId: 1,
      imageDraftVersion: '3.1.0',
      imageWebVersion: '7.5.0',
      imageMinVersion: '3.0.2',
      imageRatioCodes: byRatio((index) => index + 1),
      imageSizes1k: sizes(1024),
      imageSizes2k: sizes(2048),
      imageSizes4k: sizes(4096),
      videoAppId: 2,
      videoDraftVersion: '3.3.0',
      videoWebVersion: '7.6.0',
      imageMaterialCode: 1,
      videoMaterialCode: 2,
      audioMaterialCode: 3,
      processingStates: [42, 45],
    }),
  )
  service.env = {
    PLOTVANE_JIMENG_SETTINGS: settings!,
    NODE_EXTRA_CA_CERTS: certificate!,
    PLOTVANE_JIMENG_PAUSES: '0.01',
  }
  return service
}
