import type { AiGenerationResult } from '../ai/generation'
import type { AcceptedImageTask, GeneratedImageResult, GenerateImageRequest } from '../ai/image-generation'
import type { NewScreenplayArtifact, ScreenplayArtifact, ScreenplayArtifactVersion } from '../ai/screenplay-artifacts'
import type { SpiralBootstrapInput, SpiralBootstrapResult, SpiralProgressEvent } from '../ai/spiral'
import type {
  AiRunEvent,
  AiSettingsInput,
  AiStreamEvent,
  AiTaskPayload,
  AiTaskResult,
  ModelListEntry,
  PreparedPrompt,
} from '../ai/types'
import type { ReplacedWritingLine } from '../cloud/types'
import type { AiRunRecord } from '../knowledge/types'
import { hostEvent, request } from './define'

interface TaskAnswer {
  result: AiTaskResult
  meta: AiRunRecord
}

interface StreamStarted {
  result: { streamId: string }
}

export const aiRequests = {
  /** A failure may still carry the run's record and a partial result. */
  generateAi: request<AiTaskPayload, TaskAnswer, TaskAnswer>('plotvane:ai-generate', 'AI 调用失败'),
  /** One call of the model with a prompt that a browser's page has prepared. `status` is that of the cloud's refusal. */
  askWritingModel: request<
    PreparedPrompt,
    { result: AiGenerationResult; meta: AiRunRecord },
    { status: number; retryAfterMs: number }
  >('plotvane:ai-ask-model', 'AI 调用失败'),
  /** Takes the task's `clientTaskId`, or a job's request id. */
  cancelAiTask: request<string>('plotvane:ai-cancel', '未找到对应的运行中任务'),
  /** Answers before the stream's first event. */
  startAiStream: request<AiTaskPayload, StreamStarted>('plotvane:ai-stream-start', 'AI 调用失败'),
  startAiAgentStream: request<AiTaskPayload, StreamStarted>('plotvane:ai-agent-stream-start', 'AI 调用失败'),
  /** Answers once nothing of the stream runs any more. Only a browser's page may stop one that has already ended. */
  stopAiStream: request<{ streamId: string; reason?: string }, { result: { settled: true; alreadySettled?: boolean } }>(
    'plotvane:ai-stream-stop',
    '停止生成失败',
  ),
  /** The author's word on a script that a conversation wants to run. */
  answerSkillScript: request<{ approvalId: string; isAllowed: boolean }>('plotvane:ai-skill-script', '脚本没有运行'),
  spiralBootstrap: request<SpiralBootstrapInput, { result: SpiralBootstrapResult }>(
    'plotvane:ai-spiral-bootstrap',
    '螺旋生成失败',
  ),
  /** Reaches the spiral that was started last. */
  cancelSpiralBootstrap: request('plotvane:ai-spiral-cancel', '取消螺旋生成失败'),
  /** A browser is told how many models the account has. */
  testAiConnection: request<
    AiSettingsInput,
    { result: { provider: string; model: string } | { connected: true; count: number } }
  >('plotvane:ai-test-connection', '模型连接测试失败'),
  /** The writing models of the account, whatever the settings name. */
  fetchModels: request<AiSettingsInput, { result: ModelListEntry[] }>('plotvane:ai-fetch-models', '获取模型列表失败'),
  fetchImageModels: request<AiSettingsInput, { result: ModelListEntry[] }>(
    'plotvane:ai-fetch-image-models',
    '获取图片模型列表失败',
  ),
  /** `refused`: the cloud itself has said that there will be no image. */
  generateImage: request<GenerateImageRequest, { result: GeneratedImageResult }, { refused: boolean }>(
    'plotvane:ai-generate-image',
    '图片生成失败',
  ),
  saveScreenplayArtifact: request<NewScreenplayArtifact | ScreenplayArtifactVersion, { result: ScreenplayArtifact }>(
    'plotvane:screenplay-artifact-save',
    '保存剧本产物失败',
  ),
}

export const aiEvents = {
  /** Goes to the window that asked for the image. */
  onImageTaskAccepted: hostEvent<AcceptedImageTask>('plotvane:image-task-accepted'),
  /** Goes to the window that started the stream. */
  onAiStreamEvent: hostEvent<AiStreamEvent>('plotvane:ai-stream-event'),
  /** Goes to the window that started the spiral. */
  onSpiralProgress: hostEvent<SpiralProgressEvent>('plotvane:ai-spiral-progress'),
  /** Goes to every window. A run with media comes a second time, under the same id, once they are archived. */
  onAiRunEvent: hostEvent<AiRunEvent>('plotvane:ai-run-event'),
  /** Goes to every window, for each request that another line answers than the one that it was meant for. */
  onWritingLineReplaced: hostEvent<ReplacedWritingLine>('plotvane:writing-line-replaced'),
}
