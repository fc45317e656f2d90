import { libraryOf, startStore } from '@renderer/testing/store-fixture'
import { storedMark } from '@shared/chapters/source-mark'
import { createChapterReviewBatchReport } from '@shared/review/batch-report'
import { startSession } from '@shared/review/sessions'
import type {
  ChapterReviewSession,
  ShortDramaReviewBatchReport,
  ShortDramaReviewDiagnostic,
  ShortDramaReviewFinding,
} from '@shared/review/types'
import { NDialogProvider, NMessageProvider } from 'naive-ui'
import type { Pinia } from 'pinia'
import { expect, onTestFinished, test, vi } from 'vitest'
import { createApp, h, nextTick } from 'vue'
import { useReviewSetup } from '../setup/use-review-setup'
import { useChapterReview } from '../use-chapter-review'
import { withPresentEpisodes } from './overview'
import ReviewReport from './ReviewReport.vue'
import { contextFor } from './repair-requests'

const EPISODE = { projectId: 'p1', chapterId: 'p1-c1', sourceContentHash: storedMark('') }

function show(report: ShortDramaReviewBatchReport, pinia: Pinia): HTMLElement {
  const app = createApp(() => h(NMessageProvider, () => h(NDialogProvider, () => h(ReviewReport, { report }))))
  const page = document.createElement('div')
  app.use(pinia).mount(page)
  onTestFinished(() => app.unmount())
  return page
}

test('a report on problems across episodes says which of them were rewritten since, each time it is shown', async () => {
  const outdated = { humanized: [], outgrown: [], storyboards: [], summaries: [] }
  let reviews = ['p1-c2']
  const { store, pinia } = await startStore(libraryOf(2, 1), {
    listOutdated: async () => ({ success: true, ...outdated, reviews }),
  })
  const chapterIds = store.chapters.map(({ id }) => id)
  const run = { projectId: 'p1', batchId: 'b', mode: 'deep', scope: 'full-book' } as const
  const explanation = '第2集烧了账本，后面又有了'
  const chapterTitles = store.chapters.map(({ title }) => title)
  const problem = {
    id: 'd',
    title: '账本两次被烧',
    explanation,
    chapterTitles,
    status: 'open',
    severity: 'warning',
    category: 'continuity',
  }
  const report = {
    ...createChapterReviewBatchReport({ ...run, chapterIds }, []),
    completedChapterIds: chapterIds,
    diagnostics: [{ ...problem, chapterIds, evidence: [], repairTargets: [] } as unknown as ShortDramaReviewDiagnostic],
  }
  const review = useChapterReview()
  review.view = 'report'
  const page = show(report, pinia)
  const notice = '的审阅早于现在的正文，跨集问题说的是当时的内容'
  await vi.waitFor(() => expect(page.textContent).toContain(notice))

  reviews = []
  review.view = 'cards'
  await nextTick()
  review.view = 'report'
  await vi.waitFor(() => expect(page.textContent).not.toContain(notice))
  store.updateChapter('p1-c2', { title: '第3集：证物间' })
  await vi.waitFor(() => expect(page.textContent).toContain('第3集烧了账本'))
})

test('a report counts accepted cards whose old words a corrected file has brought back', async () => {
  const texts = { sourceText: '回家吧。天黑了。', replacementText: '回家吧。', prefixText: '钥匙\n', suffixText: '' }
  const card = { ...texts, id: 'card', kind: 'replace', status: 'accepted' }
  const { store, pinia } = await startStore(libraryOf(2), {
    getLocalChapterReview: async ({ chapterId }) => {
      const findings = chapterId === 'p1-c2' ? [card as ShortDramaReviewFinding] : []
      return { success: true, result: startSession({ ...EPISODE, chapterId }, { findings }) }
    },
  })
  const run = { projectId: 'p1', batchId: 'b', mode: 'standard', scope: 'full-book' } as const
  const report = createChapterReviewBatchReport({ ...run, chapterIds: ['p1-c1', 'p1-c2'] }, [])
  report.state = 'completed'
  report.actionableFindingIdsByChapter = { 'p1-c1': [], 'p1-c2': ['card'] }
  report.summary = { ...report.summary, actionableCount: 1, incompleteCheckCount: 0 }
  const page = show(report, pinia)
  useChapterReview().view = 'report'
  store.updateChapter('p1-c2', { content: '<p>拍下钥匙</p><p>回家吧。</p>' })
  await vi.waitFor(() => expect(page.textContent).toContain('没有待处理的修改卡了'))
  store.updateChapter('p1-c2', { content: '<p>拍下钥匙</p><p>回家吧。天黑了。</p>' })
  await vi.waitFor(() => expect(page.textContent).toContain('到各集里处理修改卡'))
})

test('a problem is told under the numbers and names that its episodes have now', () => {
  const titles: Record<string, string> = { 'p1-c1': '第44集：头版', 'p1-c2': '第46集：证物间' }
  const found = {
    explanation: '第44集的底片，第50集又说烧了',
    chapterIds: ['p1-c2', 'gone'],
    chapterTitles: ['第44集：证物室', '第45集：走廊'],
    evidence: [{ chapterId: 'p1-c2', chapterTitle: '第44集：证物室', evidence: '底片在柜子里。' }],
  }
  expect(withPresentEpisodes(found as unknown as ShortDramaReviewDiagnostic, (id) => titles[id])).toEqual({
    explanation: '第46集的底片，第50集又说烧了',
    chapterIds: ['p1-c2', 'gone'],
    chapterTitles: ['第46集：证物间', '第45集：走廊'],
    evidence: [{ chapterId: 'p1-c2', chapterTitle: '第46集：证物间', evidence: '底片在柜子里。' }],
  })
})

test('a repair goes by the people of today, unless the author has written otherwise for its review', async () => {
  const { store } = await startStore(libraryOf(1))
  const id = store.createCharacter({ name: '林晚', description: '法医' })
  const setup = useReviewSetup()
  setup.resetFromProject()
  const confirmed = () =>
    ({ reviewContextSnapshot: setup.buildConfiguration().contextSnapshot }) as ChapterReviewSession
  const ofProject = confirmed()
  setup.basis.value!.characters[0]!.description = '卧底'
  const ofReview = confirmed()
  store.saveCharacterForm(id, { name: '林晓', tags: [], description: '律师' })
  const toldFor = (review: ChapterReviewSession) => contextFor(store, 'p1', review).reviewContextSnapshot.characters
  expect(toldFor(ofProject)).toMatchObject([{ name: '林晓', description: expect.stringContaining('律师') }])
  expect(toldFor(ofReview)).toMatchObject([{ name: '林晚', description: '卧底' }])
})
