// The lines of the runtime configuration as targets that can be called.
import { asList, asRecord, recordList, trimmedText, type UnknownRecord, uniqueBy } from '@shared/values'
import { firstText } from '../answer'
import type { DesktopRuntimeConfig } from './config'

const DEFAULT_RUNTIME_IMAGE_MODEL = 'gpt-image-2'
const FALLBACK_LINE_ID = 'line1'
const FALLBACK_MODELS = ['gpt-image-2-vip', 'gpt-image-2']
const RESPONSES_ENDPOINT = /(?:^|\/)responses\/?(?:\?|$)/i
const EDITS_ENDPOINT = /((?:^|\/)images\/)edits(?=\/?(?:\?|$))/i

type RuntimeLine = UnknownRecord

export interface RuntimeImageTarget {
  lineId: string
  lineName: string
  baseUrl: string
  apiKey: string
  /** The name that the provider expects. */
  model: string
  /** The configuration's name for it. */
  modelId: string
  textModel: string
  /** Never called; it only tells targets apart. */
  createEndpoint: string
  editEndpoint: string
  source: 'imageLineConfig' | 'imageLineConfig.pool' | 'configuredFallback' | 'textLineConfig.emergency'
  protocol: string
  requestFormat: string
}

const linesOf = (config: DesktopRuntimeConfig) => recordList(asRecord(config.soraLineState).lines)
const modelOf = (line: RuntimeLine, kind: 'text' | 'image') => trimmedText(asRecord(line.models)[kind])
const metaOf = (line: RuntimeLine, kind: 'text' | 'image') => asRecord(asRecord(line.modelMeta)[kind])
const runtimeLineIdMatches = (line: RuntimeLine, id: string) => trimmedText(line.id).toLowerCase() === id.toLowerCase()

function selectedLineId(selection: unknown): string {
  const { enabled, lineId } = asRecord(selection)
  return enabled ? trimmedText(lineId) : ''
}

function lineFacts(line: RuntimeLine, meta: UnknownRecord = {}) {
  return {
    lineId: trimmedText(line.id),
    lineName: firstText(line.name, line.id),
    baseUrl: trimmedText(line.baseUrl),
    apiKey: firstText(meta.apiKey, ...asList(line.keys)),
    textModel: modelOf(line, 'text'),
    protocol: firstText(meta.protocol, line.protocol),
  }
}

/** A pool may name a model by the provider's name for it. */
function runtimeImageMetaForModel(line: RuntimeLine, id: string): [modelId: string, meta: UnknownRecord] {
  const entries = Object.entries(metaOf(line, 'image'))
  const [key, meta] = entries.find(([name]) => name === id) ??
    entries.find(([, value]) => trimmedText(asRecord(value).providerModel) === id) ?? [id, {}]
  return [key.trim() || id, asRecord(meta)]
}

function endpointsOf(meta: UnknownRecord, textModel: string) {
  const edit = trimmedText(meta.editEndpoint)
  const create = firstText(meta.createEndpoint, meta.endpoint)
  const requestFormat = trimmedText(meta.requestFormat) || 'images'
  if (requestFormat === 'responses') {
    if (!textModel || ![edit, create].some((endpoint) => RESPONSES_ENDPOINT.test(endpoint))) return undefined
    return { requestFormat, editEndpoint: edit || create, createEndpoint: create || edit }
  }
  if (!EDITS_ENDPOINT.test(edit)) return undefined
  return { requestFormat, editEndpoint: edit, createEndpoint: create || edit.replace(EDITS_ENDPOINT, '$1generations') }
}

function runtimeImageTargetFromModel(
  line: RuntimeLine,
  id: string,
  source: RuntimeImageTarget['source'],
): RuntimeImageTarget | undefined {
  const [modelId, meta] = runtimeImageMetaForModel(line, id)
  const facts = lineFacts(line, meta)
  const endpoints = endpointsOf(meta, facts.textModel)
  if (!id || !endpoints || !facts.apiKey || !facts.baseUrl) return undefined
  return { ...facts, ...endpoints, model: firstText(meta.providerModel, id), modelId, source }
}

function targetsOfLine(line: RuntimeLine): RuntimeImageTarget[] {
  const pool = asList(asRecord(line.modelPool).image)
  return [
    runtimeImageTargetFromModel(line, modelOf(line, 'image'), 'imageLineConfig'),
    ...pool.map((id) => runtimeImageTargetFromModel(line, trimmedText(id), 'imageLineConfig.pool')),
  ].filter((target) => target !== undefined)
}

function configuredGrsaiImageFallbacks(lines: RuntimeLine[], baseUrl: string): RuntimeImageTarget[] {
  const line = lines.findLast((candidate) => runtimeLineIdMatches(candidate, FALLBACK_LINE_ID))
  if (!line?.enabled || !baseUrl) return []
  const facts = lineFacts(line)
  return (facts.apiKey ? FALLBACK_MODELS : []).map((model) => ({
    ...facts,
    lineName: firstText(line.name, '线路一'),
    baseUrl,
    model,
    modelId: model,
    textModel: '',
    createEndpoint: '/v1/images/generations',
    editEndpoint: '/v1/images/edits',
    source: 'configuredFallback',
    protocol: facts.protocol || 'grsai',
    requestFormat: 'images',
  }))
}

function identityOf({ lineId, modelId, baseUrl, createEndpoint, editEndpoint, requestFormat }: RuntimeImageTarget) {
  return [lineId, modelId, baseUrl, createEndpoint, editEndpoint, requestFormat].join('\0')
}

/** In the order of trying: the image line's model, its pool, then the two fixed fallbacks. */
export function resolveRuntimeImageTargets(config: DesktopRuntimeConfig, fallbackBaseUrl = ''): RuntimeImageTarget[] {
  const lines = linesOf(config)
  const lineId = selectedLineId(config.imageLineConfig)
  const imageLines = lines.filter((line) => lineId && line.enabled && runtimeLineIdMatches(line, lineId))
  const fallbacks = configuredGrsaiImageFallbacks(lines, fallbackBaseUrl)
  return uniqueBy([...imageLines.flatMap(targetsOfLine), ...fallbacks], identityOf)
}

/** The last resort: the default text line with its image tool. */
export function resolveSelectedResponsesImageTarget(config: DesktopRuntimeConfig): RuntimeImageTarget {
  const lineId = selectedLineId(config.textLineConfig)
  if (!lineId) throw new Error('当前未启用默认 GPT 文字线路')
  const line = linesOf(config).find(({ enabled, id }) => enabled && trimmedText(id) === lineId)
  if (!line) throw new Error(`未找到默认 GPT 线路: ${lineId}`)
  const textModel = modelOf(line, 'text')
  if (!textModel) throw new Error('默认 GPT 线路未配置文字模型')
  const meta = asRecord(metaOf(line, 'text')[textModel])
  const endpoint = firstText(meta.endpoint, '/v1/responses')
  if (!RESPONSES_ENDPOINT.test(endpoint)) throw new Error(`默认 GPT 线路不是 responses: ${endpoint}`)
  const facts = lineFacts(line, meta)
  if (!facts.apiKey || !facts.baseUrl) throw new Error('默认 GPT 线路未配置可用地址或 key')
  return {
    ...facts,
    model: DEFAULT_RUNTIME_IMAGE_MODEL,
    modelId: DEFAULT_RUNTIME_IMAGE_MODEL,
    createEndpoint: endpoint,
    editEndpoint: endpoint,
    source: 'textLineConfig.emergency',
    protocol: facts.protocol || 'responses',
    requestFormat: 'responses',
  }
}

/** What may be kept with a result: neither key nor base address. */
export function runtimeTargetDiagnostics(target: RuntimeImageTarget) {
  const { lineId, lineName, modelId, model, textModel, createEndpoint, editEndpoint, source, requestFormat } = target
  return { lineId, lineName, modelId, model, textModel, createEndpoint, editEndpoint, source, requestFormat }
}
