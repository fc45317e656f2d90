import { execFileSync } from 'node:child_process'
import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { findFfmpegTools } from '@main/support/ffmpeg'
import { setPlanALocalPaths } from './inputs'
import type { PlanAExecutorContext } from './types'

const SOURCES = ['testsrc=size=64x64:rate=10:duration=1', 'sine=duration=1'].flatMap((source) => {
  return ['-f', 'lavfi', '-i', source]
})
/** What a kind of file lacks of picture and sound. */
const PARTS = [
  [/\.(?:png|jpg|avif)$/, '-an', '-frames:v', '1'],
  [/\.(?:mp3|ogg|flac|m4a)$/, '-vn'],
  [/\.weba$/, '-vn', '-f', 'webm'],
] as const

/** Makes media of one second, and still pictures, as their names say. */
export function makeMedia(folder: string, ...names: string[]): string[] {
  const paths = names.map((name) => join(folder, name))
  const outputs = paths.flatMap((path) => {
    const [, ...parts] = PARTS.find(([kind]) => kind.test(path)) ?? []
    return [...parts, path]
  })
  execFileSync('ffmpeg', ['-v', 'error', ...SOURCES, ...outputs])
  return paths
}

/** Makes a canvas component as `npm start` leaves it: it borrows the tools of the system. */
export async function makeBorrowingComponent(root: string) {
  const system = await findFfmpegTools(process.env)
  const ffmpeg = join(root, 'bin', 'ffmpeg')
  mkdirSync(join(root, 'bin'), { recursive: true })
  symlinkSync(system.ffmpeg, ffmpeg)
  symlinkSync(system.ffprobe, join(root, 'bin', 'ffprobe'))
  const note = (program: string) =>
    writeFileSync(join(root, 'dev-manifest.json'), JSON.stringify({ mode: 'macos-development-only', ffmpeg: program }))
  note(system.ffmpeg)
  return { ffmpeg, note }
}

/** What the bridge hands to an executor, with these files as the inputs of the job. */
export function executorContext(
  inputPayload: PlanAExecutorContext['inputPayload'],
  paths: string[] = [],
  {
    signal = new AbortController().signal,
    trace,
    leaveTrace = async () => {},
    ...request
  }: Partial<PlanAExecutorContext['request'] & Pick<PlanAExecutorContext, 'signal' | 'trace' | 'leaveTrace'>> = {},
): PlanAExecutorContext {
  setPlanALocalPaths(inputPayload, paths)
  const job = { jobId: 'job-1', fencingToken: 1, leaseUntil: '2026-12-27T00:00:00.000Z', ...request.job }
  const operationId = '../operation 1'
  const common = { projectId: 'project-1', nodeId: 'node-1', operationId, inputPayload }
  return { request: { ...common, ...request, job }, job, operationId, inputPayload, signal, trace, leaveTrace }
}
