/*
 * Runs the canvas backend against a made-up gateway and real folders, and checks what reaches the
 * gateway, the disk and the board. A test describes the gateway's answers by path, starts a
 * backend, orders through it and waits until the output of the card shows the end. The requests
 * are recorded for the whole host, so a test can stop one backend, start another on the same
 * folders and still count the orders of both. Many tests rest on that count: something that costs
 * money must be ordered once, whatever breaks afterwards.
 */
import { createHash } from 'node:crypto'
import { cp, mkdir, readdir, readFile, rename, symlink, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { ProjectedCatalog } from '@shared/canvas/catalog/projected'
import { CANVAS_ACCOUNT_HEADER } from '@shared/canvas/session'
import { asRecord } from '@shared/values'
import { waitFor } from '@tests/waits'
import Database from 'better-sqlite3'
import sharp from 'sharp'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { CanvasCard } from '../board/card'
import { paramsOf } from '../board/choices'
import { EMPTY_BOARD, newCard } from '../board/new-card'
import { BoardStore } from './library/boards'
import { GATEWAY_TOKEN, type GatewayAnswer, type GatewayRequest, SCOPE, startTestHost } from './testing'

/**
 * The limits here are what later tests run into: a video lasts 4 to 15 seconds, speech takes up to
 * 10 characters, and its one mode accepts an image or sounds.
 */
const CATALOG = {
  '/api/v2/vq/model-catalog': () => ({
    json: {
      success: true,
      modelsByType: {
        image: [{ value: 'line::image', label: '图', aspectRatios: ['9:16'], resolutions: ['1K'] }],
        video: [
          {
            value: 'desktop-local-seedance-api::video',
            label: '视频',
            aspectRatios: ['16:9'],
            durationRange: { min: 4, max: 15, default: 5 },
            videoModes: [
              { value: 'multimodal', allowedInputs: { image: 9, audio: 3 } },
              { value: 'text-to-video', allowedInputs: {} },
            ],
          },
        ],
        audio: [
          {
            value: 'tts',
            label: '语音',
            audio: { maxPromptChars: 10 },
            audioModes: [{ value: 'tts', allowedInputs: { image: 1, audio: 3 } }],
          },
        ],
      },
    },
  }),
}
/**
 * An address as the gateway gives it. On the disk the part after /output/ lies below the folder of
 * a chapter, which is how the tests place the file.
 */
const PLAYBACK = '/output/managed-seedance/local/task-1/result.mp4'
const PNG = Buffer.from('the bytes of a picture')

/** What the gateway answers in turn; the last answer stays. */
function inTurn(...answers: GatewayAnswer[]): () => GatewayAnswer {
  // The list is used up by the calls: with two answers the first call gets the first, and the
  // second and later calls get the second. A backend started later goes on where the former
  // stopped.
  return () => (answers.length > 1 ? answers.shift()! : answers[0]!)
}

/**
 * Compares the path without the query, so searches that differ in their parameters are counted
 * together.
 */
const submissions = (requests: GatewayRequest[], path: string) => requests.filter(({ url }) => url.pathname === path)

test('whoever has no token gets nothing, and the media header opens media only', async () => {
  const { settings, start } = await startTestHost({})
  const { origin } = await start()
  const statusOf = async (path: string, headers: Record<string, string>) =>
    (await fetch(origin + path, { headers })).status
  const cookie = `a=b; tidewren_canvas_token=${settings.localToken}`
  // The token counts in its cookie, even beside other cookies, but not together with a foreign
  // origin. The media header gets 403 on a general path and 404 on a missing picture, which shows
  // that it passed the check there.
  const cases: [path: string, headers: Record<string, string>, status: number][] = [
    ['/health', {}, 403],
    ['/health', { 'x-tidewren-canvas-token': `${settings.localToken.slice(1)}c` }, 403],
    ['/health', { cookie }, 200],
    ['/health', { cookie, origin: 'http://127.0.0.1:1' }, 403],
    ['/health', { 'x-vq-canvas-token': settings.localToken }, 403],
    ['/library/media/none.png', { 'x-vq-canvas-token': settings.localToken }, 404],
  ]
  for (const [path, headers, status] of cases) expect([path, headers, await statusOf(path, headers)][2]).toBe(status)
})

test('media are served with ranges, and no file outside their folders', async () => {
  // The gateway names an asset in one of two ways: as a file below a root folder, or as the data
  // itself. The first comes only for exactly the body expected, so the test also checks the
  // question.
  const { settings, start } = await startTestHost({
    '/api/v2/vq/reference-local': ({ body }) => ({
      json: {
        source:
          JSON.stringify(body) === '{"assetId":"asset-1"}'
            ? { rootPath: settings.libraryDir, relativePath: 'media/p/a.png' }
            : { dataUrl: 'data:audio/wav;base64,AAAA' },
      },
    }),
  })
  const folder = join(settings.libraryDir, 'media', 'p')
  await mkdir(folder, { recursive: true })
  await writeFile(join(folder, 'a.png'), '0123456789')
  // This file is inside the library but outside its media folder. The link on the next line gives
  // it a path within that folder.
  await writeFile(join(settings.libraryDir, 'secret.png'), 'secret')
  await symlink(join(settings.libraryDir, 'secret.png'), join(folder, 'link.png'))
  const { request } = await start()
  async function read(path: string, range?: string) {
    const answer = await request(path, { headers: range ? { range } : {} })
    // A refused range has no text worth comparing, so its Content-Range header, which tells the
    // full size, is returned.
    return [answer.status, answer.ok ? await answer.text() : answer.headers.get('content-range')]
  }
  expect(await read('/library/media/p/a.png')).toEqual([200, '0123456789'])
  // The file has ten bytes numbered from 0, and both ends of a range count: 2-4 gives 234, -3
  // gives the last three, 789. Two ranges at once are refused with 416 and the size.
  expect(await read('/library/media/p/a.png', 'bytes=2-4')).toEqual([206, '234'])
  expect(await read('/library/media/p/a.png', 'bytes=-3')).toEqual([206, '789'])
  expect(await read('/library/media/p/a.png', 'bytes=0-1,4-5')).toEqual([416, 'bytes */10'])
  expect(await read('/api/vq/assets/asset-1', 'bytes=8-')).toEqual([206, '89'])
  expect((await request('/api/vq/assets/asset-2')).headers.get('content-type')).toBe('audio/wav')

  await writeFile(
    join(folder, 'large.png'),
    await sharp({ create: { width: 900, height: 600, channels: 3, background: 'red' } })
      .png()
      .toBuffer(),
  )
  const small = await (await request('/library/media/p/large.png?small')).arrayBuffer()
  // 900 by 600 shrinks to a width of 480, and 600 × 480 / 900 gives the height of 320.
  expect(await sharp(small).metadata()).toMatchObject({ format: 'webp', width: 480, height: 320 })
  // The bytes of this file are no picture despite its name, so asking for the small one gives the
  // file as it is.
  expect(await read('/library/media/p/a.png?small')).toEqual([200, '0123456789'])

  // Three ways out of the media files: a link that leads elsewhere, a parent folder, and a folder
  // in place of a file. The slash is encoded because a URL parser would otherwise resolve the two
  // dots before the request is sent.
  for (const path of ['/library/media/p/link.png', '/library/media/..%2fsecret.png', '/library/media/p']) {
    expect((await read(path))[0], path).toBe(404)
  }
})

test('an image is kept under the name that the gateway expects, and reported once it is on the board', async () => {
  const output = '/output/managed-cloud-image/token/0/result.png'
  const delivery = { token: 'token', projectId: 'project-1', count: 1 }
  const { settings, requests, start } = await startTestHost({
    ...CATALOG,
    '/api/v2/proxy/image': () => ({
      json: { success: true, resultUrls: [output], managedImageDelivery: delivery },
    }),
    [output]: () => ({ bytes: PNG, type: 'image/png' }),
    '/api/v2/vq/image-delivered': () => ({ json: { success: true } }),
  })
  const { generate, outputOf, request } = await start()
  const references = [{ kind: 'image' as const, url: '/api/vq/assets/asset-1', label: '林舟' }]
  const { id } = await generate({ kind: 'image', references, prompt: '林舟指着地图1' })

  // The name comes from the address of the output, not from its bytes or the time, so fetching the
  // same output again leads to the same file.
  const name = `vq-image-${createHash('sha256').update(output).digest('hex').slice(0, 32)}.png`
  const url = `/library/media/project-1/images/${name}`
  // The report is the last step. Once it is there, the output and the file can be read without
  // more waiting.
  await waitFor(() => expect(submissions(requests, '/api/v2/vq/image-delivered')).toHaveLength(1))
  expect(await outputOf(id)).toMatchObject({ results: [{ kind: 'image', url, mimeType: 'image/png' }] })
  expect(Buffer.from(await (await request(url)).arrayBuffer())).toEqual(PNG)
  expect(submissions(requests, '/api/v2/vq/image-delivered')[0]?.body).toEqual({ ...delivery, resultUrls: [url] })
  // The order carries the gateway's token and the backend's own. The reference goes out as an
  // asset name and is explained in a line added to the prompt, while 地图1, which ends like a
  // picture's number, stays as the author wrote it.
  expect(submissions(requests, '/api/v2/proxy/image')[0]).toMatchObject({
    headers: { 'x-vq-canvas-gateway-token': GATEWAY_TOKEN, 'x-vq-canvas-source-token': settings.localToken },
    body: {
      model: 'line::image',
      projectId: 'project-1',
      prompt: '林舟指着地图1\n\n@图片1：林舟',
      aspectRatio: '9:16',
      images: ['tidewren-asset:asset-1'],
    },
  })
})

test('what a deleted episode has made can be looked at and downloaded from the others', async () => {
  const output = '/output/managed-cloud-image/token/0/result.png'
  // The gateway's answer reads this array at each request, so taking the first id out later is
  // what deletes the episode.
  const chapterIds = ['chapter-1', 'chapter-2']
  const { start } = await startTestHost({
    ...CATALOG,
    '/api/v2/vq/managed-assets': () => ({ json: { assets: [], chapterIds } }),
    '/api/v2/proxy/image': () => ({ json: { success: true, resultUrls: [output] } }),
    [output]: () => ({ bytes: PNG, type: 'image/png' }),
  })
  const { generate, open, outputOf, request } = await start()
  const { id } = await generate({ kind: 'image', title: '林舟' })
  await waitFor(async () => expect((await outputOf(id)).results).toHaveLength(1))
  const { url } = (await outputOf(id)).results[0]!
  // The backend now has the second episode open. While the first still exists, its results do not
  // count as left over.
  await open({ scope: { ...SCOPE, chapterId: 'chapter-2' }, chapterTitle: '第二集' })
  const left = async () => asRecord(await (await request('/api/vq/managed-assets')).json()).left
  expect(await left()).toEqual([])
  chapterIds.shift()
  // The label joins the title of the lost episode with that of the card, and the address still
  // serves the same bytes.
  expect(await left()).toEqual([{ kind: 'image', url, label: '第一集 林舟' }])
  expect(Buffer.from(await (await request(url)).arrayBuffer())).toEqual(PNG)
})

test('the clip of a scene that another episode has now is there as well, unless both have one of the same wording', async () => {
  // Numbers the prompts from 1, as in a storyboard, so 林舟上船。 is video 2 in the first episode and
  // video 1 in the second.
  const videosOf = (...told: string[]) => told.map((prompt, at) => ({ video: at + 1, prompt, look: prompt && '夜色' }))
  // Kept as an object that the gateway hands out anew each time, so the test can change the first
  // episode between two requests.
  const context = { videos: videosOf('林舟推门。', '林舟上船。'), segments: [] as unknown[] }
  const { settings, start } = await startTestHost({ '/api/v2/vq/storyboard-context': () => ({ json: context }) })
  const { send, open, boardOf } = await start()
  const filmed = context.videos.map(({ video, prompt }) =>
    newCard('video', { prompt, model: 'chosen', segment: { documentId: 'd1', video } }),
  )
  const save = (chapterId: string, cards: CanvasCard[]) =>
    send(`/api/vq/boards/${chapterId}`, { ...EMPTY_BOARD, cards }, 'PUT')
  await save('chapter-1', filmed)
  const result = { kind: 'video' as const, url: PLAYBACK, mimeType: 'video/mp4', createdAt: '' }
  // The results are written through a second connection, which spares the test two generations.
  // They belong to the first chapter, so the second can show one only after it was brought over.
  const db = new Database(join(settings.libraryDir, 'workflows.db'))
  for (const { id } of filmed) new BoardStore(db, () => {}).saveOutput('chapter-1', id, { results: [result] })
  db.close()

  const chapterId = 'chapter-2'
  await open({ scope: { ...SCOPE, chapterId }, chapterTitle: '第二集' })
  const storyboard = { videos: videosOf('林舟上船。', '船靠岸。') }
  const bring = async (): Promise<CanvasCard[]> =>
    (await send('/api/vq/moved-clips', { chapterId, documentId: 'd2', storyboard })).body as CanvasCard[]
  // Both episodes have a scene worded 林舟上船。, so it is not clear that the clip has moved, and
  // nothing comes.
  expect(await bring()).toEqual([])
  // Now the first episode marks its video 2 as gone from the script. That leaves one owner for the
  // wording, and the clip may follow.
  context.segments = [{ video: 2, people: [], pictures: [], unclear: [], scriptChange: 'gone' }]
  const moved = await bring()
  // The card keeps its prompt and chosen model but points to the new document and number: from d1,
  // video 2, to d2, video 1.
  expect(moved).toMatchObject([{ prompt: '林舟上船。', model: 'chosen', segment: { documentId: 'd2', video: 1 } }])
  // The finished clip is already on the second board under the id of the card, before that card is
  // saved there.
  expect((await boardOf()).outputs).toEqual({ [moved[0]!.id]: { results: [result] } })
  await save(chapterId, moved)
  // With the card saved, asking again brings nothing, so repeated requests make no duplicates.
  expect(await bring()).toEqual([])
})

test('a clip in the making goes along with its scene and is ordered once, and its next take is on both boards', async () => {
  // Read at each status question: the task stays pending until the test sets this, so the move and
  // the restart both happen while the clip is in the making.
  let isFilmed = false
  const outputs = () => [{ url: PLAYBACK, mimeType: 'video/mp4', localPersistenceStatus: 'succeeded' }]
  const host = await startTestHost({
    ...CATALOG,
    // The scene has left the first episode.
    '/api/v2/vq/storyboard-context': () => ({ json: { videos: [{ video: 1, prompt: '船靠岸。' }] } }),
    '/api/v2/dreamina/multimodal2video': () => ({ json: { submitId: 'task-1' } }),
    '/api/v2/dreamina/query_result': () => ({
      json: isFilmed ? { status: 'success', outputs: outputs() } : { status: 'pending' },
    }),
  })
  const orders = () => submissions(host.requests, '/api/v2/dreamina/multimodal2video')
  const first = await host.start()
  const { id } = await first.generate({ kind: 'video', segment: { documentId: 'd1', video: 1 } })
  await waitFor(() => expect(orders()).toHaveLength(1))

  const scope = { ...SCOPE, chapterId: 'chapter-2' }
  await first.open({ scope, chapterTitle: '第二集' })
  const storyboard = { videos: [{ video: 1, prompt: '林舟推门' }] }
  const save = (cards: CanvasCard[]) => first.send('/api/vq/boards/chapter-2', { ...EMPTY_BOARD, cards }, 'PUT')
  const bring = async (...busy: string[]) =>
    (await first.send('/api/vq/moved-clips', { ...scope, documentId: 'd2', storyboard, busy })).body as CanvasCard[]
  // It came when the other episode still had the scene, too.
  const copy = newCard('video', { prompt: '林舟推门', isUntouched: true, segment: { documentId: 'd2', video: 1 } })
  // The second board already holds an untouched card for the same scene. As long as its id is not
  // sent as busy, nothing is brought.
  await save([copy])
  expect(await bring()).toEqual([])
  const moved = await bring(copy.id)
  // The clip comes under its original id, not that of the copy. The running order is tied to that
  // id, so a new one would lose the result.
  expect(moved).toMatchObject([{ id, segment: { documentId: 'd2' } }])
  await save(moved)
  // The moved card is now the one on the board, and naming it as busy does not bring it a second
  // time.
  expect(await bring(id)).toEqual([])
  // Asks for a task on a card whose order is still running. The count of orders below stays at
  // one, so this joins the running order.
  await first.send('/api/vq/tasks', { scope, nodeId: id })
  await first.stop()

  // The new backend opens the second episode, although the order was placed from the first. The
  // result must still find the card.
  const second = await host.start({ scope })
  isFilmed = true
  await waitFor(async () => expect((await second.outputOf(id)).results).toHaveLength(1))
  expect(orders()).toHaveLength(1)
  // The first take is finished, so the same request now starts a real second one, and its result
  // is added to the first.
  await second.send('/api/vq/tasks', { scope, nodeId: id })
  await waitFor(async () => expect((await second.outputOf(id)).results).toHaveLength(2))
  // Opened again with the default scope, the board there has both takes too.
  await second.open()
  expect((await second.outputOf(id)).results).toHaveLength(2)
})

test('an image whose answer was cut off is found again, also by the next backend and after a broken download', async () => {
  const output = '/output/managed-cloud-image/token/0/result.png'
  let isDrawn = false
  const unknown = { status: 404, json: { success: false, error: 'CANVAS_MANAGED_IMAGE_RECOVERY_NOT_FOUND' } }
  const pending = { success: false, error: 'CANVAS_MANAGED_IMAGE_RECOVERY_PENDING', retryable: true }
  // Five times the gateway knows nothing of the image, then it says that the image is pending and
  // stays with that. An early 404 can mean that the order has not been noted yet, so it must not
  // end the search.
  const whileDrawing = inTurn(...Array(5).fill(unknown), { status: 409, json: pending })
  const host = await startTestHost({
    ...CATALOG,
    '/api/v2/proxy/image': () => 'cut',
    '/api/v2/vq/image-recover': () => (isDrawn ? { json: { success: true, resultUrls: [output] } } : whileDrawing()),
    [output]: inTurn({ status: 502, json: {} }, { bytes: PNG, type: 'image/png' }),
  })
  const first = await host.start()
  const { id } = await first.generate({ kind: 'image' })
  // More than six searches means that the backend got past the five 404 answers and asked again
  // after a pending one.
  await waitFor(() => expect(submissions(host.requests, '/api/v2/vq/image-recover').length).toBeGreaterThan(6))
  await first.stop()
  // Set while no backend runs, so the second one has to find the image from what the first left on
  // the disk.
  isDrawn = true
  const second = await host.start()
  await waitFor(async () => expect((await second.outputOf(id)).results).toHaveLength(1))
  const [{ body }, ...others] = submissions(host.requests, '/api/v2/proxy/image') as [GatewayRequest]
  // No second order, although the answer to the first was lost. The search below carries the
  // clientTaskId of that order, which is how the image is recognised.
  expect(others).toEqual([])
  const [search] = submissions(host.requests, '/api/v2/vq/image-recover')
  expect(Object.fromEntries(search?.url.searchParams ?? [])).toEqual({
    clientTaskId: (body as { clientTaskId: string }).clientTaskId,
    projectId: 'project-1',
  })
})

test('a video outlives the backend: it is found again, plays from the cloud, and is ordered once', async () => {
  const host = await startTestHost({
    ...CATALOG,
    '/api/v2/dreamina/multimodal2video': () => 'cut',
    '/api/v2/vq/video-recovery': inTurn('cut', {
      json: { submitId: 'vq-seedance:local:task-1' },
    }),
    '/api/v2/dreamina/query_result': inTurn(
      { json: { success: true, status: 'pending' } },
      { json: { success: true, status: 'success', outputs: [{ url: PLAYBACK, mimeType: 'video/mp4' }] } },
    ),
    '/api/v2/vq/video-readiness': ({ url }) => ({
      json: url.searchParams.get('retry')
        ? { status: 'ready' }
        : { status: 'failed', error: '视频已生成，但下载到本机失败，请重试接收。' },
    }),
    [PLAYBACK]: () => ({ status: 206, bytes: Buffer.from('cloud'), type: 'video/mp4' }),
  })
  const first = await host.start()
  const madeWith = [{ kind: 'image' as const, url: '/api/vq/assets/asset-1', label: '角色 · 林舟' }]
  // 99 seconds is beyond the catalog's range of 4 to 15, and the order below goes out with 15.
  const { id } = await first.generate({ kind: 'video', duration: 99, references: madeWith })
  await waitFor(async () => expect(submissions(host.requests, '/api/v2/dreamina/multimodal2video')).toHaveLength(1))
  await first.stop()

  const second = await host.start()
  // The clip exists but did not reach this computer. The result stays on the card with its
  // address, the reason and the references it was made with.
  const failed = { url: PLAYBACK, arrival: 'failed', message: '视频已生成，但下载到本机失败，请重试接收。', madeWith }
  await waitFor(async () => expect(await second.outputOf(id)).toMatchObject({ results: [failed] }))
  // With no file on the disk, the same address is answered from the gateway.
  expect(await (await second.request(PLAYBACK)).text()).toBe('cloud')

  // The file lies in the folder of chapter-2, while the card belongs to chapter-1, so it has to be
  // found by its path below whichever chapter has it.
  const file = join(host.settings.outputsDir, 'chapter-2', PLAYBACK.slice('/output/'.length))
  await mkdir(join(file, '..'), { recursive: true })
  await writeFile(file, 'on the disk')
  // Asks for the clip to be received again. The gateway answers ready to a retry, and the mark of
  // the failed arrival goes away.
  await second.send('/api/vq/receive', { chapterId: 'chapter-1', cardId: id, url: PLAYBACK })
  await waitFor(async () => expect((await second.outputOf(id)).results[0]).not.toHaveProperty('arrival'))
  // The address has not changed, but the file on the disk now comes before the gateway's copy.
  expect(await (await second.request(PLAYBACK)).text()).toBe('on the disk')

  const [submission, ...others] = submissions(host.requests, '/api/v2/dreamina/multimodal2video')
  expect(others).toEqual([])
  expect(submission?.body).toMatchObject({ model: 'desktop-local-seedance-api::video', duration: 15, ratio: '16:9' })
  const [search] = submissions(host.requests, '/api/v2/vq/video-recovery')
  // The order and the search share one requestId, which lets a lost answer be found without
  // ordering again.
  expect(submission?.body).toMatchObject({ requestId: search?.url.searchParams.get('requestId') })
})

test('a video is ordered with the voice that its character has by then', async () => {
  const assetOf = (assetId: string, more: object) => ({
    ...{ assetId, category: 'character', label: '林舟', referenceUrl: `/api/vq/assets/${assetId}` },
    ...more,
  })
  // The face belongs to the character lin, and the voice names the same id among its graph
  // entities. That id joins the two; the labels are merely equal.
  const appearance = { characterId: 'lin', characterName: '林舟', appearanceName: '', role: 'unassigned' }
  const face = assetOf('face', { kind: 'image', characterAppearances: [appearance] })
  const voice = assetOf('voice', { kind: 'audio', graphEntityIds: ['lin'] })
  const host = await startTestHost({
    ...CATALOG,
    '/api/v2/vq/managed-assets': () => ({ json: { assets: [face, voice] } }),
  })
  // The backend starts with a list that has the face alone, while the gateway already lists the
  // voice. The order must therefore use the newer list, and the voice goes along although the card
  // does not mention it.
  const { generate } = await host.start({ managedAssets: [face] as never })
  await generate({ kind: 'video', references: [{ kind: 'image', url: '/api/vq/assets/face', label: '林舟' }] })
  const orders = () => submissions(host.requests, '/api/v2/dreamina/multimodal2video')
  await waitFor(() => expect(orders()).toMatchObject([{ body: { audios: ['tidewren-asset:voice'] } }]))
})

test('a result is copied whole to where the author says, and a failed copy leaves nothing', async () => {
  // The first target is a free file name. The second is a folder with something in it, which a
  // file cannot replace, so the second copy fails at its end.
  const targets = ['船.mp4', 'taken']
  const host = await startTestHost({
    '/api/v2/vq/download-save-path': () => ({ json: { filePath: join(host.settings.libraryDir, targets.shift()!) } }),
  })
  const file = join(host.settings.outputsDir, 'chapter-1', PLAYBACK.slice('/output/'.length))
  for (const folder of [join(file, '..'), join(host.settings.libraryDir, 'taken/by/others')]) {
    await mkdir(folder, { recursive: true })
  }
  await writeFile(file, 'a video')
  const { send } = await host.start()
  const download = async () => (await send('/api/vq/download', { url: PLAYBACK, name: '船' })).status
  // The array is evaluated from left to right, so the second download starts after the first has
  // ended and takes the second target.
  expect([await download(), await download()]).toEqual([200, 500])
  expect(await readFile(join(host.settings.libraryDir, '船.mp4'), 'utf8')).toBe('a video')
  // The copy is written under a .part name first. After one success and one failure no such file
  // is left.
  expect((await readdir(host.settings.libraryDir)).filter((name) => name.endsWith('.part'))).toEqual([])
  const asked = submissions(host.requests, '/api/v2/vq/download-save-path')
  // By the second download the folder holds 船.mp4, and the suggested name is 船 (2).mp4.
  expect(asked[1]?.body).toEqual({ initialDirectory: host.settings.libraryDir, suggestedFileName: '船 (2).mp4' })
})

const JIMENG = '/api/v2/jimeng-local'
const jimengModel = (type: 'image' | 'video', more: object) => ({
  id: `jimeng-local/${type}`,
  type,
  name: 'X',
  ...more,
})
/**
 * Adds the author's own account to the cloud's models. Its video has two limits, 10 seconds in
 * general and 15 with references, and a later test orders 13 seconds with a picture to tell them
 * apart.
 */
const ACCOUNT = {
  ...CATALOG,
  [`${JIMENG}/status`]: () => ({ json: { success: true, result: { valid: true } } }),
  [`${JIMENG}/models`]: () => ({
    json: {
      success: true,
      models: [
        jimengModel('image', { resolutions: ['4k', '2k'], defaultResolution: '2k' }),
        jimengModel('video', {
          resolutions: ['720p'],
          defaultResolution: '720p',
          maxDuration: 10,
          maxReferenceDuration: 15,
        }),
      ],
    },
  }),
}

test('a card offers each setting once, and none that its line does not heed', async () => {
  const advancedParams = [{ key: 'aspectRatio' }, { key: 'resolution' }, { key: 'quality' }]
  // Two models with the same settings on different lines, so what differs in the result comes from
  // the line alone.
  const image = ['desktop-line:line5::m', 'desktop-line:image968::m'].map((value) => ({
    ...{ value, label: value, resolutions: ['1k', '2k'], advancedParams },
  }))
  const host = await startTestHost({
    ...ACCOUNT,
    '/api/v2/vq/model-catalog': () => ({ json: { success: true, modelsByType: { image, video: [], audio: [] } } }),
  })
  const { request } = await host.start()
  const { modelsByType } = (await (await request('/api/vq/model-catalog')).json()) as ProjectedCatalog
  // Resolution and aspect ratio are offered on their own, so they drop out of the further
  // parameters and quality is left. The first line does not heed a resolution and offers none; the
  // second keeps both; the account's model has no further parameters.
  expect(modelsByType.image.map((model) => [model.resolutions, paramsOf(model).map(({ key }) => key)])).toEqual([
    [[], ['quality']],
    [['1k', '2k'], ['quality']],
    [['4k', '2k'], []],
  ])
})

test('a card on the author’s own account is ordered once, and its task is found after a restart', async () => {
  // The host gives a path without a leading slash, and the result on the card has one.
  const served = 'output/project-1/chapter-1/task/videos/result.mp4'
  const host = await startTestHost({
    ...ACCOUNT,
    // The answer to the order is lost, so all that follows rests on looking it up by its
    // requestId. One of those questions is cut off as well and must not end the task.
    [`${JIMENG}/multimodal2video`]: () => 'cut',
    [`${JIMENG}/query_result`]: inTurn(
      { json: { success: true, status: 'pending', message: '在本机排队' } },
      'cut',
      { json: { success: true, status: 'pending' } },
      { json: { success: true, status: 'success', outputs: [{ localPath: served, mimeType: 'video/mp4' }] } },
    ),
  })
  const first = await host.start()
  const references = [{ kind: 'image' as const, url: '/api/vq/assets/asset-1', label: '林舟' }]
  const { id } = await first.generate({ kind: 'video', model: 'jimeng-local/video', duration: 13, references })
  // Waits for the first question so that the backend is stopped after the order was sent, not
  // before.
  await waitFor(() => expect(submissions(host.requests, `${JIMENG}/query_result`).length).toBeGreaterThan(0))
  await first.stop()

  const second = await host.start()
  await waitFor(async () => expect(await second.outputOf(id)).toMatchObject({ results: [{ url: `/${served}` }] }))
  const [order, ...others] = submissions(host.requests, `${JIMENG}/multimodal2video`)
  expect(others).toEqual([])
  // The 13 seconds pass unchanged because the order has a reference: the limit is then 15, not 10.
  // The picture keeps its local address here, where a cloud order would name the asset.
  expect(order?.body).toMatchObject({ images: ['/api/vq/assets/asset-1'], duration: 13, resolution: '720p' })
  const [question] = submissions(host.requests, `${JIMENG}/query_result`)
  expect(order?.body).toMatchObject({ requestId: question?.url.searchParams.get('requestId') })

  // The address contains the project, but the folder of outputs does not, so that part is cut off
  // to place the file.
  const file = join(host.settings.outputsDir, served.slice('output/project-1/'.length))
  await mkdir(join(file, '..'), { recursive: true })
  await writeFile(file, 'video')
  expect(await (await second.request(`/${served}`)).text()).toBe('video')
})

test('a picture that the host could not fetch is copied, and what never arrived or was cancelled is no running task', async () => {
  const host = await startTestHost({
    ...ACCOUNT,
    // The author's own account needs none of the cloud's.
    '/api/v2/vq/model-catalog': () => ({ status: 401, json: { success: false, error: 'X' } }),
    [`${JIMENG}/text2image`]: inTurn({ json: { success: true } }, 'cut', { json: { success: true } }),
    [`${JIMENG}/query_result`]: inTurn(
      { json: { success: true, status: 'success', outputs: [{ url: 'https://service/1.png' }] } },
      { status: 404, json: { success: false, error: '没有这个即梦任务' } },
      { json: { success: true, status: 'failed', canceled: true, message: '任务已取消' } },
    ),
    '/api/v2/vq/media-proxy': () => ({ bytes: PNG, type: 'image/png' }),
  })
  const { generate, outputOf, request } = await host.start()
  const order = { kind: 'image', model: 'jimeng-local/image' } as const
  const { id } = await generate(order)
  // The host reports a remote address for this picture. The card gets a copy fetched through the
  // gateway, and the bytes are compared below.
  await waitFor(async () => expect((await outputOf(id)).results).toHaveLength(1))
  const [{ url } = { url: '' }] = (await outputOf(id)).results
  expect(Buffer.from(await (await request(url)).arrayBuffer())).toEqual(PNG)

  const { id: lost } = await generate(order)
  await waitFor(async () => expect(await outputOf(lost)).toMatchObject({ failure: expect.any(String) }))
  // One order for the first card and one for this. Its answer was cut off and its task is unknown,
  // and it ends as a failure without being sent again.
  expect(submissions(host.requests, `${JIMENG}/text2image`)).toHaveLength(2)

  const { id: canceled } = await generate(order)
  // A task cancelled on the host's side keeps the host's words and is marked as cancelled, which
  // sets it apart from a failure.
  const ended = { failure: '任务已取消', isCanceled: true }
  await waitFor(async () => expect(await outputOf(canceled)).toMatchObject(ended))
})

test('a generation ends in words for the author, and the card can be sent again', async () => {
  const refusal = {
    success: false,
    code: 'MANAGED_MODEL_UNAVAILABLE',
    message: '所选视频模型已关闭或不在云端画布目录中。',
  }
  // The gateway does not know whether this order went through, so the backend must look for it
  // before it may call it failed.
  const unknown = { success: false, error: 'X', message: '线路没有回答。', submissionState: 'unknown' }
  const { requests, start } = await startTestHost({
    ...CATALOG,
    '/api/v2/dreamina/multimodal2video': inTurn(
      { status: 403, json: refusal },
      { status: 502, json: unknown },
      { json: { success: true, submitId: 's' } },
    ),
    '/api/v2/vq/video-recovery': () => ({ json: { submitId: '', status: 'unknown' } }),
    '/api/v2/dreamina/query_result': () => ({
      json: { success: true, status: 'failed', message: '任务已在云端取消。' },
    }),
  })
  const { generate, outputOf, boardOf } = await start()
  const searches = () => submissions(requests, '/api/v2/vq/video-recovery').length
  // The numbers are running totals. The clear refusal needs no search, the unknown one is searched
  // for three times, and the third order has an id from the start and adds none.
  for (const [failure, searched] of [
    ['所选视频模型已关闭或不在云端画布目录中。', 0],
    ['线路没有回答。', 3],
    ['任务已在云端取消。', 3],
  ] as const) {
    const { id } = await generate({ kind: 'video' })
    await waitFor(async () => expect(await outputOf(id)).toMatchObject({ failure: expect.stringContaining(failure) }))
    expect(searches()).toBe(searched)
    // A leftover run would keep the card busy. Without it, and with the prompt still in place, the
    // author can send the card again.
    expect(await outputOf(id)).not.toHaveProperty('run')
    expect((await boardOf()).content.cards[0]?.prompt).toBe('林舟推门')
  }
})

test('without a list of models nothing is ordered, and the card says what would help', async () => {
  // Read at each answer and sent in the account header; an empty text stands for nobody being
  // signed in.
  let account = 'a'
  const { requests, start } = await startTestHost({
    '/api/v2/vq/model-catalog': () => ({
      status: 503,
      json: { success: false, error: 'CANVAS_MANAGED_MODEL_CATALOG_UNAVAILABLE', message: '当前无法读取模型目录。' },
      headers: { [CANVAS_ACCOUNT_HEADER]: account },
    }),
  })
  const { generate, outputOf } = await start()
  // The gateway's answer is the same 503 both times. The header alone decides whether the card
  // advises checking the network or signing in.
  for (const [signedIn, help] of [
    ['a', '检查网络'],
    ['', '登录后再试'],
  ] as const) {
    account = signedIn
    const { id } = await generate({ kind: 'video' })
    await waitFor(async () => expect(await outputOf(id)).toMatchObject({ failure: expect.stringContaining(help) }))
  }
  expect(submissions(requests, '/api/v2/dreamina/multimodal2video')).toEqual([])
})

test('an order waits for its owner, and for nobody once the author gives it up', async () => {
  // The catalog's answer tells the backend who is signed in, and the status question must come
  // back with the account that placed the order.
  const [owner, other] = ['a', 'b'].map((account) => ({ [CANVAS_ACCOUNT_HEADER]: account }))
  let signedIn = owner
  let status = 'pending'
  const foreign = { status: 401, json: { success: false, message: '这次生成属于另一个账号。' } }
  const { start } = await startTestHost({
    '/api/v2/vq/model-catalog': () => ({ ...CATALOG['/api/v2/vq/model-catalog'](), headers: signedIn }),
    '/api/v2/dreamina/multimodal2video': () => ({ json: { success: true, submitId: 's' } }),
    '/api/v2/dreamina/query_result': ({ headers }) =>
      headers[CANVAS_ACCOUNT_HEADER] === signedIn?.[CANVAS_ACCOUNT_HEADER]
        ? { json: { success: true, status, outputs: [{ url: PLAYBACK, localPersistenceStatus: 'succeeded' }] } }
        : foreign,
  })
  const { generate, outputOf, send } = await start()
  const { id } = await generate({ kind: 'video' })
  // Waits for the task's id before the account changes, so the order surely belongs to the first
  // account.
  await waitFor(async () => expect(await outputOf(id)).toMatchObject({ run: { submitId: 's' } }))
  signedIn = other
  // The 401 does not end the order: it is still a run, with a message that says whose it is.
  const waiting = { run: { message: expect.stringContaining('另一个账号') } }
  await waitFor(async () => expect(await outputOf(id)).toMatchObject(waiting))
  status = 'success'
  // Status and account change together, with no step in between that could end the order, and the
  // result then arrives by itself.
  signedIn = owner
  await waitFor(async () => expect((await outputOf(id)).results).toHaveLength(1))

  status = 'pending'
  const { id: abandoned } = await generate({ kind: 'video' })
  await waitFor(async () => expect(await outputOf(abandoned)).toMatchObject({ run: { submitId: 's' } }))
  await send('/api/vq/cancel', { chapterId: SCOPE.chapterId, cardId: abandoned })
  status = 'failed'
  // Read without waiting: when the cancel request is answered, the card has already ended, and
  // with the words for giving up, not those of the gateway.
  expect(await outputOf(abandoned)).toMatchObject({ failure: expect.stringContaining('已停止接收'), isCanceled: true })
})

test('speech is written beside the images, and what no model takes is not sent', async () => {
  const { settings, requests, start } = await startTestHost({
    ...CATALOG,
    '/api/v2/proxy/audio': () => ({
      json: { audio: Buffer.from('speech').toString('base64'), mimeType: 'audio/mpeg' },
    }),
  })
  const { generate, outputOf } = await start()
  const { id } = await generate({ kind: 'audio' })
  await waitFor(async () => expect((await outputOf(id)).results).toHaveLength(1))
  const [{ url } = { url: '' }] = (await outputOf(id)).results
  // The audio/mpeg of the answer becomes the ending .mp3, and the file goes into a folder of its
  // own under the project.
  expect(url).toMatch(/^\/library\/media\/project-1\/audio\/.*\.mp3$/)
  expect(await readFile(join(settings.libraryDir, url.slice('/library/'.length)), 'utf8')).toBe('speech')

  // The catalog allows one image and up to three sounds, so each of these would pass alone.
  // Together they are refused.
  const mixed = (['image', 'audio'] as const).map((kind) => ({ kind, url: `/api/vq/assets/${kind}`, label: '林舟' }))
  for (const [given, reason] of [
    [{ prompt: '夜'.repeat(11) }, '这段文字有 11 字，所选模型一次最多念 10 字'],
    [{ references: mixed }, '音频的参考只能是一张图片，或最多三段声音'],
  ] as const) {
    const { id: refused } = await generate({ kind: 'audio', ...given })
    const failure = expect.stringContaining(reason)
    await waitFor(async () => expect(await outputOf(refused)).toMatchObject({ failure }))
  }
  // The one request is that of the first card; both refusals happened before anything was sent.
  expect(submissions(requests, '/api/v2/proxy/audio')).toHaveLength(1)
})

test('what was paid for waits for a disk that is full', async () => {
  const speech = Buffer.from('speech').toString('base64')
  const { requests, start } = await startTestHost({
    ...CATALOG,
    '/api/v2/proxy/audio': () => ({ json: { audio: speech, mimeType: 'audio/mpeg' } }),
    '/api/v2/proxy/image': () => ({ json: { url: `data:image/png;base64,${speech}` } }),
    '/api/v2/dreamina/multimodal2video': () => ({ json: { success: true, submitId: 's' } }),
    '/api/v2/dreamina/query_result': () => ({
      json: { status: 'success', outputs: [{ url: PLAYBACK, localPersistenceStatus: 'succeeded' }] },
    }),
  })
  const { generate, outputOf } = await start()
  // Has the code that SQLite reports for a full disk, so the backend can tell it from other
  // errors.
  const isFull = Object.assign(new Error('database or disk is full'), { code: 'SQLITE_FULL' })
  const refuse = () => {
    throw isFull
  }
  // Taken before the spy replaces it, because the first writes of each round must really be
  // stored.
  const { saveOutput } = BoardStore.prototype
  // Also restores the method when an expectation fails halfway, so later tests do not meet a full
  // disk.
  onTestFinished(() => void vi.restoreAllMocks())
  for (const [kind, path] of [
    ['audio', 'proxy/audio'],
    ['image', 'proxy/image'],
    ['video', 'dreamina/multimodal2video'],
  ] as const) {
    // The order and its model are on the disk, and then that is full.
    const save = vi.spyOn(BoardStore.prototype, 'saveOutput').mockImplementation(refuse)
    // These two calls are served first, and from the third on each write is refused.
    for (let written = 0; written < 2; written++) save.mockImplementationOnce(saveOutput)
    const { id } = await generate({ kind })
    // More than five calls are two that worked and at least four refused, so the backend keeps
    // trying to store the result.
    await waitFor(() => expect(save.mock.calls.length).toBeGreaterThan(5))
    save.mockRestore()
    await waitFor(async () => expect((await outputOf(id)).results).toHaveLength(1))
    // One order for each kind: the result was held until it could be written, not bought again.
    expect(submissions(requests, `/api/v2/${path}`)).toHaveLength(1)
  }
})

// Windows does not let a folder be renamed while files in it are open, and the backend has its
// database open in this one.
test.skipIf(process.platform === 'win32')(
  'what was paid for waits for a disk that was pulled out, and so does the board',
  async () => {
    const { settings, requests, start } = await startTestHost({
      ...CATALOG,
      async '/api/v2/proxy/audio'() {
        // The folder disappears between the order and its answer, so the speech is paid for when
        // there is nowhere to write it.
        await rename(settings.libraryDir, away)
        return { json: { audio: Buffer.from('speech').toString('base64'), mimeType: 'audio/mpeg' } }
      },
    })
    // The handler above uses this name, but it runs only after an order, by which time the
    // constant is set.
    const away = `${settings.libraryDir}-away`
    const { generate, send, outputOf } = await start()
    const { id } = await generate({ kind: 'audio' })
    const save = () => send(`/api/vq/boards/${SCOPE.chapterId}`, { ...EMPTY_BOARD, cards: [] }, 'PUT')
    // Saving the board must fail with a request to put the folder back, and must not start an
    // empty library in its place.
    await waitFor(async () => expect(JSON.stringify(await save())).toContain('放回原处'))

    // Like the disk, the copy has another number.
    await cp(away, `${away}-copy`, { recursive: true })
    // The folder is copied in full beside its place and then renamed, so the backend never meets
    // half of it.
    await rename(`${away}-copy`, settings.libraryDir)
    await waitFor(async () => expect((await outputOf(id)).results).toHaveLength(1))
    // The running backend accepts the returned folder without a restart, for the board as well as
    // for the speech.
    expect(await save()).toMatchObject({ status: 200 })
    expect(submissions(requests, '/api/v2/proxy/audio')).toHaveLength(1)
  },
)

test('the assistant reads the text of the episode without the marks of the editor, and which shots are outdated', async () => {
  const { requests, start } = await startTestHost({
    '/api/v2/vq/agent/llm': () => ({ bytes: Buffer.from('data: [DONE]\n\n'), type: 'text/event-stream' }),
  })
  const text = '<p>林舟推门。</p><p>“谁？”</p>'
  // The snapshot is handed over with the hash of exactly this text, marks included.
  const sha256 = createHash('sha256').update(text).digest('hex')
  const { request, send } = await start({ scriptSnapshot: { text, sha256 } })
  // Marks the card as belonging to a shot that was replaced, and the assistant must be told so.
  const segment = { documentId: 'd1', video: 3, isReplaced: true }
  const cards = [newCard('video', { title: '视频 3 · 推门', segment })]
  await send(`/api/vq/boards/${SCOPE.chapterId}`, { ...EMPTY_BOARD, cards }, 'PUT')
  const body = JSON.stringify({ model: 'writer', messages: [{ role: 'user', content: '这一集讲什么？' }] })
  expect(await (await request('/api/vq/chat', { method: 'POST', body })).text()).toContain('[DONE]')
  const [asked] = submissions(requests, '/api/v2/vq/agent/llm')
  // The body is matched as JSON text, where a line break is a backslash and an n. Paragraph marks
  // have become such breaks, and the card follows with the note that its shot has changed or is
  // gone.
  expect(JSON.stringify(asked?.body)).toMatch(/林舟推门。(?:\\n)+“谁？”.*视频 3 · 推门｜原分镜，已改动或删去/)
})

test('a damaged board comes back as it was when it was last opened, and a damaged database is put aside', async () => {
  const { settings, start } = await startTestHost({})
  const first = await start()
  const content = { ...EMPTY_BOARD, cards: [newCard('image', { prompt: '雨夜' })] }
  await first.send('/api/vq/boards/chapter-1', content, 'PUT')
  await first.stop()
  // This extra start matters: opening keeps a copy of the board, and the first start came before
  // the picture was added.
  await (await start()).stop()
  const file = join(settings.libraryDir, 'workflows.db')
  const db = new Database(file)
  // The database itself stays sound while the content of each board is no longer JSON, so the
  // board is restored from its copy.
  db.exec("UPDATE workflows SET content = 'damaged'")
  db.close()
  const third = await start()
  expect((await third.boardOf()).content).toEqual(content)
  await third.stop()

  // The file as a whole is now unreadable, and the copies in it are lost too. The backend still
  // starts, with an empty board.
  await writeFile(file, 'no database any more, and long enough to be read as one'.repeat(100))
  expect((await (await start()).boardOf()).content).toEqual(EMPTY_BOARD)
})

test('a board that is open for reading takes no change and orders nothing', async () => {
  const { start } = await startTestHost(CATALOG)
  const { send } = await start({ mode: 'readonly' })
  // The mode is enforced by the backend for both ways of writing, so a page that shows an enabled
  // button cannot get round it.
  expect(await send('/api/vq/boards/chapter-1', EMPTY_BOARD, 'PUT')).toMatchObject({ status: 403 })
  const task = { scope: { projectId: 'project-1', chapterId: 'chapter-1' }, nodeId: 'card' }
  expect(await send('/api/vq/tasks', task)).toMatchObject({ status: 403 })
})
