// The tone of a whole book, and what is remembered of it in later passes.
import { asRecord, choice, clampedNumber, isRecord, scalarText, scalarTextList, textFields } from '../values'
import { completeEvidenceRefs } from './draft-values'
import { ADAPTATION_ITEM_STATUSES, type AdaptationBookUnderstanding, type AdaptationToneProfile } from './run-types'
import { ordinal } from './stages'

const level = (value: unknown) => clampedNumber(value, 0, 100, 0)

export function normalizeToneProfile(value: unknown): AdaptationToneProfile | undefined {
  if (!isRecord(value)) return undefined
  return {
    ...textFields(value, 'coreTone', 'genrePromise', 'audiencePromise'),
    emotionalPalette: scalarTextList(value.emotionalPalette),
    ...textFields(value, 'narrativeVoice', 'pacing', 'conflictTemperature', 'dialogueStyle'),
    humorLevel: level(value.humorLevel),
    romanceLevel: level(value.romanceLevel),
    darknessLevel: level(value.darknessLevel),
    mustKeepRules: scalarTextList(value.mustKeepRules),
    avoidRules: scalarTextList(value.avoidRules),
    deviationWarnings: scalarTextList(value.deviationWarnings),
    evidenceRefs: completeEvidenceRefs(value.evidenceRefs),
    userNote: scalarText(value.userNote),
    version: ordinal(value.version),
    status: choice(value.status, ADAPTATION_ITEM_STATUSES, 'candidate'),
  }
}

/** As a model has answered it. What the author adds is not counted. */
export function answeredToneProfile(value: unknown): AdaptationToneProfile | undefined {
  const tone = normalizeToneProfile(value)
  return (
    tone && {
      ...tone,
      emotionalPalette: tone.emotionalPalette.slice(0, 8),
      mustKeepRules: tone.mustKeepRules.slice(0, 8),
      avoidRules: tone.avoidRules.slice(0, 8),
      deviationWarnings: tone.deviationWarnings.slice(0, 6),
    }
  )
}

/** Nothing when the value neither sums the book up nor proves anything of it. */
export function normalizeBookUnderstanding(value: unknown): AdaptationBookUnderstanding | undefined {
  const book = asRecord(value)
  const wholeBookSummary = scalarText(book.wholeBookSummary)
  const evidenceRefs = completeEvidenceRefs(book.evidenceRefs)
  if (!wholeBookSummary && evidenceRefs.length === 0) return undefined
  return {
    wholeBookSummary,
    majorStoryLines: scalarTextList(book.majorStoryLines, 8),
    keyTurningPoints: scalarTextList(book.keyTurningPoints, 12),
    ...textFields(book, 'protagonistArc', 'coverageNote'),
    evidenceRefs,
    version: ordinal(book.version),
    status: choice(book.status, ADAPTATION_ITEM_STATUSES, 'candidate'),
    userNote: scalarText(book.userNote),
  }
}

/** What a fusion project is told of the tone. */
export function toneInstruction(tone?: AdaptationToneProfile | null): string {
  if (!tone) return '尚未提取全书基调；生成时以用户当前项目要求和已确认素材为准。'
  return [
    '【全书改编基调约束】',
    `总体气质：${tone.coreTone}`,
    `类型承诺：${tone.genrePromise}`,
    `观众情绪承诺：${tone.audiencePromise}`,
    `情绪色盘：${tone.emotionalPalette.join('、')}`,
    `叙事声音：${tone.narrativeVoice}`,
    `节奏：${tone.pacing}`,
    `冲突温度：${tone.conflictTemperature}`,
    `对白方式：${tone.dialogueStyle}`,
    `必须遵守：${tone.mustKeepRules.join('；')}`,
    `避免跑偏：${tone.avoidRules.join('；')}`,
    `偏离预警：${tone.deviationWarnings.join('；')}`,
    '每一集动笔前先核对是否仍符合以上基调；素材与基调冲突时，保留素材在主线中的作用，调整它的表达方式，不得悄悄换成另一种类型。',
  ].join('\n')
}
