// Gives each production unit of a storyboard its emotion, and says how to act it.
import { extractJsonObject } from '@shared/ai/extract-json'
import type { AiTaskHandler, PromptInput } from '@shared/ai/handler'
import { blocks, JSON_ONLY, lines, numbered } from '@shared/ai/prompt-layout'
import { textsUnder } from '@shared/ai/reply-checks'
import { isStoryboardEmotionBatch, validateStoryboardEmotionAnalysis } from '@shared/storyboard/emotions/analysis'
import { STORYBOARD_EMOTION_CATALOG, STORYBOARD_EMOTION_CATALOG_VERSION } from '@shared/storyboard/emotions/catalog'
import { asList, asRecord, nowIso, pickFields, scalarText, scalarTextList, textFields } from '@shared/values'
import { getStructuredTaskSchema } from '../task-schemas'

const TASK = 'short-drama-storyboard-emotion'

const RULES = lines(
  `你是短剧分镜的情绪分析器，不输出任何给用户阅读的分镜正文。${JSON_ONLY}`,
  numbered(
    '每个生产单元返回一条分析，unitId 照抄。情绪 ID 只能从给定目录中选择，primaryEmotionLabel 写该 ID 在目录中的名称。',
    '每个单元只有一个主导情绪，至多再有一个从中透出来的次要情绪；没有就把 secondaryEmotionId 留空。',
    'intensity：L1 几乎不外露，L2 看得出但收得住，L3 明显外放，L4 失去控制。dominantTrack 选最先让观众看出这份情绪的一处。',
    'durationSec 取单元给出的秒数，没有给出就写 null。transitions 只记情绪真正转折的时刻，atSec 从单元开头算起，不超过 durationSec；cue 写触发转折的那句话或那个动作。没有转折就返回空列表。',
    'evidence 摘录单元中的原句，confidence 取 0 到 1。找不到依据时选最接近的情绪，并把 confidence 写 0，或加上 "status":"manual"。',
    'whiteLanguageDirective 用大白话按先后写出视频模型能直接执行的动作，不得出现情绪 ID、L1–L4 强度代码、肌肉名称、证据或内部推理。forbiddenItems 写这一段不该出现的演法。',
  ),
)

const REPLY_TEMPLATE = {
  schemaVersion: 1,
  analyses: [
    {
      unitId: '',
      primaryEmotionId: '',
      primaryEmotionLabel: '',
      secondaryEmotionId: '',
      intensity: 'L1|L2|L3|L4',
      dominantTrack: 'gaze|breath|face|body|voice',
      durationSec: null,
      transitions: [{ atSec: 0, toEmotionId: '', cue: '' }],
      evidence: [],
      confidence: 0,
      whiteLanguageDirective: '',
      forbiddenItems: [],
    },
  ],
}

function buildPrompt({ context, capabilityPreamble }: PromptInput<typeof TASK>) {
  const catalog = pickFields(STORYBOARD_EMOTION_CATALOG, 'id', 'label', 'category', 'fiveTrackCue', 'detailedDirective')
  const material = lines(
    capabilityPreamble.user,
    `目录版本：${STORYBOARD_EMOTION_CATALOG_VERSION}`,
    `目录：${JSON.stringify(catalog)}`,
    `生产单元：${JSON.stringify(asList(context.units))}`,
  )
  return {
    system: lines(capabilityPreamble.system, RULES),
    user: blocks(material, `返回：${JSON.stringify(REPLY_TEMPLATE)}`),
    form: REPLY_TEMPLATE,
  }
}

function readAnalysis(value: unknown) {
  const item = asRecord(value)
  const orPending = (name: string) => scalarText(item[name]) || 'pending'
  const secondaryEmotionId = scalarText(item.secondaryEmotionId)
  return validateStoryboardEmotionAnalysis({
    schemaVersion: 1,
    projectId: orPending('projectId'),
    chapterId: orPending('chapterId'),
    documentId: orPending('documentId'),
    unitId: scalarText(item.unitId),
    sourceHash: orPending('sourceHash'),
    unitHash: orPending('unitHash'),
    catalogVersion: STORYBOARD_EMOTION_CATALOG_VERSION,
    status: item.status === 'manual' ? 'manual' : 'ready',
    ...textFields(item, 'primaryEmotionId', 'primaryEmotionLabel'),
    ...(secondaryEmotionId && { secondaryEmotionId }),
    intensity: item.intensity,
    dominantTrack: item.dominantTrack,
    durationSec: item.durationSec === undefined || item.durationSec === null ? null : Number(item.durationSec),
    transitions: asList(item.transitions),
    evidence: scalarTextList(item.evidence),
    confidence: Number(item.confidence ?? 0),
    whiteLanguageDirective: scalarText(item.whiteLanguageDirective),
    forbiddenItems: scalarTextList(item.forbiddenItems),
    modelKey: 'task-output',
    analyzedAt: nowIso(),
  })
}

export const storyboardEmotionHandler: AiTaskHandler<typeof TASK> = {
  name: TASK,
  outputType: 'json',
  maxSkills: 0,
  defaultCapabilities: ['settings', 'chapters', 'analysis', 'project-skills'],
  resolveStructuredSchema: () => getStructuredTaskSchema(TASK),
  buildPrompt,
  normalize: (reply) => ({ schemaVersion: 1, analyses: asList(extractJsonObject(reply).analyses).map(readAnalysis) }),
  texts: textsUnder('whiteLanguageDirective'),
  validate: isStoryboardEmotionBatch,
}
