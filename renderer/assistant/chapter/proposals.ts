import { platformApi } from '@renderer/platform/api'
import type { AppStore } from '@renderer/store'
import { sharedCloudSession } from '@renderer/store/cloud-session'
import { createKeptList } from '@renderer/store/kept-list'
import { findActiveScriptSplitRun } from '@renderer/store/split-runs'
import { keepCopy } from '@renderer/storyboard/segment-images'
import type { ProposedEdit } from '@shared/ai/edits'
import { mergedBody } from '@shared/changes/merged-body'
import { conflictCopyOf } from '@shared/chapters/conflict-copy'
import { asText, finiteNumber, uniqueId } from '@shared/values'
import { computed, ref, shallowRef, watch } from 'vue'
import { persistOrFail } from './request'

export interface ChapterEditProposal extends ProposedEdit {
  projectId: string
  /** The reply that proposed it. */
  replyId: string
  /** In how many places it changes the text. */
  editCount: number
  /** It would replace paragraphs that were changed since. */
  isContested?: boolean
  /** There is a later version of it. Only that is accepted with all others. */
  isFormer?: boolean
}

/** They were paid for, and stand nowhere else. */
const keptProposals = createKeptList('plotvane:proposed-edits', (stored): ChapterEditProposal & { id: string } => ({
  id: asText(stored.id),
  proposalId: asText(stored.id),
  projectId: asText(stored.projectId),
  chapterId: asText(stored.chapterId),
  documentId: asText(stored.documentId),
  replyId: asText(stored.replyId),
  editType: asText(stored.editType),
  preview: asText(stored.preview),
  oldContent: asText(stored.oldContent),
  newContent: asText(stored.newContent),
  formerId: asText(stored.formerId),
  editCount: finiteNumber(stored.editCount) ?? 1,
  isContested: stored.isContested === true,
  isFormer: stored.isFormer === true,
}))

/** Names the text that an edit changes. */
const textKeyOf = ({ chapterId, documentId }: ProposedEdit) => `${chapterId}:${documentId}`

/** The edits that wait for the author. Nothing of them is in a chapter yet. */
export function createProposals(store: AppStore) {
  const all = shallowRef<ChapterEditProposal[]>([])
  const isAccepting = ref(false)
  /** Those of a deleted text could never be accepted, and would hold up the others. */
  const pendingEditProposals = computed(() => {
    const isHere = ({ projectId, chapterId, documentId }: ChapterEditProposal) =>
      projectId === store.selectedProjectId &&
      store.chapters.some(({ id }) => id === chapterId) &&
      (!documentId || !!documentOf(documentId))
    return all.value.filter(isHere)
  })

  const documentOf = (documentId: string) => store.chapterParallelDocuments.find(({ id }) => id === documentId)

  /** Those of deleted projects go with them. */
  function readKept(): void {
    const kept = keptProposals.list().reverse()
    const isHeld = ({ projectId }: ChapterEditProposal) => store.projects.some(({ id }) => id === projectId)
    for (const { id } of kept.filter((one) => !isHeld(one))) keptProposals.forget(id)
    all.value = kept.filter(isHeld)
  }

  // In a browser, another author may come.
  watch(
    () => [store.hasLoadedWorkspace, sharedCloudSession.value?.user.id],
    ([hasLoaded]) => hasLoaded && readKept(),
    { immediate: true },
  )

  /** In their order. */
  const keepAll = () => keptProposals.keep(...all.value.map((one) => ({ ...one, id: one.proposalId })).reverse())

  function dismissEditProposal(id: string): void {
    all.value = all.value.filter(({ proposalId }) => proposalId !== id)
    keptProposals.forget(id)
  }

  /** The version before it counts again. */
  function turnDown(id: string): void {
    const formerId = all.value.find(({ proposalId }) => proposalId === id)?.formerId
    all.value = all.value.map((one) => (one.proposalId === formerId ? { ...one, isFormer: false } : one))
    dismissEditProposal(id)
    keepAll()
  }

  /** Each proposal of a reply contains the earlier ones, and takes their place. A later version stands behind the former. */
  function receiveProposal(edit: ProposedEdit, projectId: string, replyId: string, insteadOf = ''): void {
    const isOf = (one: ChapterEditProposal, id: string) => one.replyId === id && textKeyOf(one) === textKeyOf(edit)
    const earlier = all.value.find((one) => isOf(one, replyId))
    const { oldContent: base, newContent: own } = edit
    const editCount = mergedBody({ base, own }, base)?.editCount ?? 1
    const proposal = { ...edit, formerId: edit.formerId || earlier?.formerId, projectId, replyId, editCount }
    const isFormer = (one: ChapterEditProposal) => isOf(one, insteadOf) || one.proposalId === edit.formerId
    const place = all.value.findLastIndex((one) => one === earlier || isFormer(one)) + 1 || all.value.length
    all.value = all.value.map((one) => (isFormer(one) ? { ...one, isFormer: true } : one)).toSpliced(place, 0, proposal)
    if (earlier) dismissEditProposal(earlier.proposalId)
    keepAll()
  }

  /**
   * Lays a proposal over what was written since. Answers what can be accepted without another look. Its edits of words
   * that were changed, too, get a card of their own, which shows what they would replace.
   */
  async function followText(proposal: ChapterEditProposal): Promise<ChapterEditProposal | undefined> {
    const { proposalId, oldContent: base, newContent: own } = proposal
    const text = proposal.documentId
      ? documentOf(proposal.documentId)
      : await store.readChapterWithBody(proposal.chapterId, proposal.projectId)
    const oldContent = text?.content ?? base
    const merged = mergedBody({ base, own }, oldContent)
    if (oldContent === base || !merged) return proposal
    const { text: newContent, editCount, contested } = merged
    const next: ChapterEditProposal[] = []
    if (contested) {
      const { text: newContent, editCount } = contested
      next.push({ ...proposal, oldContent, newContent, editCount, isContested: true })
    }
    const names = contested && { proposalId: uniqueId('edit'), replyId: uniqueId('edit') }
    const fitting = editCount > 0 ? { ...proposal, ...names, oldContent, newContent, editCount } : undefined
    if (fitting) next.push(fitting)
    // All of it may have got into the text meanwhile.
    if (next.length === 0) dismissEditProposal(proposalId)
    for (const one of next) keptProposals.keep({ ...one, id: one.proposalId })
    all.value = all.value.flatMap((one) => (one.proposalId === proposalId ? next : [one]))
    return fitting
  }

  /** As the editor writes it: the host keeps no versions of these documents. */
  function commitToDocument(proposal: ChapterEditProposal): void {
    const { proposalId, projectId, documentId, oldContent, newContent, isContested } = proposal
    const document = documentOf(documentId)
    if (document?.content !== oldContent) throw new Error('文档已在提案生成后发生变化，请重新审阅后再采纳。')
    if (isContested) keepCopy(store, projectId, document, conflictCopyOf(document))
    store.updateChapterParallelDocument(documentId, { content: newContent })
    dismissEditProposal(proposalId)
  }

  async function commitToChapter(proposal: ChapterEditProposal): Promise<void> {
    const { proposalId, projectId, chapterId, oldContent, newContent } = proposal
    const answer = await platformApi.commitChapterEdit({ projectId, chapterId, oldContent, newContent })
    if (!answer.success) {
      await followText(proposal)
      throw new Error(answer.error)
    }
    dismissEditProposal(proposalId)
    await store.reloadChapterFromDb(chapterId, projectId)
  }

  /** Whether anything of it has got into the text. */
  async function commit(proposal: ChapterEditProposal): Promise<boolean> {
    const { documentId } = proposal
    if (documentId && findActiveScriptSplitRun((run) => run.documentId === documentId))
      throw new Error('正在生成拆分稿，请稍后再采纳')
    store.flushEditorContent()
    if (!documentId) {
      await store.flushChapterMutations()
      // While a whole save is due the store takes nothing over from the host, and the old text would stay on screen.
      await persistOrFail(store)
    }
    const fitting = await followText(proposal)
    if (!fitting) return false
    await (documentId ? commitToDocument : commitToChapter)(fitting)
    return true
  }

  /** The others for the same text are shown as they would change it now. */
  async function followAccepted(accepted: ChapterEditProposal): Promise<void> {
    const others = all.value.filter((one) => textKeyOf(one) === textKeyOf(accepted))
    for (const other of others) await followText(other).catch(() => undefined)
  }

  /**
   * In the order in which they were asked for; only of two that replace the same words, the newer one first. One that is
   * refused holds up no others. Its former versions go with one that is accepted. Answers how many have got into their texts.
   */
  async function accept(isMeant: (proposal: ChapterEditProposal) => boolean): Promise<number> {
    if (isAccepting.value) return 0
    isAccepting.value = true
    let count = 0
    const failures: unknown[] = []
    const tried = new Set<string>()
    const isReplaced = (one: ProposedEdit, { oldContent: base, newContent: own }: ProposedEdit) =>
      one.oldContent === base && !!mergedBody({ base, own }, one.newContent)?.contested
    function next(): ChapterEditProposal | undefined {
      const left = pendingEditProposals.value.filter((one) => !tried.has(one.proposalId) && isMeant(one))
      return left.find((one, at) => !left.slice(at + 1).some((later) => isReplaced(one, later)))
    }
    for (let proposal = next(); proposal; proposal = next()) {
      tried.add(proposal.proposalId)
      try {
        if (!(await commit(proposal))) continue
        count++
        for (let id = proposal.formerId; id; ) {
          const former = all.value.find(({ proposalId }) => proposalId === id)
          dismissEditProposal(id)
          id = former?.formerId
        }
        await followAccepted(proposal)
      } catch (error) {
        failures.push(error)
      }
    }
    isAccepting.value = false
    if (failures.length > 0) throw failures[0]
    return count
  }

  return {
    pendingEditProposals,
    isAccepting,
    receiveProposal,
    dismissEditProposal: turnDown,
    acceptEditProposal: (id: string) => accept(({ proposalId }) => proposalId === id),
    /** What would replace somebody's words is only accepted by itself, and so is a former version. */
    acceptAllEditProposals: (isMeant: (proposal: ChapterEditProposal) => boolean = () => true) =>
      accept((one) => !one.isContested && !one.isFormer && isMeant(one)),
  }
}
