// What the author does with the cards of the open review.
import { requestTrackedAi } from '@renderer/ai/tracked'
import type { ReviewStatusUpdate } from '@renderer/chapter-studio/editor/review-anchors'
import { findEpisode, readEpisode } from '@renderer/store/chapters/episode-text'
import { createKeyedSerialQueue } from '@shared/async/serial-queue'
import type { ChapterAddress } from '@shared/chapters/chapter-key'
import { isOfText, sourceMarkOf } from '@shared/chapters/source-mark'
import { renamedIn } from '@shared/episodes/name-index'
import { compileRewording, reviewCardExcerpt } from '@shared/review/quotations'
import { withCard } from '@shared/review/sessions'
import type { ChapterReviewSession, ShortDramaReviewFinding } from '@shared/review/types'
import type { ReviewFindingStatus } from '@shared/review/vocabulary'
import { getPlainTextFromEditorContent } from '@shared/text/plain-text'
import { trimmedText } from '@shared/values'
import type { ReviewParts } from '../loading'
import { PLACE_CHANGED } from '../placement'
import { CHAPTER_REVIEW_TASK_PREFIX, REVIEW_TASK } from '../state'

const MAX_INSTRUCTION_LENGTH = 1000
const NOT_ACCEPTABLE = '该建议当前不能采纳'

export function createCardActions({ store, state, sessions }: ReviewParts) {
  const { session, expandedFindingId, acceptingFindingIds, rerunningFindingId } = state
  const acceptances = createKeyedSerialQueue()
  /** Texts for which a review's verdict has held. An undo or a redo leads back to one of them. */
  const reviewed = new Set<string>()

  const cardOf = (id: string) => session.value?.findings.find((card) => card.id === id)
  const isSelected = ({ projectId, chapterId }: ChapterAddress) =>
    projectId === store.selectedProjectId && chapterId === store.selectedChapterId

  const textOf = (episode: ChapterAddress) => getPlainTextFromEditorContent(findEpisode(store, episode)?.content ?? '')

  /** What was said of the text holds for the text with its cards. Whatever else the author writes, nobody has reviewed. */
  function carriedOn(review: ChapterReviewSession): ChapterReviewSession {
    const text = textOf(review)
    reviewed.add(review.createdAt + review.lastObservedContentHash)
    return text ? { ...review, lastObservedContentHash: sourceMarkOf(text) } : review
  }

  function editorFor(episode: ChapterAddress, action: string) {
    if (store.selectedChapterParallelDocument) throw new Error(`当前打开的是拆分稿，请先切回正文剧本再${action}`)
    const editor = sessions.editorOf(episode)
    if (!editor) throw new Error('正文编辑器尚未就绪')
    return editor
  }

  /** A card that is reopened where its passage is gone comes back stale. What another page has just decided stands. */
  async function updateFindingStatus(id: string, status: ReviewFindingStatus, staleReason?: string): Promise<void> {
    const shown = cardOf(id)
    if (!session.value || !shown) return
    await sessions.change(session.value, (held) => {
      const card = held?.findings.find((one) => one.id === id)
      return held && card?.status === shown.status ? withCard(held, id, { status, staleReason }) : undefined
    })
  }

  /** Opens the card and shows its place, or closes it when it was open. False when the place cannot be shown. */
  function locate(id: string): boolean {
    const card = cardOf(id)
    const editor = session.value && sessions.editorOf(session.value)
    expandedFindingId.value = expandedFindingId.value === id ? '' : id
    if (!editor) return false
    editor.activateReviewFinding()
    if (!expandedFindingId.value || !card) return true
    if (card.kind === 'diagnostic') {
      const { chapterId = '' } = session.value ?? {}
      return editor.locateReviewEvidence({ ...card, chapterId, evidence: card.sourceText }) === 'resolved'
    }
    if (editor.locateReviewFinding(id)) return true
    if (card.status === 'pending') updateFindingStatus(id, 'stale', PLACE_CHANGED).catch(() => undefined)
    return false
  }

  function revalidate(): void {
    if (session.value) sessions.editorOf(session.value)?.revalidateReviewFindings()
  }

  async function keepTextBeforeReview(review: ChapterReviewSession): Promise<void> {
    const saved = await store.saveChapterVersion(review.chapterId, review.projectId)
    if (!saved.success) throw new Error(saved.error || '无法保存审阅前正文版本')
    await sessions.change(review, (held) => held && { ...held, snapshotVersionId: saved.version.id })
  }

  async function saveText(): Promise<void> {
    store.flushEditorContent()
    await store.flushChapterMutations()
  }

  async function applyCard(id: string): Promise<void> {
    if (session.value) await sessions.catchUp(session.value)
    const review = session.value
    const card = cardOf(id)
    if (card?.status === 'accepted') return
    if (!review || card?.kind !== 'replace' || card.status !== 'pending') throw new Error(NOT_ACCEPTABLE)
    function editorNow(episode: ChapterAddress) {
      if (!isSelected(episode)) throw new Error('当前分集已切换，不能应用这条建议')
      return editorFor(episode, '采纳')
    }
    editorNow(review)
    if (!review.snapshotVersionId) await keepTextBeforeReview(review)

    const isReviewed = isOfText(review.lastObservedContentHash, textOf(review), renamedIn(store))
    const applied = editorNow(review).applyReviewReplacement(id)
    if (!applied.success) {
      await updateFindingStatus(id, 'stale', applied.error)
      throw new Error(applied.error)
    }
    await saveText()
    const failure = store.persistenceError
    if (failure) {
      const isRestored = sessions.editorOf(review)?.rollbackReviewReplacement(id)
      await saveText().catch(() => undefined)
      throw new Error(isRestored ? `本地保存失败，已恢复原文：${failure}` : `本地保存失败：${failure}`)
    }
    if (expandedFindingId.value === id) expandedFindingId.value = ''
    const accepted = { status: 'accepted' as const, staleReason: undefined }
    await sessions.change(review, (held) => {
      const changed = held && withCard(held, id, accepted)
      return changed && isReviewed ? carriedOn(changed) : changed
    })
  }

  /** Resolves when the changed text is on disk. Acceptances take turns, so that only the first saves a version. */
  async function accept(id: string): Promise<void> {
    if (acceptingFindingIds.has(id)) return
    acceptingFindingIds.add(id)
    try {
      await acceptances.run('', () => applyCard(id))
    } finally {
      acceptingFindingIds.delete(id)
      revalidate()
    }
  }

  /** The review with this card in a new wording, and whether the editor finds its place. The editor keeps the old cards. */
  function tryWording(review: ChapterReviewSession, id: string, wording: Partial<ShortDramaReviewFinding>) {
    const editor = editorFor(review, '换写')
    // The old surroundings still tell a repeated passage apart; a passage that occurs once needs none.
    const tentative = withCard(review, id, { ...wording, kind: 'replace', status: 'pending', staleReason: undefined })
    const resolution = editor.setReviewFindings(tentative.findings).find((one) => one.id === id)
    editor.setReviewFindings(review.findings)
    return { tentative, resolution }
  }

  async function drawWording(review: ChapterReviewSession, card: ShortDramaReviewFinding, instruction: string) {
    const { sourceText: text } = await readEpisode(store, review)
    if (!text) throw new Error('当前正式正文为空，不能重跑卡片')
    const sourceText = card.status === 'accepted' ? card.replacementText : card.sourceText
    if (!sourceText || !text.includes(sourceText)) {
      throw new Error('这张卡对应的正文已经变化，请先重新审阅或选择仍存在的文字再试')
    }
    // No new wording would find a place either, and it would have been paid for.
    const { resolution } = tryWording(session.value ?? review, card.id, { sourceText, replacementText: '' })
    if (resolution?.reason) throw new Error(resolution.reason)
    const { projectId } = review
    const key = `${CHAPTER_REVIEW_TASK_PREFIX}${projectId}:finding:${card.id}:${Date.now()}`
    const { result } = await requestTrackedAi(
      { ...REVIEW_TASK, key, projectId, label: '抽一个新写法', description: `正在为“${card.title}”快速换一种表达` },
      {
        task: 'short-drama-review-card-inspiration',
        failureText: '这次没有抽到可用的新写法，请再试一次',
        context: {
          projectId,
          sourceText,
          currentSuggestion: card.replacementText,
          surroundingText: reviewCardExcerpt(text, sourceText),
          userInstruction: trimmedText(instruction, MAX_INSTRUCTION_LENGTH),
        },
      },
    )
    const { title, explanation, replacementText } = result.suggestion
    const isNew = replacementText !== sourceText && replacementText !== card.replacementText
    const isUsable = isNew && [title, explanation, replacementText].every((one) => one.trim())
    if (!isUsable || result.truncated) throw new Error('AI 没有返回可用的新写法，请再试一次')
    const { start: _, isDeletion: __, ...change } = compileRewording(text, sourceText, replacementText, card)
    return { title, explanation, ...change }
  }

  /** The card comes back pending with a new wording. The text is not touched. */
  async function rerunFinding(id: string, instruction: string): Promise<void> {
    if (rerunningFindingId.value) throw new Error('已有一张审阅卡正在重跑')
    const review = session.value
    const card = cardOf(id)
    if (!review || !card) throw new Error('找不到要重跑的审阅卡')
    if (!isSelected(review)) throw new Error('当前分集已切换，不能重跑这张卡片')
    editorFor(review, '换写')
    rerunningFindingId.value = id
    try {
      const wording = await drawWording(review, card, instruction)
      await sessions.change(review, (held) => {
        if (!held || !isSelected(review)) throw new Error('单卡重跑已完成，但当前分集已切换；结果没有覆盖原记录')
        if (!held.findings.some((one) => one.id === id)) throw new Error('找不到要合并的审阅卡')
        const { tentative, resolution } = tryWording(held, id, wording)
        if (resolution?.status === 'resolved') return tentative
        throw new Error(resolution?.reason ?? 'AI 新建议无法唯一定位到当前正文，请补充更具体的要求后重试')
      })
      expandedFindingId.value = ''
      locate(id)
    } finally {
      rerunningFindingId.value = ''
    }
  }

  /** While a card is being accepted the editor is ahead of the review; it is asked again afterwards. */
  function applyEditorStatusUpdates(updates: readonly ReviewStatusUpdate[]): void {
    const review = session.value
    if (!review || acceptingFindingIds.size || !sessions.editorOf(review)) return
    // The text that belongs to another page's decision is still on its way.
    if (store.getChapterBodyLoadState(review.chapterId, review.projectId) !== 'loaded') return
    /** By another window, whose wording the editor has met before this page heard of the decision. */
    const isJustAccepted = ({ id, status }: ShortDramaReviewFinding) =>
      status === 'accepted' && review.findings.some((one) => one.id === id && one.status !== 'accepted')
    void sessions.changeUnattended(review, (held) => {
      const news = updates.filter(({ id, status, staleReason }) => {
        const card = held?.findings.find((one) => one.id === id)
        if (!card || card.status === 'ignored' || isJustAccepted(card)) return false
        return card.status !== status || card.staleReason !== staleReason
      })
      if (!held || news.length === 0) return undefined
      const changed = news.reduce((all, { id, ...now }) => withCard(all, id, { staleReason: undefined, ...now }), held)
      const text = textOf(held)
      const isReviewed = isOfText(held.sourceContentHash, text) || reviewed.has(held.createdAt + sourceMarkOf(text))
      return isReviewed ? carriedOn(changed) : changed
    })
  }

  return { locate, revalidate, updateFindingStatus, accept, rerunFinding, applyEditorStatusUpdates }
}
