import { randomUUID } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { delay } from '@shared/async/waits'
import type { IpRecord } from '@shared/ip-monitor/record'
import { type Studio, withStudio } from '../harness/studio'
import type { Figure } from './table'
import { median, timed } from './timing'

const [FEW, MANY] = [25_000, 250_000]

const aWork = (id: number): IpRecord => ({
  id: String(id),
  bookId: '',
  title: `示例作品 ${id}`,
  author: `作者 ${id % 5000}`,
  kind: id % 4 ? 'novel' : 'story',
  words: id * 7,
  readers: (id * 7919) % 100_000,
  score: 9,
  selected: id % 3,
  tags: ['都市', '系统', '逆袭'],
  month: '2026-12',
  description: '雨落长街，他推开了那扇十年没有开过的门。'.repeat(8),
  tierLevel: 0,
  ratingCount: id % 700,
})

async function resultOf<Result>(
  answer: Promise<{ success: boolean; error?: string; result?: Result }>,
): Promise<Result> {
  const { result, error } = await answer
  if (result === undefined) throw new Error(error)
  return result
}

const residentMb = ({ hostPid }: Studio) =>
  Number(/VmRSS:\s+(\d+)/.exec(readFileSync(`/proc/${hostPid}/status`, 'utf8'))?.[1]) / 1024

/** Calls `look` every so often while `work` runs. */
async function during(work: Promise<unknown>, look: () => unknown): Promise<void> {
  let isDone = false
  const ended = work.finally(() => {
    isDone = true
  })
  while (!isDone) {
    await look()
    await delay(20)
  }
  await ended
}

/** Loads a whole snapshot of so many works, and notes how long the host takes meanwhile to answer something else. */
async function load(studio: Studio, works: number, waits: number[] = []): Promise<number> {
  studio.cloud.ipFeed.publish(
    Array.from({ length: works }, (_, index) => aWork(index + 1)),
    { withoutDelta: true },
  )
  return timed(() =>
    during(resultOf(studio.call('runIpMonitor', undefined)), async () => {
      waits.push(await timed(() => studio.call('getDataWarnings', undefined)))
    }),
  )
}

/** By how much the host grows while it exports all rows. */
async function exportGrowth(studio: Studio): Promise<number> {
  const exported = resultOf(studio.call('exportIpReport', { query: {}, format: 'html' }))
  const before = residentMb(studio)
  let most = before
  // A name that is taken would bring up a question.
  await studio.choosePath(join(studio.filesDir, `${randomUUID()}.html`))
  await during(exported, () => {
    most = Math.max(most, residentMb(studio))
  })
  return most - before
}

export function measureIpReports(): Promise<Figure[]> {
  return withStudio({ env: { PLOTVANE_CLOUD_IS_OWN: '1' }, cloud: { record: false } }, async (studio) => {
    const query = (page: number) => timed(() => resultOf(studio.call('queryIpReport', { page })))
    await query(1)
    const fewLoaded = await load(studio, FEW)
    await query(1)
    // Once before, so that neither figure holds what every first export needs.
    await exportGrowth(studio)
    const fewExported = await exportGrowth(studio)

    const waits: number[] = []
    const manyLoaded = await load(studio, MANY, waits)
    const firstQuery = await query(1)
    const otherPages = [await query(2), await query(3000), await query(5000)]
    const manyExported = await exportGrowth(studio)
    return [
      { name: 'Snapshot of 250,000 IPs', value: manyLoaded, reference: fewLoaded, against: 'for 25,000', atMost: 15 },
      { name: '  the longest wait for another answer meanwhile', value: Math.max(...waits), atMost: 250 },
      {
        name: '  another page of its report',
        value: median(otherPages),
        reference: firstQuery,
        against: 'for the first one',
        atMost: 0.1,
      },
      {
        name: '  memory of an export above that of 25,000',
        value: manyExported - fewExported,
        unit: 'MB',
        atMost: 100,
      },
    ]
  })
}
