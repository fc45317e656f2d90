import { isAiCanceled } from '@renderer/ai/client'
import { requestTrackedAi } from '@renderer/ai/tracked'
import { withoutTextMarks } from '@shared/ai/text-marks'
import { withOrigin } from '@shared/assistant/proposal-origin'
import {
  hasProposalContent,
  normalizeGlobalAssistantProposal,
  takeInProposal,
  withoutRequest,
} from '@shared/assistant/proposals'
import type { AssistantMessage, GlobalAssistantProposal, OutlineCreate } from '@shared/assistant/types'
import { errorMessage, pickFields } from '@shared/values'
import { saidBefore } from '../said-before'
import { projectMaterial } from './contexts'
import { replyToPropose } from './cut-replies'
import { buildRawEpisodeOutlineProposal, withPastedSummary } from './episode-import'
import { PROPOSAL_TASK_KEY, type RunScope, runKey, settingsForSession, taskOf } from './runs'

const FAILURE_TEXT = '写回提案生成失败'
const CUT_WARNING = '提案达到长度上限，可能缺少条目，最后一条也可能不完整，请核对后再写回。'

const RECENT_MESSAGES = 4

/** “第二个好，用它” leads to a reply that need not repeat the second one. */
function saidBeforeReply({ store, at }: RunScope, replyId: string, prompt: string) {
  const { messages = [] } = store.getGlobalAssistantSession(at.projectId, at.sessionId) ?? {}
  const place = messages.findIndex(({ id }) => id === replyId)
  const before = messages.slice(0, Math.max(0, place))
  const earlier = before.at(-1)?.role === 'user' ? before.slice(0, -1) : before
  return pickFields(saidBefore(earlier, prompt).slice(-RECENT_MESSAGES), 'role', 'content')
}

async function requestProposal(scope: RunScope, userPrompt: string, assistantReply: string, replyId: string) {
  const { store, project, at, mode } = scope
  const waiting = store.getGlobalAssistantSession(at.projectId, at.sessionId)?.proposal
  const { result } = await requestTrackedAi(taskOf(PROPOSAL_TASK_KEY, at, '生成写回提案'), {
    task: 'global-assistant-proposal',
    clientKey: PROPOSAL_TASK_KEY,
    settings: settingsForSession(scope),
    context: {
      ...projectMaterial(store, project, `${userPrompt}\n${assistantReply}`),
      assistantMode: mode,
      recentMessages: saidBeforeReply(scope, replyId, userPrompt),
      waitingProposal: (waiting && withoutRequest(waiting, replyId)) ?? undefined,
      userPrompt,
      assistantReply: withoutTextMarks(assistantReply),
    },
    failureText: FAILURE_TEXT,
  })
  // In the summary, since that is what the review shows beside every item.
  return normalizeGlobalAssistantProposal(
    result.truncated ? { ...result, summary: CUT_WARNING + result.summary } : result,
  )
}

export interface ProposalOptions {
  /** It is asked anew, and what the same reply had led to is replaced. */
  isRepeated?: boolean
  /** Only these are asked for: they didn't fit into the proposal of the same reply. */
  omitted?: readonly string[]
  /** The author's own outlines, which are taken over as they are. */
  pasted?: readonly OutlineCreate[]
  /** What the reply goes on from. */
  earlier?: readonly AssistantMessage[]
}

/**
 * What is proposed joins what waits already. True when there is something new; a failure is shown, and changes nothing.
 * `reply` is what the proposal is made of.
 */
export async function generateProposal(
  scope: RunScope,
  prompt: string,
  reply: Pick<AssistantMessage, 'id' | 'content' | 'isTruncated'>,
  { isRepeated = false, omitted, pasted = [], earlier = [] }: ProposalOptions = {},
): Promise<boolean> {
  const { store, toast, project, at } = scope
  const userPrompt = prompt.trim()
  if (!userPrompt || store.isAiTaskRunning(runKey(PROPOSAL_TASK_KEY, at))) return false
  const asked = omitted ? {} : { lastProposalPrompt: userPrompt, lastAssistantReply: reply.content }
  if (!store.updateAssistantSessionProposal(asked, at)) return false
  const projectConstraints = store.getProjectConstraints(project.id)
  const workspace = { ...store.getProjectWorkspace(project.id), projectConstraints }

  async function request(): Promise<GlobalAssistantProposal | null> {
    const told = replyToPropose(earlier, reply)
    const replyId = earlier[0]?.id ?? reply.id
    if (!omitted) return requestProposal(scope, userPrompt, told, replyId)
    const only = `其他条目已经提过，这次只为下面这些生成提案：${omitted.join('、')}`
    return requestProposal(scope, `${userPrompt}\n\n${only}`, told, replyId)
  }

  function joined(made: GlobalAssistantProposal): GlobalAssistantProposal | null {
    const waiting = store.getGlobalAssistantSession(at.projectId, at.sessionId)?.proposal ?? null
    const kept = waiting && isRepeated ? withoutRequest(waiting, reply.id) : waiting
    const rest = kept && omitted ? { ...kept, omitted: kept.omitted?.filter((name) => !omitted.includes(name)) } : kept
    return takeInProposal(rest, made)
  }

  try {
    if (pasted.length > 0) {
      const made = buildRawEpisodeOutlineProposal(pasted, workspace.outlineItems)
      // Pasted long ago, they know nothing of what has been written since.
      const proposal = joined(withOrigin(made, reply.id, isRepeated ? {} : scope.workspace))
      return store.updateAssistantSessionProposal({ proposal: proposal && withPastedSummary(proposal) }, at)
    }
    const made = await request()
    if (!made || !hasProposalContent(made)) return false
    // Asked anew, the reply leads to its first items, and these stay.
    const replyId = omitted ? '' : reply.id
    return store.updateAssistantSessionProposal({ proposal: joined(withOrigin(made, replyId, workspace)) }, at)
  } catch (error) {
    if (!isAiCanceled(error)) toast.error(errorMessage(error, FAILURE_TEXT))
    return false
  }
}
