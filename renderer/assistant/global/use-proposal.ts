import { describeOpenOrders } from '@renderer/ai/open-orders'
import { choose, useConfirm } from '@renderer/design/confirm'
import { accountResets } from '@renderer/store/account-resets'
import { useMoveQuestion } from '@renderer/workbench/outline/moved-episodes'
import type { AssistantMessage } from '@shared/assistant/types'
import { listed } from '@shared/text/listed'
import { asRecord, errorMessage, groupBy, stableStringify } from '@shared/values'
import { useMessage } from 'naive-ui'
import { computed, ref, shallowReactive } from 'vue'
import { handsOverText } from '../reply-text'
import { isProposalCall } from '../tool-calls'
import { cutRepliesBefore } from './cut-replies'
import { pastedEpisodes } from './episode-import'
import { generateProposal, type ProposalOptions } from './generate-proposal'
import { type Category, describeNothingWritten } from './proposal-lists'
import { keepReplaced } from './replaced-texts'
import {
  buildReviewFiles,
  type DraftsByFile,
  findLosses,
  findNeeded,
  findNewItems,
  type Loss,
  type ProposalDiffFile,
  rebasedDraft,
  type TextsByFile,
  withoutFiles,
  withTellers,
  writeBack,
} from './review-files'
import { useGlobalAssistant } from './use-global-assistant'
import type { Decisions } from './use-review'

const quoted = ({ title }: { title: string }) => `“${title}”`

type Reply = Pick<AssistantMessage, 'id' | 'content' | 'isTruncated'>

/** The targets that the author chose, by session. They are not saved. */
const bindings = shallowReactive(new Map<string, TextsByFile>())
/** What was decided in a review and waits to be written. They are not saved. */
const decisions: Decisions = shallowReactive(new Map())
accountResets.add(() => {
  bindings.clear()
  decisions.clear()
})
/** The reply whose proposal was cleared last, and the one whose suggestion was turned down last. */
const ignoredReplyId = ref('')
const dismissedReplyId = ref('')

/** The write-back proposal of the active session. */
export function useProposal() {
  const { store, activeSessionId, isSessionBusy, takeScope } = useGlobalAssistant()
  const toast = useMessage()
  const confirm = useConfirm()
  const mayMove = useMoveQuestion()
  const proposal = computed(() => store.activeGlobalAssistantSession?.proposal ?? null)
  const files = computed(() => buildReviewFiles(store, proposal.value, bindings.get(activeSessionId.value) ?? {}))
  const lastReply = () => store.messages.findLast(({ role }) => role === 'assistant')

  function bindTarget(fileId: string, targetId: string): void {
    bindings.set(activeSessionId.value, { ...bindings.get(activeSessionId.value), [fileId]: targetId })
  }

  /** One question for all that somebody would lose. */
  function mayLose(losses: readonly Loss[], written: readonly ProposalDiffFile[]): Promise<boolean> {
    const namesIn = (some: readonly Loss[]) => some.map(({ name }) => `“${name}”`)
    const namesOf = (some: readonly Loss[]) => namesIn(some).join('、')
    const deleted = losses.filter(({ isDeletion }) => isDeletion)
    const rewritten = deleted.filter(({ texts }) => texts.length > 0)
    const replaced = losses.filter(({ isDeletion }) => !isDeletion)
    const going = written.flatMap(({ action, target }) =>
      action === 'delete' && target ? { id: target.id, name: target.title } : [],
    )
    const sentences = [
      describeOpenOrders(store, going),
      // Pictures and voices go with a character, and the review does not show them.
      deleted.length > 0 && `这次写回会删除${namesOf(deleted)}，连同图片、声音和关系。删除后无法恢复。`,
      rewritten.length > 0 && `${namesOf(rewritten)}在提案之后改写过。`,
      replaced.length > 0 &&
        `${listed(namesIn(replaced), '条')}现有的内容会被替换。提案里列出了新旧内容，旧的写回后留在“换下来的内容”里。`,
    ]
    return confirm({
      title: deleted.length > 0 ? '确认删除角色' : '替换已有内容',
      content: sentences.filter(Boolean).join('\n'),
      positiveText: deleted.length > 0 ? '确认删除' : '替换',
      danger: true,
    })
  }

  /** What was written leaves the proposal, and the notes go with the last item that can be written. */
  async function applyFiles(chosen: readonly ProposalDiffFile[], drafts: DraftsByFile = {}): Promise<void> {
    const ids = new Set(chosen.map(({ id }) => id))
    let agreed = '[[],[]]'
    try {
      while (true) {
        const written = files.value.filter(({ id, canApply }) => canApply && ids.has(id))
        const edits = Object.fromEntries(
          written.flatMap((file) => {
            const draft = drafts[file.id]
            return draft ? [[file.id, rebasedDraft(file, draft)]] : []
          }),
        )
        const [losses, items] = [findLosses(written, edits), findNewItems(store, written, edits)]
        const asked = stableStringify([losses, store.episodesMovedBy(items).map(({ id }) => id)])
        if (asked === agreed) return write(written, edits)
        if (losses.length > 0 && !(await mayLose(losses, written))) return
        if (!(await mayMove(items))) return
        // Somebody may have written there while the question was open.
        agreed = asked
      }
    } catch (error) {
      toast.warning(errorMessage(error))
    }
  }

  function write(written: readonly ProposalDiffFile[], edits: TextsByFile): void {
    const held = proposal.value && withTellers(store, proposal.value)
    if (!held || written.length === 0) return
    const reply = lastReply()
    const isOfLastReply = reply && isProposed(reply)
    const isAll = written.length === files.value.filter(({ canApply }) => canApply).length
    const needed = findNeeded(store, files.value, written)
    const all = [...written, ...needed]
    const records = [...groupBy(all, ({ list }) => list.category)].map(([category, group]) => ({
      category,
      ids: group.flatMap(({ target }) => target?.id ?? []),
    }))
    keepReplaced(store, records, () => {
      for (const sentence of writeBack(store, all, edits)) toast.success(sentence)
    })
    // The same item may be proposed again, and must not come back decided.
    for (const { id } of all) decisions.delete(id)
    store.updateAssistantSessionProposal({
      proposal: withoutFiles(isAll ? { ...held, notes: [] } : held, written, needed),
    })
    // Asking again for what was just written would write it twice.
    if (isOfLastReply) dismissProposalSuggestion()
  }

  /** All of these at once. What was turned down in a review may be meant, or not. */
  async function applyTogether(chosen: readonly ProposalDiffFile[]): Promise<void> {
    const ignored = chosen.filter(({ id }) => decisions.get(id) === 'rejected')
    const others = chosen.filter((file) => !ignored.includes(file))
    const question = {
      title: '写回忽略过的条目？',
      content: `${listed(ignored.map(quoted), '条')}在审阅时忽略过。`,
    }
    if (ignored.length === 0) return applyFiles(chosen)
    if (others.length === 0) return void ((await confirm({ ...question, positiveText: '写回' })) && applyFiles(chosen))
    const buttons = { positiveText: '只写回其余的', negativeText: '全部写回' }
    const answer = await choose(confirm, { ...question, ...buttons })
    if (answer) await applyFiles(answer === 'positive' ? others : chosen)
  }

  function applyCategory(category: Category): void {
    const chosen = files.value.filter(({ list, canApply }) => list.category === category && canApply)
    if (chosen.length > 0) void applyTogether(chosen)
    else toast.warning(describeNothingWritten(category))
  }

  /** False when the author has kept it. */
  async function clearProposal(): Promise<boolean> {
    const asked = proposal.value
    if (!asked) return true
    const waiting = listed(files.value.map(quoted), '条')
    const question = {
      title: '清除提案',
      content: `${waiting || '这份提案'}还没有写回，清除后无法恢复。`,
      positiveText: '清除',
      danger: true,
    }
    if (!(await confirm(question))) return false
    // What has arrived while the question was open stands in no question.
    if (proposal.value !== asked) return clearProposal()
    ignoredReplyId.value = dismissedReplyId.value = lastReply()?.id ?? ''
    store.updateAssistantSessionProposal({ proposal: null, lastProposalPrompt: '', lastAssistantReply: '' })
    bindings.delete(activeSessionId.value)
    return true
  }

  /** What the author asked for when these replies came. Reports come without a question. */
  function promptOf(replies: readonly Reply[]): string {
    const noted =
      replies.at(-1)?.content === lastAssistantReply() && store.activeGlobalAssistantSession?.lastProposalPrompt
    const questions = replies.flatMap(({ id }) => {
      const before = store.messages[store.messages.findIndex((message) => message.id === id) - 1]
      return before?.role === 'user' ? before.content : []
    })
    return noted || questions.join('\n') || '请根据这份报告生成修正提案。'
  }

  async function generate(reply: Reply | undefined, options?: ProposalOptions): Promise<void> {
    const scope = takeScope()
    if (!scope || !reply) return
    const earlier = cutRepliesBefore(store.messages, reply.id, isProposed)
    const prompt = promptOf([...earlier, reply])
    const isImport = !options?.omitted && waitingOf(reply).some(({ isPasted }) => isPasted)
    const pasted = isImport ? pastedEpisodes(prompt, scope.project) : []
    await generateProposal(scope, prompt, reply, { ...options, pasted, earlier })
  }

  const lastAssistantReply = () => store.activeGlobalAssistantSession?.lastAssistantReply ?? ''

  const waitingOf = ({ id }: Reply) =>
    Object.values(proposal.value ?? {})
      .flat()
      .map(asRecord)
      .filter(({ requestId }) => requestId === id)

  /** Whether something of this reply waits, if only notes. */
  const isProposed = (reply: Reply): boolean =>
    waitingOf(reply).length > 0 || (!!proposal.value && !!reply.content && reply.content === lastAssistantReply())

  function proposedReply(): Reply | undefined {
    const content = lastAssistantReply()
    return store.messages.findLast(isProposed) ?? (content ? { id: '', content } : lastReply())
  }

  async function regenerateProposal(): Promise<void> {
    if (!proposal.value && lastReply()?.id === ignoredReplyId.value) {
      return void toast.info('当前回复的提案已忽略，请先发送新的请求后再生成提案')
    }
    await generate(proposedReply(), { isRepeated: true })
  }

  /** The last reply, when it is whole and no proposal stands or has been made of it. */
  const unproposedReply = computed(() => {
    if (isSessionBusy(activeSessionId.value)) return undefined
    const reply = store.messages.at(-1)
    if (reply?.role !== 'assistant' || !reply.content.trim() || reply.isError || reply.isCanceled) return undefined
    // A proposal has no place for a chapter's text.
    if (handsOverText(reply.content)) return undefined
    const hasProposed = reply.toolCalls?.some((call) => isProposalCall(call) && call.status === 'done')
    return hasProposed || isProposed(reply) || reply.id === dismissedReplyId.value ? undefined : reply
  })

  function dismissProposalSuggestion(): void {
    dismissedReplyId.value = lastReply()?.id ?? ''
  }

  return {
    proposal,
    files,
    hasActionableProposal: computed(() => files.value.some(({ canApply }) => canApply)),
    canSuggestProposal: computed(() => unproposedReply.value !== undefined),
    bindTarget,
    applyFiles,
    applyCategory,
    applyAll: () => applyTogether(files.value.filter(({ canApply }) => canApply)),
    decisions,
    clearProposal,
    regenerateProposal,
    generateOmitted: () => generate(proposedReply(), { omitted: proposal.value?.omitted }),
    generateProposalFromSuggestion: () => generate(unproposedReply.value),
    dismissProposalSuggestion,
  }
}
