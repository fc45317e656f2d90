import { applyEpisodeReviewToBatchReport, createChapterReviewBatchReport } from '@shared/review/batch-report'
import type { ShortDramaReviewFinding } from '@shared/review/types'
import { expect, test } from 'vitest'
import { buildReadableReport } from './markdown'

test('a report holds its cards, says which ones are gone, and asks for none that is decided', () => {
  const run = { projectId: 'p', batchId: 'b', mode: 'standard', scope: 'chapter' } as const
  const report = createChapterReviewBatchReport({ ...run, chapterIds: ['c'] }, [])
  const cards = ['one', 'two'].map((id) => ({ id, kind: 'replace' }) as const)
  applyEpisodeReviewToBatchReport(report, { chapterId: 'c', title: '第1集' }, cards, [])
  report.state = 'completed'
  Object.assign(report.summary, { incompleteCheckCount: 0, actionableCount: 2 })
  const textWith = (status: string) =>
    buildReadableReport(
      report,
      [{ chapterId: 'c', findings: [{ ...card, status } as ShortDramaReviewFinding] }],
      '灯船',
      () => '第1集',
    )
  const card = { id: 'one', title: '台词太长', kind: 'replace', sourceText: '原句', replacementText: '新句' }
  expect(textWith('pending')).toMatch(/下一步：到各集里处理修改卡.*台词太长.*另有 1 张修改卡没有列出/s)
  expect(textWith('accepted')).toMatch(/下一步：没有待处理的修改卡了.*台词太长.*已采纳/s)
})
