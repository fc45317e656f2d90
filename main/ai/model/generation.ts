import { UNUSABLE_ANSWER } from '@shared/ai/fate'
import type {
  AiGenerationOptions,
  AiGenerationResult,
  ReasoningEffort,
  StreamHandlers,
  StructuredSchema,
} from '@shared/ai/generation'
import { FilteredReplyError, ReasoningOnlyOutputError, UnusableReplyError } from '@shared/ai/reasoning-only'
import type { AiTaskSettings, PromptPair } from '@shared/ai/types'
import { asList, asRecord, asText, trimmedList } from '@shared/values'
import { defaultSettingsMiddleware, generateText, wrapLanguageModel } from 'ai'
import { fromKitError } from './kit-errors'
import { toAiRunUsage } from './kit-usage'
import {
  buildSystemPrompt,
  providerSupportsNativeStructuredOutput,
  resolveCallSettings,
  shouldStreamGeneration,
} from './line-rules'
import type { CreateModel, Model } from './providers'
import { findReasoningField } from './reasoning-fetch'
import { recoverSchemaValidatedReasoningOutput, toValidatedJson, withoutUnopenedThoughts } from './reasoning-recovery'
import { streamCall } from './stream-call'
import { toStrictJsonSchema } from './strict-schema'

interface ImageInput {
  system: string
  text: string
  imageDataUrls: string[]
}

type Call = ReturnType<typeof describeCall> & { model: Model }

function describeCall(
  settings: AiTaskSettings,
  prompt: PromptPair,
  cap?: number,
  signal?: AbortSignal,
  retries?: number,
) {
  return {
    ...resolveCallSettings(settings, cap, retries),
    system: buildSystemPrompt(settings, prompt.system),
    prompt: prompt.user,
    abortSignal: signal,
  }
}

/** The model, asked to answer in the form of the schema. */
function boundToSchema(model: Model, schema?: StructuredSchema): Model {
  if (!schema) return model
  const responseFormat = { type: 'json', schema: toStrictJsonSchema(schema) } as const
  return wrapLanguageModel({ model, middleware: defaultSettingsMiddleware({ settings: { responseFormat } }) })
}

async function wholeCall(request: Parameters<typeof generateText>[0]) {
  try {
    return await generateText(request)
  } catch (error) {
    request.abortSignal?.throwIfAborted()
    throw fromKitError(error)
  }
}

async function generateStreamed(call: Call, handlers: Partial<StreamHandlers> = {}): Promise<AiGenerationResult> {
  const { text, usage, finishReason, streamCompleted } = await streamCall(call, handlers)
  // Half a reply would be salvaged and stored as a whole one. Usage comes last, so it too shows a proper end.
  if (text && !streamCompleted && !usage) throw new Error('模型的回答还没结束，连接就关闭了，请重试。')
  return { text, usage, finishReason }
}

async function generateInOnePiece(call: Call, options: AiGenerationOptions): Promise<AiGenerationResult> {
  const { text, reasoningText, response, usage, finishReason, rawFinishReason } = await wholeCall(call)
  const result = { text: withoutUnopenedThoughts(text), usage: toAiRunUsage(usage), finishReason, rawFinishReason }
  if (result.text.trim()) return result
  if (finishReason === 'content-filter') throw new FilteredReplyError(result.usage)

  const reasoning = reasoningText || readChatReasoning(response.body)
  const recovered =
    options.allowReasoningOutputRecovery !== false && recoverSchemaValidatedReasoningOutput(reasoning, options.schema)
  if (!recovered) throw new ReasoningOnlyOutputError(result.usage)
  console.warn('[ai] recovered schema-valid structured output from a reasoning-only response')
  return { ...result, text: recovered }
}

function readChatReasoning(body: unknown): string {
  const message = asRecord(asRecord(asList(asRecord(body).choices)[0]).message)
  const field = findReasoningField(message)
  return field ? asText(message[field]) : ''
}

/** The reply as its validated object. One that was cut at the limit is no error: the caller salvages its text. */
function asStructured(reply: AiGenerationResult, schema: StructuredSchema): AiGenerationResult | undefined {
  if (reply.finishReason === 'length') return { ...reply, rawFinishReason: 'length' }
  const text = toValidatedJson(reply.text, schema)
  return text ? { ...reply, text, rawFinishReason: undefined } : undefined
}

export function createGeneration(createModel: CreateModel) {
  async function aiGenerateTextWithUsage(
    settings: AiTaskSettings,
    prompt: PromptPair,
    maxTokens?: number,
    signal?: AbortSignal,
    options: AiGenerationOptions = {},
  ): Promise<AiGenerationResult> {
    const { schema, deepSeekReasoningEffort: effort, deepSeekResponsesJsonSchema, maxRetries } = options
    const strictSchema = schema && deepSeekResponsesJsonSchema ? toStrictJsonSchema(schema) : undefined
    const nativeSchema = providerSupportsNativeStructuredOutput(settings) ? schema : undefined
    const model = boundToSchema(createModel(settings, { effort, strictSchema }), nativeSchema)
    const call = { ...describeCall(settings, prompt, maxTokens, signal, maxRetries), model }

    const streams = shouldStreamGeneration(settings, options)
    const reply = await (streams ? generateStreamed(call) : generateInOnePiece(call, options))
    if (!nativeSchema) return reply
    const structured = asStructured(reply, nativeSchema)
    if (!structured) throw new UnusableReplyError(UNUSABLE_ANSWER, reply.usage)
    return structured
  }

  /** Without a schema, or on a line that takes none, this is a plain text stream. */
  async function aiStreamObjectWithUsage(
    settings: AiTaskSettings,
    prompt: PromptPair,
    handlers: StreamHandlers,
    signal: AbortSignal | undefined,
    schema: StructuredSchema | undefined,
    maxTokens?: number,
    effort?: ReasoningEffort,
    maxRetries?: number,
  ): Promise<AiGenerationResult> {
    const nativeSchema = providerSupportsNativeStructuredOutput(settings) ? schema : undefined
    const onReasoning = (delta: string) => handlers.onReasoningDelta?.(delta)
    const model = boundToSchema(createModel(settings, { onReasoning, effort }), nativeSchema)
    const call = { ...describeCall(settings, prompt, maxTokens, signal, maxRetries), model }
    const reply = await generateStreamed(call, handlers)
    return (nativeSchema && asStructured(reply, nativeSchema)) ?? reply
  }

  function aiStreamTextWithUsage(
    settings: AiTaskSettings,
    prompt: PromptPair,
    handlers: StreamHandlers,
    signal?: AbortSignal,
    maxTokens?: number,
    effort?: ReasoningEffort,
    maxRetries?: number,
  ): Promise<AiGenerationResult> {
    return aiStreamObjectWithUsage(settings, prompt, handlers, signal, undefined, maxTokens, effort, maxRetries)
  }

  /** The reply's text alone. The caller judges a blank one. */
  async function aiGenerateText(
    settings: AiTaskSettings,
    prompt: PromptPair,
    maxTokens?: number,
    signal?: AbortSignal,
  ) {
    const call = { ...describeCall(settings, prompt, maxTokens, signal), model: createModel(settings) }
    return (await (shouldStreamGeneration(settings, {}) ? generateStreamed(call) : wholeCall(call))).text
  }

  async function aiGenerateTextFromImages(
    settings: AiTaskSettings,
    input: ImageInput,
    maxTokens: number,
    signal?: AbortSignal,
  ) {
    const images = trimmedList(input.imageDataUrls).map((image) => ({ type: 'image', image }) as const)
    if (images.length === 0) throw new Error('至少需要一张图片才能进行视觉分析')
    const reply = await wholeCall({
      ...resolveCallSettings(settings, maxTokens),
      model: createModel(settings),
      system: buildSystemPrompt(settings, input.system),
      messages: [{ role: 'user', content: [{ type: 'text', text: input.text }, ...images] }],
      abortSignal: signal,
    })
    return reply.text
  }

  return {
    aiGenerateTextWithUsage,
    aiStreamTextWithUsage,
    aiStreamObjectWithUsage,
    aiGenerateText,
    aiGenerateTextFromImages,
  }
}
