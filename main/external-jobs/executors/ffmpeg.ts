import { randomUUID } from 'node:crypto'
import { mkdir, readFile, realpath, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { isCanvasDevelopmentMode, thisMachine, type VqCanvasPaths } from '@main/canvas/component/layout'
import { relativeManagedPath } from '@main/support/managed-path'
import { asRecord, asText, clamp, finiteNumber, parseJson, type UnknownRecord } from '@shared/values'
import { streamingSha256 } from '../file-workers'
import { jobOperationId, planALocalPaths, planAMimeExtension } from '../inputs'
import { MAX_PLAN_A_LOCAL_OUTPUT_BYTES } from '../limits'
import { resolveBundledFfprobePath } from '../media-probe'
import type { PlanAExecutorContext, PlanAExecutorResult } from '../types'
import { outputFileInfo, removedOnFailure } from './output-file'
import { runAsyncPlanAProcess } from './process'

/** Empty until there is an installer: no program passes then. */
const PLAN_A_WIN_FFMPEG_SHA256 = ''
const RUN_TIMEOUT_MS = 10 * 60_000
const VERSION_TIMEOUT_MS = 5000
const VERSION_BYTES = 64 * 1024

const COMMON_ARGUMENTS = ['-nostdin', '-hide_banner', '-loglevel', 'error', '-protocol_whitelist', 'file', '-n']

/** The inputs come from a page of the web: a playlist that poses as a video must not make ffmpeg open anything else. */
const read = (input: string) => ['-format_whitelist', 'mov,matroska,mp3,wav,ogg,flac', '-i', input]

/** Zero counts as missing. */
function numberIn(value: unknown, fallback: number, min: number, max = Number.MAX_SAFE_INTEGER): string {
  return String(clamp(finiteNumber(value) || fallback, min, max))
}

const OPERATIONS = new Map<string, (input: string, payload: UnknownRecord, second: string) => string[]>([
  [
    'trim',
    (input, { start, startSeconds, duration, durationSeconds }) => {
      const length = numberIn(duration ?? durationSeconds, 5, 0.1, 3600)
      return ['-ss', numberIn(start ?? startSeconds, 0, 0), ...read(input), '-t', length, '-c', 'copy']
    },
  ],
  ['reverse', (input) => [...read(input), '-vf', 'reverse', '-af', 'areverse']],
  [
    'speed',
    (input, payload) => {
      const speed = numberIn(payload.speed, 1.25, 0.5, 2)
      return [...read(input), '-vf', `setpts=PTS/${speed}`, '-af', `atempo=${speed}`]
    },
  ],
  ['interpolate', (input, { fps }) => [...read(input), '-vf', `minterpolate=fps=${numberIn(fps, 60, 15, 120)}`]],
  [
    'keying',
    (input) => {
      const filter = 'colorkey=0x00ff00:0.1:0.1,format=yuva420p'
      return [...read(input), '-vf', filter, '-c:v', 'libvpx-vp9', '-c:a', 'libopus']
    },
  ],
  [
    'replace-audio',
    (input, _, second) => {
      if (!second) throw new Error('Audio replacement requires a second project media input')
      return [...read(input), ...read(second), '-map', '0:v:0', '-map', '1:a:0', '-c:v', 'copy', '-shortest']
    },
  ],
  ['split-av', (input) => [...read(input), '-vn', '-acodec', 'libmp3lame']],
  ['channels', (input) => [...read(input), '-ac', '2']],
])

const OTHER_TYPES = new Map([
  ['keying', 'video/webm'],
  ['split-av', 'audio/mpeg'],
])
const outputType = (operation: string) => OTHER_TYPES.get(operation) ?? 'video/mp4'

export function ffmpegOperationArguments(
  operation: string,
  [input, second = '']: readonly string[],
  outputPath: string,
  payload: UnknownRecord,
): string[] {
  const describe = OPERATIONS.get(operation)
  if (!describe) throw new Error(`Unsupported local FFmpeg operation: ${operation || 'unknown'}`)
  if (!input) throw new Error(`FFmpeg ${operation} requires a project media input`)
  const limit = String(MAX_PLAN_A_LOCAL_OUTPUT_BYTES)
  return [...COMMON_ARGUMENTS, ...describe(input, payload, second), '-fs', limit, outputPath]
}

export interface FfmpegExecutorOptions {
  canvas: Pick<VqCanvasPaths, 'root' | 'ffmpeg'>
  env: NodeJS.ProcessEnv
  outputsFolder: string
  versionTimeoutMs?: number
}

/** Media operations with the ffmpeg of the canvas component, which has to be looked at first. */
export function createFfmpegExecutor(options: FfmpegExecutorOptions) {
  const { canvas, env, outputsFolder, versionTimeoutMs = VERSION_TIMEOUT_MS } = options
  let verifiedFfmpeg = ''

  /** A studio that runs from its sources borrows the program of the system, which `npm start` has noted. */
  async function isOwnProgram(program: string): Promise<boolean> {
    const isDevelopment = isCanvasDevelopmentMode(thisMachine())
    const isInside = relativeManagedPath(await realpath(canvas.root), program) !== undefined
    if (!isDevelopment) return isInside && (await streamingSha256(program)) === PLAN_A_WIN_FFMPEG_SHA256
    if (isInside) return true
    const noted = asRecord(parseJson(await readFile(join(canvas.root, 'dev-manifest.json'), 'utf8')))
    return noted.mode === 'macos-development-only' && noted.ffmpeg === program
  }

  async function findFfmpeg(): Promise<string> {
    if (!canvas.ffmpeg) return ''
    const program = await realpath(canvas.ffmpeg)
    if (!(await stat(program)).isFile() || !(await isOwnProgram(program))) return ''
    const { stdout } = await runAsyncPlanAProcess(program, ['-version'], {
      signal: AbortSignal.timeout(versionTimeoutMs),
      timeout: versionTimeoutMs,
      maxBuffer: VERSION_BYTES,
    })
    if (!/^ffmpeg version\s/im.test(stdout)) return ''
    await resolveBundledFfprobePath(env)
    return program
  }

  return {
    async hasBundledPlanAFFmpeg(): Promise<boolean> {
      verifiedFfmpeg = await findFfmpeg().catch(() => '')
      return verifiedFfmpeg !== ''
    },

    async runPlanAFFmpeg(context: PlanAExecutorContext): Promise<PlanAExecutorResult> {
      const { request, job, inputPayload, signal } = context
      const operation = asText(request.toolId) || asText(inputPayload.operation) || asText(job.toolKind)
      const mimeType = outputType(operation)
      const name = `${jobOperationId(context)}-${randomUUID()}${planAMimeExtension(mimeType)}`
      const outputPath = join(outputsFolder, name)
      const args = ffmpegOperationArguments(operation, planALocalPaths(inputPayload), outputPath, inputPayload)
      if (!verifiedFfmpeg) throw new Error('The pinned canvas FFmpeg runtime is unavailable')
      await mkdir(outputsFolder, { recursive: true })
      return removedOnFailure(outputPath, async () => {
        await runAsyncPlanAProcess(verifiedFfmpeg, args, { signal, timeout: RUN_TIMEOUT_MS })
        return outputFileInfo(outputPath, mimeType)
      })
    },
  }
}
