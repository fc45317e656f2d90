import { platformApi } from '@renderer/platform/api'
import type { AppStore } from '@renderer/store'
import { sharedCloudSession } from '@renderer/store/cloud-session'
import { createKeptList } from '@renderer/store/kept-list'
import { findActiveScriptSplitRun } from '@renderer/store/split-runs'
import { keepCopy } from '@renderer/storyboard/segment-images'
import type { ProposedEdit } from '@shared/ai/edits'
import { mergedBody, otherVersion } from '@shared/changes/merged-body'
import { conflictCopyOf } from '@shared/chapters/conflict-copy'
import { getPlainTextFromEditorContent } from '@shared/text/plain-text'
import { asRecord, asText, finiteNumber, idTextList, textFields, uniqueId } from '@shared/values'
import { diffArrays } from 'diff'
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
  /** The replies in whose place it has come, for this text. */
  insteadOf: string[]
  /** Another version has come in its place. Only that one is accepted with all others. */
  isFormer?: boolean
  /** As its reply proposed it, before another version was chosen. */
  first?: Pick<ProposedEdit, 'oldContent' | 'newContent'>
}

/** They were paid for, and stand nowhere else. */
const keptProposals = createKeptList('plotvane:proposed-edits', (stored): ChapterEditProposal & { id: string } => ({
  ...textFields(stored, 'id', 'projectId', 'chapterId', 'documentId', 'replyId', 'editType', 'preview'),
  proposalId: asText(stored.id),
  oldContent: asText(stored.oldContent),
  newContent: asText(stored.newContent),
  editCount: finiteNumber(stored.editCount) ?? 1,
  isContested: stored.isContested === true,
  insteadOf: idTextList(stored.insteadOf),
  isFormer: stored.isFormer === true,
  first: stored.first ? textFields(asRecord(stored.first), 'oldContent', 'newContent') : undefined,
}))

/** Names the text that an edit changes. */
const textKeyOf = ({ chapterId, documentId }: ProposedEdit) => `${chapterId}:${documentId}`

const sentencesOf = (body: string): string[] => getPlainTextFromEditorContent(body).match(/[^。！？!?\n]+/g) ?? []

/** The text as the edit changes it. */
const laidOver = ({ oldContent: base, newContent: own }: ProposedEdit, text: string) => mergedBody({ base, own }, text)

/** Whether an edit writes all sentences anew that another one has replaced. What that one has added would be lost. */
function isRewritten({ editType, isFormer, ...one }: ChapterEditProposal, later: ProposedEdit): boolean {
  const written = getPlainTextFromEditorContent(later.newContent)
  const isAnew = (sentence: string) => !!later.quote?.includes(sentence) && !written.includes(sentence)
  const parts = diffArrays(sentencesOf(one.oldContent), sentencesOf(one.newContent))
  const isCovered = parts.every(({ added, removed, value }, at) =>
    removed ? value.every(isAnew) : !added || parts[at - 1]?.removed,
  )
  return editType === 'replace' && !isFormer && isCovered && parts.some(({ removed }) => removed)
}

const replaces = (later: ChapterEditProposal, one: ChapterEditProposal): boolean =>
  later.insteadOf.includes(one.replyId) && textKeyOf(later) === textKeyOf(one)

/** Another version, as what would stand in the place of the chosen one. What a former one has beside that waits apart. */
function besideChosen(one: ChapterEditProposal, chosen: ChapterEditProposal): ChapterEditProposal[] {
  const isLater = replaces(one, chosen) && !one.isFormer
  const { oldContent: base } = isLater ? one : chosen
  const text = laidOver(chosen, base)?.text ?? base
  const { text: fitting = one.newContent, contested } = laidOver(one, base) ?? {}
  const own = (contested && mergedBody({ base, own: contested.text }, fitting)?.text) ?? fitting
  const { beside, instead } = otherVersion({ base, own }, text)
  // A later one is accepted by itself where it would take the chosen one back.
  const isKept = sentencesOf(text).every((sentence) => (base + own).includes(sentence))
  if (isLater) return [{ ...one, oldContent: text, isContested: one.isContested || !isKept }]
  return [
    { first: { oldContent: base, newContent: own }, oldContent: beside, newContent: instead },
    { proposalId: uniqueId('edit'), oldContent: text, newContent: beside },
  ].map((card) => ({ ...one, isFormer: true, isContested: one.isContested || !!contested, ...card }))
}

/** Marks the former versions; later ones stand behind them. What only a former one had taken in counts again. */
function withFormerMarked(edits: readonly ChapterEditProposal[]): ChapterEditProposal[] {
  const marked: ChapterEditProposal[] = []
  for (const one of edits.toReversed()) {
    const isReplaced = marked.some((later) => !later.isFormer && replaces(later, one))
    marked.unshift(isReplaced ? { ...one, isFormer: true } : one)
  }
  return marked
}

/** The edits that wait for the author. Nothing of them is in a chapter yet. */
export function createProposals(store: AppStore) {
  const all = shallowRef<ChapterEditProposal[]>([])
  const isAccepting = ref(false)
  /** Those of a deleted text could never be accepted, and would hold up the others. Versions not chosen come last. */
  const pendingEditProposals = computed(() => {
    const isHere = ({ projectId, chapterId, documentId }: ChapterEditProposal) =>
      projectId === store.selectedProjectId &&
      store.chapters.some(({ id }) => id === chapterId) &&
      (!documentId || !!documentOf(documentId))
    return withFormerMarked(all.value.filter(isHere).toSorted((a, b) => Number(!!a.isFormer) - Number(!!b.isFormer)))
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

  const keepAll = () => keptProposals.keep(...all.value.map((one) => ({ ...one, id: one.proposalId })).reverse())

  function dismissEditProposal(id: string): void {
    all.value = all.value.filter(({ proposalId }) => proposalId !== id)
    keptProposals.forget(id)
  }

  /** What a new reply goes on from, and what it redoes: all that has come of earlier ones to the same question. */
  function editsFor(replies: readonly string[] = []) {
    const isRedone = ({ replyId, insteadOf }: ChapterEditProposal) =>
      [replyId, ...insteadOf].some((id) => replies.includes(id))
    const redone = [...replies, ...all.value.filter(isRedone).map(({ replyId }) => replyId)]
    const others = withFormerMarked(all.value.filter((one) => !isRedone(one)))
    return { redone, waitingEdits: others.filter(({ isContested, isFormer }) => !isContested && !isFormer) }
  }

  /** Each proposal of a reply contains the earlier ones, and takes their place. A later version stands behind the former. */
  function receiveProposal(edit: ProposedEdit, projectId: string, replyId: string, redone: string[] = []): void {
    const isHere = (one: ChapterEditProposal) => textKeyOf(one) === textKeyOf(edit)
    const earlier = all.value.find((one) => one.replyId === replyId && isHere(one))
    const { editType } = earlier && earlier.editType !== 'replace' ? earlier : edit
    const { proposalId } = earlier ?? edit
    const quote = `${earlier?.quote ?? ''}\n${edit.quote}`
    const editCount = laidOver(edit, edit.oldContent)?.editCount ?? 1
    const others = all.value.filter((one) => one !== earlier)
    const replacedBy = (one: ChapterEditProposal): string[] => {
      if (edit.formerIds?.includes(one.proposalId)) return [one.replyId, ...one.insteadOf]
      // With a contested one, the rest of its reply would go.
      return isHere(one) && !one.isContested && isRewritten(one, { ...edit, quote }) ? [one.replyId] : []
    }
    const insteadOf = [...new Set([...redone, ...(earlier?.insteadOf ?? []), ...others.flatMap(replacedBy)])]
    const proposal = { ...edit, proposalId, editType, quote, projectId, replyId, editCount, insteadOf }
    const place = others.findLastIndex((one) => replaces(proposal, one)) + 1 || others.length
    all.value = others.toSpliced(place, 0, proposal)
    keepAll()
  }

  /**
   * Lays a proposal over what was written since. Answers what can be accepted without another look. Its edits of words
   * that were changed, too, get a card of their own, which shows what they would replace.
   */
  async function followText(proposal: ChapterEditProposal): Promise<ChapterEditProposal | undefined> {
    const { proposalId, oldContent: base, first } = proposal
    const text = proposal.documentId
      ? documentOf(proposal.documentId)
      : await store.readChapterWithBody(proposal.chapterId, proposal.projectId)
    const oldContent = text?.content ?? base
    // After Ctrl+Z, nothing is left of the version that it was to replace.
    const left = first && mergedBody({ base, own: first.oldContent }, oldContent)
    const merged = laidOver({ ...proposal, ...(!left?.editCount && !left?.contested && first) }, oldContent)
    if (!merged) return proposal
    const { contested } = merged
    const part = ({ text, editCount }: typeof merged) => ({ ...proposal, oldContent, newContent: text, editCount })
    const name = contested && { proposalId: uniqueId('edit') }
    const fitting = merged.editCount > 0 ? { ...part(merged), ...name } : undefined
    const next = [contested && { ...part(contested), isContested: true }, fitting].filter((one) => one !== undefined)
    // All of it may have got into the text meanwhile.
    if (next.length === 0) dismissEditProposal(proposalId)
    all.value = all.value.flatMap((one) => (one.proposalId === proposalId ? next : [one]))
    keepAll()
    return fitting
  }

  /** As the editor writes it: the host keeps no versions of these documents. */
  function commitToDocument(proposal: ChapterEditProposal): void {
    const { projectId, documentId, oldContent, newContent, isContested, first } = proposal
    const document = documentOf(documentId)
    if (document?.content !== oldContent) throw new Error('文档已在提案生成后发生变化，请重新审阅后再采纳。')
    if (isContested || first) keepCopy(store, projectId, document, conflictCopyOf(document))
    store.updateChapterParallelDocument(documentId, { content: newContent })
  }

  async function commitToChapter(proposal: ChapterEditProposal): Promise<void> {
    const { projectId, chapterId, newContent, insteadOf, isFormer } = proposal
    const oldContent = (chapterId === store.selectedChapterId && store.removedBody()) || proposal.oldContent
    const answer = await platformApi.commitChapterEdit({ projectId, chapterId, oldContent, newContent })
    if (!answer.success) {
      await followText(proposal)
      throw new Error(answer.error)
    }
    await store.reloadChapterFromDb(chapterId, projectId)
    // Once it is undone and another version chosen, no card has it.
    if (isFormer || insteadOf.length > 0) await store.saveChapterVersion(chapterId, projectId)
  }

  /** Answers what stands in the text then, also if another tab has put it there. */
  async function commit(proposal: ChapterEditProposal): Promise<ChapterEditProposal | undefined> {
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
    if (!fitting) return all.value.some(({ proposalId }) => proposalId === proposal.proposalId) ? undefined : proposal
    await (documentId ? commitToDocument : commitToChapter)(fitting)
    return fitting
  }

  /** In their order, but of two that replace the same words the newer one first. Answers how many got into their texts. */
  async function accept(isMeant: (proposal: ChapterEditProposal) => boolean): Promise<number> {
    if (isAccepting.value) return 0
    isAccepting.value = true
    let count = 0
    const failures: unknown[] = []
    const tried = new Set<string>()
    const answers = pendingEditProposals.value.filter(isMeant).flatMap((one) => [one.replyId, ...one.insteadOf])
    const isAgainst = (later: ProposedEdit, earlier: ProposedEdit) =>
      textKeyOf(later) === textKeyOf(earlier) && !!laidOver(later, earlier.newContent)?.contested
    function next(): ChapterEditProposal | undefined {
      const isLeft = (one: ChapterEditProposal) => !tried.has(one.proposalId) && isMeant(one)
      const [first, ...others] = pendingEditProposals.value.filter(isLeft)
      return first && others.reduce((one, later) => (isAgainst(later, one) ? later : one), first)
    }
    for (let proposal = next(); proposal; proposal = next()) {
      tried.add(proposal.proposalId)
      try {
        const chosen = await commit(proposal)
        if (!chosen) continue
        count++
        const former = all.value
        const added = former.filter((one) => replaces(chosen, one) && one.editType !== 'replace')
        // What has taken in several additions stands in the place of none.
        const isOneAnswer = added.every((one) => one.replyId === added[0]?.replyId || replaces(one, added[0]!))
        all.value = former.flatMap((one) => {
          if (one.proposalId === chosen.proposalId || (added.includes(one) && !isOneAnswer)) return []
          // Of two former versions, both as they were proposed.
          const first = one.first && chosen.first
          if (replaces(one, chosen) || replaces(chosen, one))
            return besideChosen({ ...one, ...(first && one.first) }, { ...chosen, ...first })
          // Only the last choice can be gone back on.
          return one.isFormer && !proposal.isFormer && !answers.includes(one.replyId) ? [] : one
        })
        keptProposals.forget(...former.map(({ proposalId }) => proposalId))
        keepAll()
        // The others for the same text are shown as they would change it now.
        const others = all.value.filter((one) => textKeyOf(one) === textKeyOf(proposal))
        for (const other of others) await followText(other).catch(() => undefined)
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
    editsFor,
    isAccepting,
    receiveProposal,
    dismissEditProposal,
    acceptEditProposal: (id: string) => accept(({ proposalId }) => proposalId === id),
    /** What would replace somebody's words is only accepted by itself, and so is a former version. */
    acceptAllEditProposals: (isMeant: (proposal: ChapterEditProposal) => boolean = () => true) =>
      accept((one) => !one.isContested && !one.isFormer && isMeant(one)),
  }
}
