import type { ModelPort } from '@main/ports/model'
import type { RunSplitWithImages } from '@main/ports/split-images'
import type { ReasoningEffort } from '@shared/ai/generation'
import type { AiTaskSettings } from '@shared/ai/types'
import { trimmedText } from '@shared/values'
import type { CodexRunHandlers, CodexRunResult, RunManagedCodexTask } from '../types'
import { type AttachmentRequest, type ImageWorkspace, loadScriptSplitCodexImageAttachments } from './attachments'
import { buildScriptSplitUserContent, withImageBlock } from './prompt-block'

export type SplitModel = Pick<ModelPort, 'runAgent'>

interface Dependencies {
  workspace: ImageWorkspace
  runManagedCodexTask: RunManagedCodexTask
  model: SplitModel
}

interface ScriptSplitCodexInput extends AttachmentRequest {
  settings: AiTaskSettings
  systemPrompt: string
  userPrompt: string
  reasoningEffort?: ReasoningEffort
  handlers: CodexRunHandlers
}

/** The cloud's list says so; a line of which it says nothing is tried with them. */
function refusesImages({ writingRuntime }: AiTaskSettings): boolean {
  if (writingRuntime?.supportsImageInput !== false) return false
  console.info(
    '[script-split] skipped selected image attachments because the configured model explicitly disables image input',
  )
  return true
}

export function createScriptSplitWithImages({ workspace, runManagedCodexTask, model }: Dependencies) {
  async function runScriptSplitWithCodex(input: ScriptSplitCodexInput): Promise<CodexRunResult> {
    const { settings, systemPrompt, userPrompt, reasoningEffort, signal, handlers } = input
    const { modelKey, protocol } = settings.writingRuntime ?? {}
    const key = trimmedText(modelKey) || settings.model.trim()
    if (!key || protocol !== 'responses') {
      throw new Error('当前拆剧本线路不是 Responses 模型，无法使用 Codex Runtime')
    }
    const attachments = refusesImages(settings) ? [] : await loadScriptSplitCodexImageAttachments(workspace, input)
    return runManagedCodexTask({
      modelKey: key,
      systemPrompt,
      userPrompt: withImageBlock(userPrompt, attachments),
      images: attachments.map(({ image }) => image),
      reasoningEffort,
      signal,
      handlers,
    })
  }

  const runSplitWithImages: RunSplitWithImages = async (params, choice) => {
    const { settings, systemPrompt, userPrompt, reasoningEffort, handlers, ctx } = params
    const { signal } = ctx
    if (settings.writingRuntime?.protocol !== 'responses') {
      if (refusesImages(settings)) return undefined
      const attachments = await loadScriptSplitCodexImageAttachments(workspace, { ...choice, signal })
      return model.runAgent({ ...params, userContent: buildScriptSplitUserContent(userPrompt, attachments) })
    }
    const { finalText, usage } = await runScriptSplitWithCodex({
      ...choice,
      settings,
      systemPrompt,
      userPrompt,
      reasoningEffort,
      signal,
      handlers: { ...handlers, onAgentStatus: (...status) => handlers.onAgentStatus?.(...status) },
    })
    params.onUsage?.(usage)
    return { finalText, usage, toolCalls: [], iterations: 1, streamCompleted: true, finishReason: 'stop' }
  }

  return { runScriptSplitWithCodex, runSplitWithImages }
}
