import { randomBytes } from 'node:crypto'
import { applyFeishuImport } from '@main/feishu/import/apply'
import { matchFeishuTables } from '@main/feishu/import/match'
import { readFeishuTables } from '@main/feishu/import/rows'
import { prepareFeishuPublishingSnapshot } from '@main/feishu/snapshot'
import { aCharacter, aProject, aWorkspace } from '@shared/testing/builders'
import { heldMemory } from './memory'
import type { Figure } from './table'

const MB = 2 ** 20
const range = (length: number) => Array.from({ length }, (_, index) => index)

/** Half of the rows match a record, the others make one. */
function timeImport(rowCount: number): number {
  const workspace = aWorkspace({
    characters: range(rowCount / 6).map((index) => aCharacter({ id: `c${index}`, name: `名${index}` })),
  })
  const rows = range(rowCount / 3).map((index) => ({ syncKey: `k${index}`, displayName: `名${index}`, notes: '青衣' }))
  const answer = { tables: ['character', 'scene', 'prop'].map((libraryType) => ({ libraryType, rows })) }
  const times = range(9).map(() => {
    const start = performance.now()
    const fetched = matchFeishuTables('p1', readFeishuTables(answer), workspace)
      .flatMap((table) => table.rows)
      .flatMap(({ row, target }) => (target ? { row, target, images: [] } : []))
    applyFeishuImport(workspace, {
      rows: fetched,
      completeTables: new Set(['character']),
      knownIds: new Set(),
      lastCells: new Map(),
      now: '',
    })
    return performance.now() - start
  })
  return times.sort((a, b) => a - b)[4]!
}

async function megabytesHeldByPublish(count: number): Promise<number> {
  const workspace = aWorkspace({
    characters: [aCharacter({ characterImages: range(count).map((index) => `assets/${index}.png`) })],
  })
  const read = async () => `data:image/png;base64,${randomBytes(2 * MB).toString('base64')}`
  const before = heldMemory()
  const prepared = await prepareFeishuPublishingSnapshot({ project: aProject(), workspace }, read)
  const after = heldMemory()
  return prepared.bytesByKey.size === count ? after - before : Number.NaN
}

export async function measureFeishu(): Promise<Figure[]> {
  const many = timeImport(3000)
  return [
    {
      name: 'matching and applying 3,000 rows of a Base',
      value: many,
      reference: timeImport(300),
      against: '300 rows',
      atMost: 15,
    },
    {
      name: 'held while 200 pictures of 2 MB are published',
      value: await megabytesHeldByPublish(200),
      unit: 'MB',
      reference: 400,
      against: 'their bytes',
      atMost: 1.5,
    },
  ]
}
