import { applyEpisodeReviewToBatchReport, createChapterReviewBatchReport } from '@shared/review/batch-report'
import type { ShortDramaReviewFinding } from '@shared/review/types'
import { expect, test } from 'vitest'
import { buildReadableReport } from './markdown'

test('a report holds its cards, and says which ones are gone', () => {
  const run = { projectId: 'p', batchId: 'b', mode: 'standard', scope: 'chapter' } as const
  const report = createChapterReviewBatchReport({ ...run, chapterIds: ['c'] }, [])
  applyEpisodeReviewToBatchReport(report, { chapterId: 'c', title: '第1集' }, ['one', 'two'], [])
  const card = { id: 'one', title: '台词太长', kind: 'replace', sourceText: '原句', replacementText: '新句' }
  const text = buildReadableReport(
    report,
    [{ chapterId: 'c', findings: [card as ShortDramaReviewFinding] }],
    '灯船',
    () => '第1集',
  )
  expect(text).toContain('台词太长')
  expect(text).toContain('另有 1 张修改卡没有列出')
})
