import type { KnowledgeDocument, ReferenceWork } from '@shared/knowledge/types'
import { expect, test } from 'vitest'
import { dedupeDocumentsByRange, resolveFusionSourceAssets } from './source-assets'

const work = (metadata = {}): ReferenceWork => ({
  id: 'w',
  title: '灯船',
  source: '',
  notes: '',
  fileName: '',
  metadata,
})

const node = (chapterStart: number, chapterEnd = chapterStart, metadata = {}, updatedAt = ''): KnowledgeDocument => ({
  id: `${chapterStart}-${chapterEnd}-${updatedAt}`,
  projectId: '',
  title: '',
  sourceType: 'reference-beat-unit',
  sourceLabel: '',
  content: '',
  summary: '',
  keywords: [],
  metadata: {
    referenceWorkId: 'w',
    plotOnly: true,
    plotGranularity: chapterEnd > chapterStart ? 'ten' : 'single',
    chapterStart,
    chapterEnd,
    ...metadata,
  },
  createdAt: '',
  updatedAt,
})

const singles = (count: number) => Array.from({ length: count }, (_, index) => node(index + 1))
const episodes = { workKind: 'short-drama' }

test.each([
  ['nothing but blocks', {}, [node(1, 10)], 'incomplete', '缺少逐章情节，暂时不能用于融合'],
  ['nothing but single nodes', {}, singles(9), 'building', '逐章情节已入库，正在等待十章情节块'],
  ['a gap', episodes, [...singles(9), node(1, 10)], 'incomplete', '十集块缺少对应单集：10'],
  [
    'a second block with a gap',
    episodes,
    [...singles(14), node(1, 10), node(11, 16)],
    'ready',
    '1 个十集块可用，另有 1 个块缺集或范围无效未启用',
  ],
  ['a block without end', {}, [...singles(9), node(1, 1e12)], 'incomplete', '十章块的范围信息不完整'],
  ['everything', {}, [...singles(20), node(1, 10), node(11, 20)], 'ready', '2 个十章块 · 20 个单章块'],
  [
    'nodes of another unit',
    episodes,
    [node(1, 1, { unitLabel: '章' })],
    'building',
    '逐章情节已入库，正在等待十章情节块',
  ],
  ['no plot', {}, [node(1, 1, { plotOnly: false })], 'incomplete', '缺少逐章情节，暂时不能用于融合'],
])('a work with %s', (_, metadata, documents, status, reason) => {
  expect(resolveFusionSourceAssets([work(metadata)], documents)).toMatchObject([{ status, reason }])
})

test('the newest node of a range counts, and of equals the later', () => {
  const documents = [
    node(3, 3, {}, '2026-02-01'),
    node(3, 3, {}, '2026-01-01'),
    node(0, 0, { nodeIndex: 1 }),
    node(0, 0),
  ]
  expect(dedupeDocumentsByRange(documents)).toEqual([documents[2], documents[0]])
  expect(dedupeDocumentsByRange([node(1), { ...node(1), id: 'later' }])).toMatchObject([{ id: 'later' }])
})
