/*
 * Tests the video tasks from the client's order to the fetched file, mostly over HTTP. The cloud
 * films with its sample filmer, takes a queued outcome, or orders from a second local cloud that
 * plays the model's service and answers with the replies set by fault. A restart is played by
 * stopping one cloud and starting another on the same dataDir, which carries the tasks across.
 * Filming goes on after an order is answered, so the tests poll for the end. The sample video
 * needs ffmpeg and ffprobe.
 */
import { execFileSync } from 'node:child_process'
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { createCanvasModelReader } from '@main/canvas/catalog/runtime-models'
import { submitMediaKitDirectUpload } from '@main/canvas/gateway/video/media-kit'
import { startSignedIn } from '@main/cloud/testing'
import { temporaryDirectory } from '@main/support/testing'
import { deferred } from '@shared/async/waits'
import { asRecord, asText, recordList, trimmedList, type UnknownRecord } from '@shared/values'
import { expect, onTestFinished, test, vi } from 'vitest'
import { type LocalCloudOptions, startLocalCloud } from '../start'
import { createModelFilmer } from './model-filmer'
import type { VideoTask } from './task'

const TASKS = '/api/desktop/seedance/tasks'
/**
 * The request id is fixed, so a second order by the same account finds the first task unless the
 * test passes another id.
 */
const ORDER = {
  projectId: 'p1',
  clientRequestId: 'canvas-seedance-1',
  line: 'local',
  model: 'local-video',
  prompt: '雾港夜航',
  duration: 4,
  ratio: '9:16',
  resolution: '480p',
}
/**
 * These bytes are no MP4. They come back as they were stored, so a test can compare them without
 * filming anything.
 */
const NO_VIDEO = Buffer.from('no video at all')

/**
 * Binds the request helpers to one signed-in client. Both order and read unwrap the task, and an
 * answer without one becomes an empty record.
 */
async function startStudio(options?: LocalCloudOptions) {
  const { cloud, client } = await startSignedIn(options)

  async function ask(path: string, body?: object, method = body ? 'POST' : 'GET'): Promise<UnknownRecord> {
    const response = await client.duskmereCloudFetch(path, { method, body: body && JSON.stringify(body) })
    return asRecord(await response.json())
  }
  const order = async (more = {}) => asRecord((await ask(TASKS, { ...ORDER, ...more })).task)
  const read = async (id: unknown) => asRecord((await ask(`${TASKS}/${id}`)).task)

  // Failed and cancelled tasks count as finished too, so callers still have to check the status
  // where it matters.
  async function finished(id: unknown): Promise<UnknownRecord> {
    await expect.poll(async () => (await read(id)).status).not.toMatch(/queued|processing/)
    return read(id)
  }
  const fetchMedia = (url: unknown, init = {}) => client.duskmereFetchSignedUrl(asText(url), init)
  return { cloud, client, ask, order, read, finished, fetchMedia }
}

/**
 * Gives the streams in the order in which they were mapped, picture before sound, and the duration
 * as text.
 */
function probe(video: Buffer): unknown {
  const file = join(temporaryDirectory(), 'film.mp4')
  writeFileSync(file, video)
  const entries = ['-show_entries', 'stream=codec_type,width,height:format=duration', '-of', 'json']
  return JSON.parse(String(execFileSync('ffprobe', ['-v', 'error', ...entries, file])))
}

test('a sample video has the length, the shape and the sound that were ordered, and is played piece by piece', async () => {
  const { cloud, order, finished, fetchMedia, ask } = await startStudio()
  const { id } = await order({ generateAudio: true })
  const { signedVideoUrls, status } = await finished(id)
  expect(status).toBe('completed')
  const [url] = trimmedList(signedVideoUrls)
  const whole = await fetchMedia(url)
  const video = Buffer.from(await whole.arrayBuffer())
  // 480p names the short edge, and 480 × 16/9 = 853.3 is rounded to the even 854. The duration may
  // run a few hundredths past 4, which the pattern allows.
  expect(probe(video)).toMatchObject({
    streams: [{ codec_type: 'video', width: 480, height: 854 }, { codec_type: 'audio' }],
    format: { duration: expect.stringMatching(/^4\.0/) },
  })

  // Both ends of a range are included, so 100-199 is 100 bytes, the same as subarray(100, 200)
  // with its open end.
  const piece = await fetchMedia(url, { headers: { range: 'bytes=100-199' } })
  expect([piece.status, piece.headers.get('content-range')]).toEqual([206, `bytes 100-199/${video.length}`])
  expect(Buffer.from(await piece.arrayBuffer())).toEqual(video.subarray(100, 200))
  const head = await fetchMedia(url, { method: 'HEAD' })
  expect(head.headers.get('content-length')).toBe(String(video.length))

  // Expiry ends the signed address and not the file. Listing the tasks signs a new address, which
  // works again.
  cloud.videoTasks.expireAddresses()
  expect((await fetchMedia(url)).status).toBe(403)
  const { items } = await ask(`${TASKS}?projectId=p1&limit=100`)
  const [fresh] = trimmedList(recordList(items)[0]?.videoUrls)
  expect((await fetchMedia(fresh)).status).toBe(200)
})

test('an order that is repeated is found, not made again, and a restart of the cloud goes on with it', async () => {
  const dataDir = temporaryDirectory()
  const { cloud, client, order, read, finished, ask } = await startStudio({ dataDir })
  // The hold stops a task after it is marked as processing and before it takes an outcome, so the
  // coming stop finds it unfinished and leaves it to be resumed.
  cloud.videoTasks.hold()
  const [first, again] = [await order(), await order()]
  // The repeated order returns the earlier task before anything is billed.
  expect([again.id, cloud.videoTasks.billed]).toEqual([first.id, 1])
  await cloud.stop()
  const restarted = await startLocalCloud({ dataDir })
  onTestFinished(restarted.stop)
  // Each output is stored under its own index, so two outputs give two addresses. The queued video
  // stands in for filming.
  restarted.videoTasks.queueOutcome({ video: NO_VIDEO, outputs: 2 })
  expect(trimmedList((await finished(first.id)).signedVideoUrls)).toHaveLength(2)
  // The count starts at zero in each cloud, and resuming a task does not raise it.
  expect(restarted.videoTasks.billed).toBe(0)

  // Outcomes are taken first in, first out, one for each task that runs. Each is queued before its
  // order; otherwise the task could start without it and film a sample. The new request ids keep
  // these orders from finding the first task.
  restarted.videoTasks.queueOutcome({ cancelled: true })
  const second = await order({ clientRequestId: 'canvas-seedance-2' })
  expect(await finished(second.id)).toMatchObject({ status: 'cancelled' })
  restarted.videoTasks.queueOutcome({ error: '画面不合规' })
  const third = await order({ clientRequestId: 'canvas-seedance-3' })
  expect(await finished(third.id)).toMatchObject({ status: 'failed', errorMessage: '画面不合规' })

  // A task is found by its request id, but not under another project. The recovery list has the
  // newest first, because submit puts new tasks at the front.
  const search = (query: string) => ask(`${TASKS}?${query}`)
  expect(await search('clientRequestId=canvas-seedance-1')).toMatchObject({ task: { id: first.id } })
  expect(await search('clientRequestId=canvas-seedance-9')).toEqual({ task: null })
  expect(await search(`recoveryTaskId=${first.id}&projectId=another`)).toEqual({ task: null })
  const { tasks, nextCursor } = await search('recoveryList=1&projectId=p1')
  expect([recordList(tasks).map(({ id }) => id), nextCursor]).toEqual([[third.id, second.id, first.id], null])

  const rows = await ask('/api/desktop/task-status', { tasks: [{ id: first.id, kind: 'video' }] })
  expect(rows).toMatchObject({ tasks: [{ id: first.id, kind: 'video', status: 'completed' }] })
  // Tasks belong to an account, so a second user who asks for the same id gets none.
  await client.loginDuskmere({ username: '别人', password: 'other' })
  expect(await read(first.id)).toEqual({})
})

test('a model makes the video from the uploaded picture, and is asked for it again after a restart, not for a new one', async () => {
  const provider = await startLocalCloud()
  onTestFinished(provider.stop)
  const dataDir = temporaryDirectory()
  const filmUpstream = { url: provider.url, key: 'plum', model: 'lens' }
  const { cloud, client, ask, order, finished, fetchMedia } = await startStudio({ dataDir, filmUpstream })

  // The PNG signature is enough for the type to be recognised as image/png. The rest is no
  // picture, which does no harm because the model filmer passes the bytes on undecoded.
  const picture = Buffer.from('\x89PNG\r\n\x1a\n and so on', 'latin1')
  const form = new FormData()
  form.append('file', new Blob([picture], { type: 'image/png' }), 'a.png')
  const headers = { 'x-seedance-local-project-id': 'p1' }
  const path = '/api/desktop/canvas-pro/api'
  const upload = await client.duskmereCloudFetch(`${path}/upload?filename=a.png`, {
    method: 'POST',
    headers,
    body: form,
  })
  const { objectUrl: url } = await ask(`${path}/v2/assets/${asRecord(await upload.json()).assetId}`)
  expect(Buffer.from(await (await fetchMedia(url)).arrayBuffer())).toEqual(picture)

  provider.fault({ path: '/v1/videos', status: 200, body: { id: 'job-1', status: 'queued' } })
  // The first status request is left hanging, so the cloud is stopped while the model still has
  // the job.
  provider.fault({ path: '/v1/videos/job-1', stall: 'headers' })
  const { id } = await order({ references: [{ kind: 'image', url }] })
  const ordered = await provider.waitForRequest('/v1/videos')
  // The fields arrive in the order in which they were appended, with the picture last. Its size
  // shows that the whole upload was sent on.
  expect([...ordered.form.entries()]).toMatchObject([
    ['model', 'lens'],
    ['prompt', '雾港夜航'],
    ['seconds', '4'],
    ['size', '480x854'],
    ['input_reference', { size: picture.length, type: 'image/png' }],
  ])
  // The job id is saved before the first status request, so once this request is seen, the
  // restarted cloud will find the id.
  await provider.waitForRequest('/v1/videos/job-1')
  await cloud.stop()

  provider.fault({ path: '/v1/videos/job-1', status: 200, body: { id: 'job-1', status: 'completed' } })
  provider.fault({ path: '/v1/videos/job-1/content', status: 200, body: NO_VIDEO })
  const restarted = await startLocalCloud({ dataDir, filmUpstream })
  onTestFinished(restarted.stop)
  const { signedVideoUrls } = await finished(id)
  const video = await fetchMedia(trimmedList(signedVideoUrls)[0])
  expect(Buffer.from(await video.arrayBuffer())).toEqual(NO_VIDEO)
  // The single POST is the first order; the restarted cloud sent status and content requests
  // alone.
  expect(provider.requestsTo(({ method }) => method === 'POST')).toHaveLength(1)
})

test('an order that waits for a busy model when the cloud stops is placed by the next one', async () => {
  const provider = await startLocalCloud()
  onTestFinished(provider.stop)
  const dataDir = temporaryDirectory()
  const filmUpstream = { url: provider.url, key: '', model: 'lens' }
  const { cloud, order, finished } = await startStudio({ dataDir, filmUpstream })
  // A busy answer leaves the order waiting, and a wait of 30 seconds leaves ample time to stop the
  // cloud in the middle of it.
  provider.fault({ path: '/v1/videos', status: 429, headers: { 'retry-after': '30' } })
  const { id } = await order()
  await provider.waitForRequest('/v1/videos')
  const state = () => readFileSync(join(dataDir, 'state.json'), 'utf8')
  // While an order is on its way its id is saved as an empty string; while it waits the id is
  // undefined, which JSON leaves out. The stop must come after that change, or the next cloud
  // would find the empty id and fail the task instead of ordering.
  await expect.poll(state).not.toContain('modelJobId')
  await cloud.stop()

  provider.fault({ path: '/v1/videos', status: 200, body: { id: 'job-1' } })
  provider.fault({ path: '/v1/videos/job-1', status: 200, body: { status: 'completed' } })
  provider.fault({ path: '/v1/videos/job-1/content', status: 200, body: NO_VIDEO })
  const restarted = await startLocalCloud({ dataDir, filmUpstream })
  onTestFinished(restarted.stop)
  expect(await finished(id)).toMatchObject({ status: 'completed' })
})

test('a video that is paid for outlives another key, another service and none, and comes once its own is set again', async () => {
  const provider = await startLocalCloud()
  onTestFinished(provider.stop)
  const dataDir = temporaryDirectory()
  const filmUpstream = { url: provider.url, key: 'plum', model: 'lens' }
  const { cloud, order, read, finished } = await startStudio({ dataDir, filmUpstream })
  provider.fault({ path: '/v1/videos', status: 200, body: { id: 'job-1' } })
  // The stalled status request holds the task at the point where the job is paid for and its id is
  // saved, but no video has come.
  provider.fault({ path: '/v1/videos/job-1', stall: 'headers' })
  const { id } = await order()
  await provider.waitForRequest('/v1/videos/job-1')
  await cloud.stop()

  // This refusal is for the first round, with the wrong key. In the other two the origin differs
  // or is missing, so createFilmer turns the task away before any request is sent.
  provider.fault({ path: '/v1/videos/job-1', status: 401, body: { error: 'invalid api key' } })
  for (const [changed, told] of [
    [{ ...filmUpstream, key: 'pear' }, '不接受密钥'],
    [{ ...filmUpstream, url: 'http://127.0.0.1:2' }, `在 ${provider.url} 下单`],
    [undefined, `在 ${provider.url} 下单`],
  ] as const) {
    const restarted = await startLocalCloud({ dataDir, filmUpstream: changed })
    // Each start clears the earlier message as it sets the task to processing, so the text found
    // here comes from this round.
    await expect.poll(async () => (await read(id)).errorMessage).toContain(told)
    // Waiting for settings changes the message and not the status. The task therefore stays
    // unfinished, and the next start picks it up.
    expect(await read(id)).toMatchObject({ status: 'processing' })
    await restarted.stop()
  }

  provider.fault({ path: '/v1/videos/job-1', status: 200, body: { status: 'completed' } })
  provider.fault({ path: '/v1/videos/job-1/content', status: 200, body: NO_VIDEO })
  const restarted = await startLocalCloud({ dataDir, filmUpstream })
  onTestFinished(restarted.stop)
  expect(await finished(id)).toMatchObject({ status: 'completed' })
  // Five clouds have worked on the task by now, and it was ordered once.
  expect(provider.requestsTo(({ method }) => method === 'POST')).toHaveLength(1)
})

test('a video that was asked for when the computer fell asleep is fetched after the night', async () => {
  const provider = await startLocalCloud()
  onTestFinished(provider.stop)
  const awake = deferred<void>()
  // The request hangs until the test wakes it and then gets a 503, which is worth another try only
  // while patience lasts. If the night counted, its 8 hours would exceed the limit of one hour and
  // the error would end the film.
  provider.fault({ path: '/v1/videos/job-1', stall: 'headers', until: awake.promise, status: 503 })
  provider.fault({ path: '/v1/videos/job-1', status: 200, body: { status: 'completed' } })
  provider.fault({ path: '/v1/videos/job-1/content', status: 200, body: NO_VIDEO })
  const filmer = createModelFilmer({ url: provider.url, key: '', model: 'lens' }, async () => undefined, { pollMs: 1 })
  onTestFinished(() => filmer.close?.())
  // With a job id already set, film places no order and never calls keepJob, so an empty function
  // will do.
  const task = { ...ORDER, references: [], modelJobId: 'job-1' } as unknown as VideoTask
  const video = filmer.film(task, async () => {}, new AbortController().signal)

  await provider.waitForRequest('/v1/videos/job-1')
  const night = 8 * 3_600_000
  // Faking Date alone leaves the real timers running, which the delay between two polls needs.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + night })
  onTestFinished(() => void vi.useRealTimers())
  // Where this clock goes on in the sleep.
  const clock = vi.spyOn(performance, 'now').mockReturnValue(performance.now() + night)
  onTestFinished(() => clock.mockRestore())
  awake.resolve()
  expect(await video).toEqual(NO_VIDEO)
})

// A task with an operation never reaches the filmer: its first reference is read and stored as the
// result, so the bytes that come back equal the upload. A second submission has the same request
// id and therefore finds the same task.
test('a video that is to be processed goes straight to the storage, and comes back from there', async () => {
  const { client, finished, fetchMedia } = await startStudio()
  const bytes = Buffer.from('a finished video')
  const submit = async () => {
    const answer = await submitMediaKitDirectUpload({
      ...{ projectId: 'p1', clientRequestId: 'canvas-seedance-1', model: 'kit', operation: 'video-upscale' },
      media: { bytes, mimeType: 'video/mp4' },
      cloudFetch: client.duskmereCloudFetch,
      uploadFetch: client.duskmereUploadToSignedUrl,
      storageSuffix: '.local-cloud.invalid',
      onOrder() {},
    })
    return asRecord(asRecord(await answer.json()).task).id
  }
  const id = await submit()
  const [url] = trimmedList((await finished(id)).signedVideoUrls)
  expect(Buffer.from(await (await fetchMedia(url)).arrayBuffer())).toEqual(bytes)
  expect(await submit()).toBe(id)
})

test('the canvas is offered an image, a video and two audio models, and a test can set any others', async () => {
  const { cloud, client } = await startStudio()
  const readModels = createCanvasModelReader({ cloud: client, desktopConfigReadToken: '', workflowOrigins: [] })
  const { image, video, audio } = await readModels()
  expect([image, video, audio].map((models) => models.map(({ label }) => label))).toEqual([
    ['本地云 · 作图（示例）'],
    ['本地云 · 视频（示例）'],
    ['本地云 · 声音（示例）', '本地云 · 朗读（示例）'],
  ])
  // The catalog is changed in place while the cloud runs, and the same reader sees the change on
  // its next call.
  Object.assign(cloud.mediaCatalog, { models: [] })
  expect((await readModels()).video).toEqual([])
})

// Nothing is ordered here, so no service has to listen at the address. The first-frame mode allows
// one image, which matches the model filmer's order: it sends the first image reference and no
// more.
test('of a video model of the author the canvas is offered what its order can say', async () => {
  const { client } = await startStudio({ filmUpstream: { url: 'http://127.0.0.1:2', model: 'lens' } })
  const readModels = createCanvasModelReader({ cloud: client, desktopConfigReadToken: '', workflowOrigins: [] })
  const [video] = (await readModels()).video
  expect(video?.videoModes.map(({ label, allowedInputs }) => [label, allowedInputs.image])).toEqual([
    ['文生视频', undefined],
    ['首帧', 1],
  ])
})
