// The AI service over a scripted model, for tests of the runner and of task handlers.

import { createMemoryChannels } from '@main/channels/memory-channels'
import type { KnowledgePort } from '@main/ports/knowledge'
import type { ModelPort } from '@main/ports/model'
import type { SkillsPort } from '@main/ports/skills'
import { resolveAssetExtractionPolicy, resolveShortDramaReviewReasoningEffort } from '@shared/ai/call-policy'
import type { AiGenerationResult, ReasoningEffort, StreamHandlers } from '@shared/ai/generation'
import type { AiTaskHandler } from '@shared/ai/handler'
import { resolveMaxTokens } from '@shared/ai/output-caps'
import { normalizeSettings, validateSettings } from '@shared/ai/settings'
import type { AgentRunParams } from '@shared/ai/tools'
import type { AiStreamEvent, AiTaskPayload, PromptPair } from '@shared/ai/types'
import type { AiRunRecord, KnowledgeDocumentDraft } from '@shared/knowledge/types'
import { trimmedText } from '@shared/values'
import { waitUntil } from '@tests/waits'
import { vi } from 'vitest'
import { type AiServiceOptions, createAiService } from './service'
import { createTaskRegistry } from './tasks/registry'

export interface ModelRequest extends PromptPair {
  maxTokens?: number
  effort?: ReasoningEffort
  signal?: AbortSignal
  stream?: StreamHandlers
  agent?: AgentRunParams
}

/** A text is streamed character by character; a function plays the model itself. */
export type ScriptedReply = string | AiGenerationResult | Error | ((request: ModelRequest) => Promise<string>)

const ignore = () => {}

export function createScriptedModel(replies: ScriptedReply[], requests: ModelRequest[]): ModelPort {
  async function answer(request: ModelRequest): Promise<AiGenerationResult> {
    requests.push(request)
    const reply = replies.shift() ?? new Error('The script has no further reply')
    if (reply instanceof Error) throw reply
    if (typeof reply === 'object') return reply
    if (typeof reply === 'string') for (const character of reply) request.stream?.onTextDelta(character)
    const text = typeof reply === 'string' ? reply : await reply(request)
    return { text, usage: { totalTokens: 10 }, finishReason: 'stop' }
  }
  return {
    log: {
      logPrompt: ignore,
      logSelection: ignore,
      logResponse: ignore,
      logError: ignore,
      logAiStreamLifecycle: ignore,
    },
    prepareAiTaskModelRuntime: async () => {},
    testAiConnection: async () => ({ provider: 'scripted', model: 'scripted' }),
    fetchModels: async () => [],
    fetchImageModels: async () => [],
    normalizeSettings: (settings) => normalizeSettings(settings, 'http://127.0.0.1'),
    validateSettings,
    resolveMaxTokens,
    resolveAssetExtractionPolicy,
    resolveShortDramaReviewReasoningEffort,
    aiGenerateTextWithUsage: (_settings, prompt, maxTokens, signal, options) =>
      answer({ ...prompt, maxTokens, signal, effort: options?.deepSeekReasoningEffort }),
    aiStreamTextWithUsage: (_settings, prompt, stream, signal, maxTokens, effort) =>
      answer({ ...prompt, stream, signal, maxTokens, effort }),
    aiStreamObjectWithUsage: (_settings, prompt, stream, signal, _schema, maxTokens, effort) =>
      answer({ ...prompt, stream, signal, maxTokens, effort }),
    async runAgent(agent) {
      const { systemPrompt: system, userPrompt: user, handlers: stream, maxTokens, ctx } = agent
      const { text, ...ending } = await answer({ system, user, stream, maxTokens, signal: ctx.signal, agent })
      agent.onUsage?.(ending.usage)
      return { ...ending, finalText: text, toolCalls: [], iterations: 1, streamCompleted: true }
    },
  }
}

function createEmptyKnowledge(): KnowledgePort {
  return {
    retrieveKnowledgeContext: () => ({ usedKnowledge: [] }),
    enrichTaskContextForGeneration: async () => {},
    mergeSkillReferenceKnowledge: (used) => used,
    createDocumentCollector() {
      const documents: KnowledgeDocumentDraft[] = []
      return { documents, collectDocument: (document) => void documents.push(document) }
    },
    untilHeld: async () => {},
    runPostGenerationPipeline: vi.fn(async () => {}),
    runSemanticIndexPipeline: vi.fn(async () => {}),
    readStoryState: vi.fn(),
    withdrawChapterState: vi.fn(),
    backfillProjectStateFromChapters: vi.fn(),
  }
}

/** Each block is its name in brackets, so that a test sees which blocks a prompt has. */
function createMarkerSkills(): SkillsPort {
  return {
    resolveTaskSkills: async ({ context }) => ({
      projectId: trimmedText(context.projectId),
      skills: [],
    }),
    buildPromptInput: ({ context }, skills, knowledgeContext) => ({
      context,
      skills,
      knowledgeContext,
      capabilityPreamble: { system: '[preamble]', user: '[preamble]' },
      skillsBlock: '',
      knowledgeBlock: '',
    }),
    requiredSkillIds: (request) => request.skillExecutionPolicy?.requiredSkillIds ?? [],
    assertRequiredSkillsAvailable: ignore,
    assertRequiredSkillsLoaded: vi.fn(),
    buildRequiredSkillRules: (request) => (request.skillExecutionPolicy ? '[load-rules]' : ''),
    hasStoryboardSelectedReferences: () => false,
    buildRequiredSkillAuthorityBlock: async () => '[authority]',
    buildDraftSkillPreloadBlock: () => ({ block: '[preload]' }),
    buildSkillIndex: () => '[index]',
    buildSkillUsageHint: async () => '',
    collectActuallyUsedSkillIds: (_all, preloaded) => preloaded,
    collectSkillKnowledgeIds: (_all, preloaded) => preloaded,
    recordSkillUsage: async () => {},
  }
}

export function aTaskRequest(task: AiTaskPayload['task'], more: Partial<AiTaskPayload> = {}): AiTaskPayload {
  const settings = { model: 'test-model' }
  return { task, settings, ...more, context: { projectId: 'p1', ...more.context } }
}

export function startTestAi(
  handlers: AiTaskHandler[],
  replies: ScriptedReply[],
  overrides: Partial<AiServiceOptions> = {},
) {
  const channels = createMemoryChannels()
  const requests: ModelRequest[] = []
  const runs: AiRunRecord[] = []
  const options: AiServiceOptions = {
    channels,
    model: createScriptedModel([...replies], requests),
    knowledge: createEmptyKnowledge(),
    skills: createMarkerSkills(),
    getTaskHandler: createTaskRegistry(handlers),
    toolGroups: [],
    withBillingProject: (_projectId, action) => action(),
    storeAiRun: (_projectId, run) => void runs.push(run),
    archiveRunOutput: async (output) => output,
    createScreenplayArtifact: vi.fn(),
    createScreenplayArtifactVersion: vi.fn(),
    ...overrides,
  }
  const streamEvents = (): AiStreamEvent[] => channels.events('onAiStreamEvent')

  async function startStream(request: AiTaskPayload, member: 'startAiStream' | 'startAiAgentStream' = 'startAiStream') {
    const answer = await channels.invoke(member, request)
    if (!answer.success) throw new Error(answer.error)
    return answer.result.streamId
  }

  /** The event with which the work of the latest stream ends: the one that carries its record. */
  const streamEnd = () => waitUntil(() => streamEvents().findLast((event) => 'meta' in event))

  const { knowledge, skills } = options
  return {
    service: createAiService(options),
    channels,
    knowledge,
    skills,
    requests,
    runs,
    streamEvents,
    startStream,
    streamEnd,
  }
}
