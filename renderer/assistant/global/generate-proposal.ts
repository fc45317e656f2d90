import { isAiCanceled } from '@renderer/ai/client'
import { requestTrackedAi } from '@renderer/ai/tracked'
import { hasProposalContent, normalizeGlobalAssistantProposal, replaceProposal } from '@shared/assistant/proposals'
import type { GlobalAssistantProposal } from '@shared/assistant/types'
import { errorMessage } from '@shared/values'
import { projectMaterial } from './contexts'
import { buildRawEpisodeOutlineProposal, isEpisodeOutlineIngestPrompt, pastedEpisodes } from './episode-import'
import { PROPOSAL_TASK_KEY, type RunScope, runKey, settingsForSession, taskOf } from './runs'

const FAILURE_TEXT = '写回提案生成失败'
const EPISODE_OUTLINE_CONSTRAINT_LIMIT = 5
const CUT_WARNING = '提案达到长度上限，可能缺少条目，最后一条也可能不完整，请核对后再写回。'

async function requestProposal(scope: RunScope, userPrompt: string, assistantReply: string) {
  const { store, project, at, mode } = scope
  const maxConstraints = isEpisodeOutlineIngestPrompt(userPrompt, project)
    ? EPISODE_OUTLINE_CONSTRAINT_LIMIT
    : undefined
  const { result } = await requestTrackedAi(taskOf(PROPOSAL_TASK_KEY, at, '生成写回提案'), {
    task: 'global-assistant-proposal',
    clientKey: PROPOSAL_TASK_KEY,
    settings: settingsForSession(scope),
    context: {
      ...projectMaterial(store, project, `${userPrompt}\n${assistantReply}`, maxConstraints),
      assistantMode: mode,
      userPrompt,
      assistantReply,
    },
    failureText: FAILURE_TEXT,
  })
  // In the summary, since that is what the review shows beside every item.
  return normalizeGlobalAssistantProposal(
    result.truncated ? { ...result, summary: CUT_WARNING + result.summary } : result,
  )
}

/** Replaces the session's proposal. True when it then has a new one; a failure is shown, and keeps the old. */
export async function generateProposal(scope: RunScope, prompt: string, assistantReply: string): Promise<boolean> {
  const { store, toast, project, at } = scope
  const userPrompt = prompt.trim()
  if (!userPrompt || store.isAiTaskRunning(runKey(PROPOSAL_TASK_KEY, at))) return false
  if (!store.updateAssistantSessionProposal({ lastProposalPrompt: userPrompt, lastAssistantReply: assistantReply }, at))
    return false
  const pasted = pastedEpisodes(userPrompt, project)
  const standing = () => store.getGlobalAssistantSession(at.projectId, at.sessionId)?.proposal ?? null
  const replaced = standing()
  try {
    const made: GlobalAssistantProposal | null =
      pasted.length > 0
        ? buildRawEpisodeOutlineProposal(pasted, store.getProjectWorkspace(project.id).outlineItems)
        : await requestProposal(scope, userPrompt, assistantReply)
    const proposal = replaceProposal(made && hasProposalContent(made) ? made : null, replaced, standing())
    return store.updateAssistantSessionProposal({ proposal }, at) && proposal !== null
  } catch (error) {
    if (!isAiCanceled(error)) toast.error(errorMessage(error, FAILURE_TEXT))
    return false
  }
}
