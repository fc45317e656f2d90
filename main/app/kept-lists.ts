import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { writePrivateFile } from '@main/support/atomic-file'
import { createGate } from '@shared/async/gate'
import { asRecord, asText, parseJson } from '@shared/values'
import type { Host } from './host'
import type { LifecycleSteps } from './lifecycle'

function readStored(file: string): Record<string, string> {
  try {
    const stored = asRecord(parseJson(readFileSync(file, 'utf8')))
    return Object.fromEntries(Object.entries(stored).map(([name, text]) => [name, asText(text)]))
  } catch {
    return {}
  }
}

/** A browser writes its pages' storage seconds later, and what it has not written dies with it. */
export function startKeptLists({ channels, userDataDir }: Pick<Host, 'channels' | 'userDataDir'>): LifecycleSteps {
  const file = join(userDataDir, 'kept-lists.json')
  const turns = createGate(1)
  let lists = readStored(file)
  let written = lists

  channels.handle('readKeptLists', () => ({ success: true, lists }))
  channels.handle('writeKeptList', async (request) => {
    const { name, text } = asRecord(request)
    if (typeof name !== 'string' || typeof text !== 'string') throw new Error('暂存的内容不完整')
    lists = { ...lists, [name]: text }
    await turns.run(async () => {
      // Whoever waited here finds that an earlier turn has taken his text along.
      const latest = lists
      if (latest === written) return
      await writePrivateFile(file, JSON.stringify(latest))
      written = latest
    })
    return { success: true }
  })

  return { finish: () => turns.run(async () => {}) }
}
