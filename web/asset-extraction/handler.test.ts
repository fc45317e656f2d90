/*
 * Checks how much text the worker handler puts into its saved states, and that a run can go on
 * from them. One handler starts a run and asks for a step; its two saved requests are measured and
 * read. A fresh handler is then hydrated with the stored run and has to come up with the same
 * step.
 */
import { deferred } from '@shared/async/waits'
import { buildCharacterExtractionChunks } from '@shared/extraction/run/character-chunks'
import { expect, it } from 'vitest'
import type { WorkerCommand } from './commands'
import { createExtractionWorkerHandler } from './handler'

const KEY = { projectId: 'p1', assetType: 'characters' } as const
const CHAPTERS = ['江水很急。', '林晚上了船。'].map((line, at) => ({
  id: `c${at}`,
  title: `第${at + 1}章`,
  text: line.repeat(1000),
}))

function readStored(request: Blob): Promise<string> {
  const { promise, resolve } = deferred<string>()
  const reader = new FileReader()
  reader.onload = () => resolve(String(reader.result))
  reader.readAsText(request)
  return promise
}

it('stores the text of a novel once, and goes on from that in another page', async () => {
  const handle = createExtractionWorkerHandler()
  const input = { ...KEY, mode: 'full', context: {} } as const
  const [first] = handle({ command: { operation: 'start', input }, chapters: CHAPTERS }).saved
  const { step, saved } = handle({ command: { operation: 'next', ...KEY } })
  const [started, next] = await Promise.all([first!, saved[0]!].map(({ request }) => readStored(request)))
  // The texts have 5,000 and 6,000 characters. A second copy of them in the chunks would double
  // the size and break the limit of 1.2.
  expect(started!.length).toBeLessThan(1.2 * JSON.stringify(CHAPTERS).length)
  expect(next!.length).toBeLessThan(0.2 * JSON.stringify(CHAPTERS).length)
  const { run, ...terms } = JSON.parse(next!)
  // The start saved revision 1, so the second state names 1 as the one it replaces.
  expect(terms).toEqual({ action: 'saveAssetExtractionRun', ...KEY, expectedRevision: 1 })

  const stored = { ...run, chapters: CHAPTERS }
  // As an earlier version has stored it.
  const characterChunks = buildCharacterExtractionChunks(CHAPTERS)
  // This form repeats the text in the chunk itself and in its character chunk; hydrating has to
  // cope with both forms.
  const chunks = stored.chunks.map((chunk: object, at: number) => {
    const characterChunk = characterChunks[at]!
    return { ...chunk, text: characterChunk.text, characterChunk }
  })
  for (const checkpoint of [stored, { ...stored, chunks }]) {
    const other = createExtractionWorkerHandler()
    const ask = (command: WorkerCommand) => other({ command })
    ask({ operation: 'hydrate', ...KEY, run: checkpoint })
    expect(ask({ operation: 'next', ...KEY }).step).toEqual(step)
  }
})
