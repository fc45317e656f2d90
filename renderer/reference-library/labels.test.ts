import { viewKnowledgeDocument } from '@shared/knowledge/document-view'
import { aKnowledgeDocument } from '@shared/testing/builders'
import { expect, test } from 'vitest'
import { documentTypeKey, formatDocumentRangeLabel } from './labels'

const BEATS = 'reference-beat-unit'

test.each([
  [BEATS, { plotGranularity: 'single', chapterStart: 7, chapterEnd: 7 }, 'plot-single', '第007章'],
  [BEATS, { plotGranularity: 'ten', chapterStart: 1, chapterEnd: 10, unitLabel: '集' }, 'plot-ten', '第001-010集'],
  [BEATS, { sourceForm: 'screenplay', chapterStart: 1000, chapterEnd: 3 }, BEATS, '第1000集'],
  ['reference-summary', { plotIndex: true, plotGranularity: 'ten' }, 'plot-index-ten', '全书索引'],
  ['reference-summary', { plotIndex: true, nodeLabel: '全文片段' }, 'plot-index-all', '全文片段'],
] as const)('%s with %o', (sourceType, metadata, key, label) => {
  const view = viewKnowledgeDocument(aKnowledgeDocument({ title: '全书索引', sourceType, metadata }))
  expect([documentTypeKey(view), formatDocumentRangeLabel(view)]).toEqual([key, label])
})
