import { aPayload } from '@shared/testing/builders'
import { command, jobInput } from '../harness/decomposition'
import { type Studio, withStudio } from '../harness/studio'
import type { Figure } from './table'
import { timed } from './timing'

const MODEL = { modelId: 'faux', displayName: 'faux', contextWindow: 128_000, maxOutputTokens: 8000 }
const CHAPTER = `${'雨'.repeat(59)}\n`.repeat(50)

async function runTestJob(studio: Studio, chapters: number): Promise<number> {
  const input = { ...jobInput(Array(chapters).fill(CHAPTER), MODEL), faux: true, dryRun: true }
  return timed(async () => {
    const { id: jobId } = await command(studio, { operation: 'create', input })
    for (let isDone = false; !isDone; ) isDone = (await command(studio, { operation: 'run', jobId })).done === true
  })
}

export function measureDecomposition(): Promise<Figure[]> {
  return withStudio({ workspace: aPayload() }, async (studio) => {
    await runTestJob(studio, 1)
    const [reference, value] = [await runTestJob(studio, 100), await runTestJob(studio, 400)]
    return [{ name: 'A test decomposition of 400 chapters', value, reference, against: 'for 100 chapters', atMost: 5 }]
  })
}
