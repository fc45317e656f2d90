import { execFileSync } from 'node:child_process'
import { join } from 'node:path'
import { setPlanALocalPaths } from './inputs'
import type { PlanAExecutorContext } from './types'

const PICTURE = ['-f', 'lavfi', '-i', 'testsrc=size=64x64:rate=10:duration=1']
const TONE = ['-f', 'lavfi', '-i', 'sine=duration=1']

/** Makes a medium of one second, or a still picture, as its name says. */
export function makeMedium(folder: string, name: string): string {
  const path = join(folder, name)
  const isSound = /\.(?:mp3|wav|ogg|flac|m4a|weba)$/.test(name)
  const isStill = /\.(?:png|jpg|webp|avif)$/.test(name)
  const source = isStill ? [...PICTURE, '-frames:v', '1'] : [...(isSound ? [] : PICTURE), ...TONE]
  const format = name.endsWith('.weba') ? ['-f', 'webm'] : []
  execFileSync('ffmpeg', ['-v', 'error', ...source, ...format, path])
  return path
}

/** What the bridge hands to an executor, with these files as the inputs of the job. */
export function executorContext(
  inputPayload: PlanAExecutorContext['inputPayload'],
  paths: string[] = [],
  {
    signal = new AbortController().signal,
    ...request
  }: Partial<PlanAExecutorContext['request']> & { signal?: AbortSignal } = {},
): PlanAExecutorContext {
  setPlanALocalPaths(inputPayload, paths)
  const job = { jobId: 'job-1', fencingToken: 1, leaseUntil: '2026-12-27T00:00:00.000Z', ...request.job }
  const operationId = '../operation 1'
  const common = { projectId: 'project-1', nodeId: 'node-1', operationId, inputPayload }
  return { request: { ...common, ...request, job }, job, operationId, inputPayload, signal }
}
