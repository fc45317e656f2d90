import { execFileSync } from 'node:child_process'
import { delay } from '@shared/async/waits'
import type { LongTextAnswer, LongTextCommand } from '@shared/long-text-decomposition/commands'
import type { LongTextAccess } from '@shared/long-text-decomposition/records'
import type { Studio } from './studio'

export async function askLongText<const Command extends LongTextCommand>(studio: Studio, command: Command) {
  const answer = await studio.call('longTextDecomposition', command)
  if (!answer.success) throw new Error(answer.error)
  return answer.result as LongTextAnswer<Command>
}

/** A job over all three kinds of assets, started through the channel. */
export async function startAssetJob(studio: Studio, texts: string[], projectId = 'p1') {
  const chapters = texts.map((text, at) => ({ id: `c${at + 1}`, title: `第${at + 1}章`, text }))
  const configuration = { assetExtractionMode: 'full' } as const
  const input = { projectId, chapters, configuration, goals: ['characters', 'scenes', 'props'] } as const
  const { id: jobId } = await askLongText(studio, { operation: 'start', input })
  return { access: { projectId, jobId }, chapters }
}

export async function jobAtRest(studio: Studio, access: LongTextAccess) {
  for (;;) {
    const job = await askLongText(studio, { operation: 'get', ...access })
    if (job.status !== 'running') return job
    await delay(100)
  }
}

export function longTextProcessIds({ hostPid }: Studio): number[] {
  return execFileSync('ps', ['-A', '-o', 'ppid=,pid=,args='], {
    encoding: 'utf8',
    env: { ...process.env, LC_ALL: 'C.UTF-8' },
  })
    .split('\n')
    .map((line) => line.trim().split(/\s+/))
    .filter(([parent, , ...words]) => Number(parent) === hostPid && /长文拆解|long-text-utility/.test(words.join()))
    .map(([, pid]) => Number(pid))
}
