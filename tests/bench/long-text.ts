import { aPayload } from '@shared/testing/builders'
import { askLongText, jobAtRest, longTextProcessIds, startAssetJob } from '../harness/long-text'
import { type Studio, withStudio } from '../harness/studio'
import type { Figure } from './table'
import { timed } from './timing'

const CHAPTER = `${'雨'.repeat(59)}\n`.repeat(50)

function runAssetJob(studio: Studio, chapters: number): Promise<number> {
  return timed(async () => {
    const { access } = await startAssetJob(studio, Array(chapters).fill(CHAPTER))
    const { status, error } = await jobAtRest(studio, access)
    if (status !== 'awaiting_review') throw new Error(error)
  })
}

export function measureLongText(): Promise<Figure[]> {
  return withStudio({ workspace: aPayload(), cloud: { record: false } }, async (studio) => {
    await askLongText(studio, { operation: 'list', projectId: 'p1' })
    const idle = longTextProcessIds(studio).length
    await runAssetJob(studio, 1)
    const [reference, value] = [await runAssetJob(studio, 100), await runAssetJob(studio, 400)]
    return [
      { name: 'Long-text processes without a job database', value: idle, unit: 'processes', atMost: 0 },
      { name: 'An asset job over 400 chapters', value, reference, against: 'for 100 chapters', atMost: 6 },
    ]
  })
}
