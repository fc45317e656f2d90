import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { temporaryDirectory } from '@main/support/testing'
import { asRecord, recordList } from '@shared/values'
import { PATIENCE_MS } from '@tests/patience'
import { waitUntil } from '@tests/waits'
import { expect, test } from 'vitest'
import { probeMediaWithFfprobe } from '../media-probe'
import { executorContext, makeBorrowingComponent, makeMedia } from '../testing'
import { createFfmpegExecutor, ffmpegOperationArguments } from './ffmpeg'
import { runAsyncPlanAProcess } from './process'

async function borrowingComponent() {
  const root = temporaryDirectory()
  const { ffmpeg, note } = await makeBorrowingComponent(root)
  const outputsFolder = join(root, 'outputs')
  const env = { TIDEWREN_CANVAS_COMPONENT_DIR: root }
  const createExecutor = (program: string) =>
    createFfmpegExecutor({ canvas: { root, ffmpeg: program }, env, outputsFolder, versionTimeoutMs: PATIENCE_MS })
  return { root, note, outputsFolder, createExecutor, executor: createExecutor(ffmpeg) }
}

test('every tool makes its output from a real clip, and a picture is refused', async () => {
  const { root, outputsFolder, executor } = await borrowingComponent()
  expect(await executor.hasBundledPlanAFFmpeg()).toBe(true)
  const [clip, voice, picture] = makeMedia(root, 'clip.mp4', 'voice.mp3', 'picture.png') as [string, string, string]

  async function run(toolId: string) {
    const { outputPath, mimeType } = await executor.runPlanAFFmpeg(executorContext({}, [clip, voice], { toolId }))
    const { format, streams } = await probeMediaWithFfprobe(outputPath, { ffprobePath: 'ffprobe' })
    const codecs = recordList(streams).map(({ codec_name: name }) => name)
    return [mimeType, codecs.join(' '), Number(asRecord(format).duration).toFixed()]
  }
  const tools = {
    trim: ['video/mp4', 'h264 aac', '1'],
    reverse: ['video/mp4', 'h264 aac', '1'],
    speed: ['video/mp4', 'h264 aac', '1'],
    interpolate: ['video/mp4', 'h264 aac', '1'],
    keying: ['video/webm', 'vp9 opus', '1'],
    'replace-audio': ['video/mp4', 'h264 aac', '1'],
    'split-av': ['audio/mpeg', 'mp3', '1'],
    channels: ['video/mp4', 'h264 aac', '1'],
  }
  const found = await Promise.all(Object.keys(tools).map(async (toolId) => [toolId, await run(toolId)]))
  expect(Object.fromEntries(found)).toEqual(tools)

  const made = readdirSync(outputsFolder)
  const job = executorContext({ operation: 'reverse' }, [picture])
  await expect(executor.runPlanAFFmpeg(job)).rejects.toMatchObject({ exitCode: 1, timedOut: false })
  expect(readdirSync(outputsFolder)).toEqual(made)
})

test('numbers from a page stay within what the tool can do', () => {
  const argumentsOf = (operation: string, payload: object) =>
    ffmpegOperationArguments(operation, ['/in'], '/out', { ...payload }).join(' ')
  expect(argumentsOf('trim', { start: -3, durationSeconds: '7200' })).toBe(
    '-nostdin -hide_banner -loglevel error -protocol_whitelist file -n -ss 0 ' +
      '-format_whitelist mov,matroska,mp3,wav,ogg,flac -i /in -t 3600 -c copy -fs 524288000 /out',
  )
  expect(argumentsOf('speed', { speed: 3 })).toContain('-vf setpts=PTS/2 -af atempo=2 ')
  expect(argumentsOf('speed', { speed: '2,movie=/etc/passwd' })).toContain('-vf setpts=PTS/1.25 -af atempo=1.25 ')
  expect(argumentsOf('interpolate', { fps: 10 })).toContain('minterpolate=fps=15 ')
})

test.each([
  ['Unsupported local FFmpeg operation: constructor', 'constructor', ['/in']],
  ['Unsupported local FFmpeg operation: unknown', '', ['/in']],
  ['FFmpeg reverse requires a project media input', 'reverse', []],
  ['Audio replacement requires a second project media input', 'replace-audio', ['/in']],
  ['The pinned canvas FFmpeg runtime is unavailable', 'reverse', ['/in']],
])('%s', async (message, toolId, paths) => {
  const options = { canvas: { root: '/', ffmpeg: '' }, env: {}, outputsFolder: '/nowhere' }
  const run = createFfmpegExecutor(options).runPlanAFFmpeg(executorContext({}, paths, { toolId }))
  await expect(run).rejects.toThrow(message)
})

test('a program that the component does not vouch for is not offered', async () => {
  const { root, note, executor, createExecutor } = await borrowingComponent()
  note('/usr/bin/other')
  expect(await executor.hasBundledPlanAFFmpeg()).toBe(false)

  const own = join(root, 'own')
  const isOffered = (says: string) => {
    writeFileSync(own, `#!/bin/sh\necho '${says}'`, { mode: 0o755 })
    return createExecutor(own).hasBundledPlanAFFmpeg()
  }
  expect(await isOffered('ffmpeg version 7')).toBe(true)
  expect(await isOffered('ffplay version 7')).toBe(false)
})

test('a stopped program has ended when its run fails', async () => {
  const file = join(temporaryDirectory(), 'pid')
  const script = 'require("node:fs").writeFileSync(process.argv[1], process.pid + "."); setInterval(() => {}, 1000)'
  const stop = new AbortController()
  const run = runAsyncPlanAProcess(process.execPath, ['-e', script, file], {
    signal: stop.signal,
    timeout: PATIENCE_MS,
  })
  const failure = run.catch((error) => error)
  await waitUntil(() => existsSync(file) && readFileSync(file, 'utf8').endsWith('.'))
  stop.abort()
  expect(await failure).toMatchObject({ signal: 'SIGTERM', timedOut: false })
  expect(() => process.kill(Number.parseInt(readFileSync(file, 'utf8'), 10), 0)).toThrow('ESRCH')
})
