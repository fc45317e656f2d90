// The review as the studio's controls meet it: what is asked first, and what the author is told afterwards.
import { useOutcome } from '@renderer/ai/use-outcome'
import { useConfirm } from '@renderer/design/confirm'
import { useAppStore } from '@renderer/store'
import { isInStudio, messagesOf } from '@renderer/store/other-work'
import { REVIEW_TAB, useRightRail } from '@renderer/store/right-rail'
import type { ChapterReviewConfiguration } from '@shared/review/resume'
import { listed } from '@shared/text/listed'
import { useMessage } from 'naive-ui'
import type { RunOutcome } from './run/perform'
import { useChapterReview } from './use-chapter-review'

/** Open cards are paid for, those of episodes that are not in sight too. */
const replacementNote = (episodes: string, count: number) =>
  count && `${episodes}还有 ${count} 项待处理。新结果会替换所选分集各自的上一批审阅记录；已经采纳的正文修改不会回滚。`

/** A run that is continued reads the texts that it began with. */
function rewrittenNote(titles: readonly string[]): string {
  const list = listed(titles, '集')
  return list && `审阅开始后改过正文：${list}。继续审阅仍按当时的正文进行，改写过的地方得不到可用的建议。`
}

export function useReviewEntries() {
  const store = useAppStore()
  const review = useChapterReview()
  const rail = useRightRail()
  const message = useMessage()
  const confirm = useConfirm()
  const tell = useOutcome()

  async function handleReviewEntry(): Promise<void> {
    if (!store.selectedChapter) return void message.warning('请先选择需要审阅的分集')
    if (review.running) rail.open(REVIEW_TAB)
    await review.load()
    if (review.error) message.error(review.error)
    // A run that has not finished this episode has left no review, but can be continued.
    // After a failure the rail offers another attempt and a new review.
    if (review.session || review.batchReport || review.resumeStatus || review.error) rail.open(REVIEW_TAB)
    else if (!review.running) review.isSetupShown = true
  }

  async function follow(run: Promise<RunOutcome>): Promise<void> {
    const { selectedProjectId } = store
    const closing = messagesOf(store, selectedProjectId, message)
    const outcome = await run
    if (outcome === 'completed' && !isInStudio(store, selectedProjectId)) closing.success('AI 审阅已完成')
    if (outcome !== 'partial-failure') return
    closing.warning('审阅有检查项没有完成，已完成的结果都已保存')
    if (selectedProjectId === store.selectedProjectId) review.view = 'report'
  }

  /** Asked while the dialog still holds what the author has set up. */
  async function mayStart({ scope, mode, chapterIds }: ChapterReviewConfiguration): Promise<boolean> {
    const isSingle = scope === 'chapter'
    const title = isSingle ? '重新审阅本集' : '开始范围审阅'
    const count = await review.countOpenCards(chapterIds, mode === 'deep' && !isSingle)
    const content = replacementNote(isSingle ? '当前分集' : '所选分集', count)
    return !content || confirm({ title, content, positiveText: '重新审阅' })
  }

  async function runReview(configuration: ChapterReviewConfiguration): Promise<void> {
    rail.open(REVIEW_TAB)
    review.view = configuration.scope === 'chapter' ? 'cards' : 'report'
    await review.whenLoaded()
    await tell(follow(review.start(configuration)), 'AI 审阅失败')
  }

  async function handleResume(): Promise<void> {
    const { replacedCards, rewritten } = await review.weighResume()
    const notes = [rewrittenNote(rewritten), replacementNote('没有审完的分集', replacedCards)].filter(Boolean)
    const question = { title: '继续未完成审阅', content: notes.join('\n'), positiveText: '继续审阅' }
    if (notes.length === 0 || (await confirm(question))) await tell(follow(review.resume()), 'AI 审阅失败')
  }

  return { handleReviewEntry, mayStart, runReview, handleResume }
}
