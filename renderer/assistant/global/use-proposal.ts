import { useConfirm } from '@renderer/design/confirm'
import { accountResets } from '@renderer/store/account-resets'
import { errorMessage } from '@shared/values'
import { useMessage } from 'naive-ui'
import { computed, ref, shallowReactive } from 'vue'
import { isProposalCall } from '../tool-calls'
import { assistantClaimsPreparedDiff } from './claims'
import { generateProposal } from './generate-proposal'
import { type Category, describeNothingWritten } from './proposal-lists'
import { buildReviewFiles, type ProposalDiffFile, type TextsByFile, withoutFiles, writeBack } from './review-files'
import { useGlobalAssistant } from './use-global-assistant'

/** The targets that the author chose, by session. They are not saved. */
const bindings = shallowReactive(new Map<string, TextsByFile>())
accountResets.add(() => bindings.clear())
/** The reply whose proposal was cleared last, and the one whose suggestion was turned down last. */
const ignoredReplyId = ref('')
const dismissedReplyId = ref('')

/** The write-back proposal of the active session. */
export function useProposal() {
  const { store, activeSessionId, isSessionBusy, takeScope } = useGlobalAssistant()
  const toast = useMessage()
  const confirm = useConfirm()
  const proposal = computed(() => store.activeGlobalAssistantSession?.proposal ?? null)
  const files = computed(() => buildReviewFiles(store, proposal.value, bindings.get(activeSessionId.value) ?? {}))
  const lastReply = () => store.messages.findLast(({ role }) => role === 'assistant')

  /** The author's last question with its reply. Reports come without a question. */
  function lastExchange() {
    const index = store.messages.findLastIndex(({ role }) => role === 'user')
    return { question: store.messages[index]?.content, reply: store.messages[index + 1] }
  }

  function bindTarget(fileId: string, targetId: string): void {
    bindings.set(activeSessionId.value, { ...bindings.get(activeSessionId.value), [fileId]: targetId })
  }

  /** Pictures and voices go with a character, and the review does not show them. */
  const confirmDeletion = (names: string[]) =>
    confirm({
      title: '确认删除角色',
      content: `这次写回会删除“${names.join('”、“')}”，连同图片、声音和关系。删除后无法恢复。`,
      positiveText: '确认删除',
      danger: true,
    })

  /** What was written leaves the proposal, and the notes go with the last item that can be written. */
  async function applyFiles(chosen: readonly ProposalDiffFile[], edits: TextsByFile = {}): Promise<void> {
    const written = chosen.filter(({ canApply }) => canApply)
    const deleted = written.flatMap(({ action, target }) => (action === 'delete' && target ? target.title : []))
    if (deleted.length > 0 && !(await confirmDeletion(deleted))) return
    const held = proposal.value
    if (!held || written.length === 0) return
    const isAll = written.length === files.value.filter(({ canApply }) => canApply).length
    try {
      for (const sentence of writeBack(store, written, edits)) toast.success(sentence)
    } catch (error) {
      return void toast.warning(errorMessage(error))
    }
    store.updateAssistantSessionProposal({ proposal: withoutFiles(isAll ? { ...held, notes: [] } : held, written) })
    // Asking again for what was just written would write it twice.
    dismissProposalSuggestion()
  }

  function applyCategory(category: Category): void {
    const chosen = files.value.filter(({ list, canApply }) => list.category === category && canApply)
    if (chosen.length > 0) void applyFiles(chosen)
    else toast.warning(describeNothingWritten(category))
  }

  function clearProposal(): void {
    ignoredReplyId.value = dismissedReplyId.value = lastReply()?.id ?? ''
    store.updateAssistantSessionProposal({ proposal: null, lastProposalPrompt: '', lastAssistantReply: '' })
    bindings.delete(activeSessionId.value)
  }

  async function generate(prompt = '', reply = ''): Promise<void> {
    const scope = takeScope()
    if (scope && (await generateProposal(scope, prompt, reply))) bindings.delete(scope.at.sessionId)
  }

  async function regenerateProposal(): Promise<void> {
    const session = store.activeGlobalAssistantSession
    if (!proposal.value && lastReply()?.id === ignoredReplyId.value) {
      return void toast.info('当前回复的提案已忽略，请先发送新的请求后再生成提案')
    }
    const { question, reply } = lastExchange()
    await generate(session?.lastProposalPrompt || question, session?.lastAssistantReply || reply?.content)
  }

  /** The last reply, when it is whole and no proposal stands or has been made of it. */
  const unproposedReply = computed(() => {
    if (proposal.value || isSessionBusy(activeSessionId.value)) return undefined
    const reply = store.messages.at(-1)
    if (reply?.role !== 'assistant' || !reply.content.trim() || reply.isError || reply.isCanceled) return undefined
    const hasProposed = reply.toolCalls?.some((call) => isProposalCall(call) && call.status === 'done')
    return hasProposed || reply.id === dismissedReplyId.value ? undefined : reply
  })

  function dismissProposalSuggestion(): void {
    dismissedReplyId.value = lastReply()?.id ?? ''
  }

  function generateProposalFromSuggestion(): Promise<void> {
    const reply = unproposedReply.value
    const { lastProposalPrompt, lastAssistantReply } = store.activeGlobalAssistantSession ?? {}
    // With the question of an earlier reply, what that one has led to would be proposed again.
    const exchange = lastExchange()
    const question = reply === exchange.reply && exchange.question
    const noted = reply?.content === lastAssistantReply && lastProposalPrompt
    return generate(noted || question || '请根据这份报告生成修正提案。', reply?.content)
  }

  return {
    proposal,
    files,
    hasActionableProposal: computed(() => files.value.some(({ canApply }) => canApply)),
    canSuggestProposal: computed(() => unproposedReply.value !== undefined),
    proposalClaimMismatch: computed(() => assistantClaimsPreparedDiff(unproposedReply.value?.content ?? '')),
    bindTarget,
    applyFiles,
    applyCategory,
    clearProposal,
    regenerateProposal,
    generateProposalFromSuggestion,
    dismissProposalSuggestion,
  }
}
