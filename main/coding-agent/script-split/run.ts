import type { ModelPort } from '@main/ports/model'
import type { RunSplitWithImages } from '@main/ports/split-images'
import type { ReasoningEffort } from '@shared/ai/generation'
import type { UserContentPart } from '@shared/ai/tools'
import type { AiTaskSettings } from '@shared/ai/types'
import { meaningOfMarks } from '@shared/images/annotations'
import { trimmedText } from '@shared/values'
import type { CodexRunHandlers, CodexRunResult, RunManagedCodexTask } from '../types'
import {
  type AttachmentRequest,
  type ImageWorkspace,
  loadScriptSplitCodexImageAttachments,
  type ScriptSplitAttachment,
} from './attachments'
import type { SelectionKind } from './selections'

// What the model is told about the images of a split.

const HEADING = '## 本集资产图片附件'

const KIND_LABELS: Record<SelectionKind, string> = {
  character: '角色',
  scene: '场景',
  prop: '道具',
  temporary: '临时素材',
}

const ORDER_RULE =
  '以下编号与图片附件的先后顺序一一对应。拆分镜时必须采用图片能够确认的视觉事实，不得写与图片相矛盾的外形、服装或陈设。'
const WITH_SCENE_IMAGE =
  '有当前场景的场景图时：空间拓扑只以图中看得见的家具、门窗、通道和能够确认的主光方向为锚点；沿用图中家具的颜色、款式和材质，不得添加图外陈设。'
const WITHOUT_SCENE_IMAGE =
  '没有当前场景的场景图时：空间拓扑只写原文明确交代的中性锚点、人物之间的相对距离与朝向，以及各自的活动边界；不得推断家具样式、门窗位置或主光方向。'
const CANONICAL_NAMES = '只有同一视频段内至少 5 人且称呼容易混淆时，才可另起一行“指代：”用 C1／C2 标注。'
const WITH_BLOCKING_MAP = `同时提交了当前场景图和带编号的俯视站位图（临时素材）时：严格按站位图的编号、点位和朝向调度，分别填写“俯视站位参考：”与“指代：”两个字段，“人物：”仍写标准角色名。其他情况一律写标准角色名；${CANONICAL_NAMES}`

function formatScriptSplitImagePromptBlock(attachments: readonly ScriptSplitAttachment[]): string {
  if (attachments.length === 0) {
    return `${HEADING}\n\n本次未提交图片。${WITHOUT_SCENE_IMAGE}2–4 人的场景直接写标准角色名；${CANONICAL_NAMES}`
  }
  const list = attachments.map(({ selection, name }, index) =>
    [`${index + 1}. ${KIND_LABELS[selection.kind]}：${name}`, meaningOfMarks(name)].filter(Boolean).join('。'),
  )
  return [HEADING, '', ORDER_RULE, WITH_SCENE_IMAGE, WITHOUT_SCENE_IMAGE, WITH_BLOCKING_MAP, ...list].join('\n')
}

function withImageBlock(userPrompt: string, attachments: readonly ScriptSplitAttachment[]): string {
  return [userPrompt.trim(), formatScriptSplitImagePromptBlock(attachments)].filter(Boolean).join('\n\n')
}

/** The same for a model that is called directly. */
function buildScriptSplitUserContent(
  userPrompt: string,
  attachments: readonly ScriptSplitAttachment[],
): UserContentPart[] {
  return [
    { type: 'text', text: withImageBlock(userPrompt, attachments) },
    ...attachments.map(
      ({ image: { bytes, mimeType } }) => ({ type: 'image', image: bytes, mediaType: mimeType }) as const,
    ),
  ]
}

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
