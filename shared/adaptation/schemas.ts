import { text, textFields, texts } from '@shared/ai/schema-fields'
import { z } from 'zod'
import { PERSONAL_TEXTS } from './characters'
import { ADAPTATION_CARD_FUNCTIONS } from './run-types'

const number = z.number()
const evidenceRefs = z.array(z.object({ chapterId: text, chapterNumber: number, reason: text }))
const ranges = {
  sourceChapterStart: number,
  sourceChapterEnd: number,
  targetEpisodeStart: number,
  targetEpisodeEnd: number,
}

const leadCandidate = z.object({
  ...textFields('id', 'name'),
  role: z.enum(['male-lead', 'female-lead', 'dual-lead', 'other']),
  confidence: number,
  reason: text,
  evidenceRefs,
})

const stage = z.object({
  id: text,
  index: number,
  title: text,
  ...ranges,
  ...textFields('startState', 'endState', 'goal', 'obstacle', 'personality', 'emotionalNeed'),
  ...textFields('turningPoint', 'stagePayoff', 'transitionHook'),
  protagonistEvents: texts,
  evidenceRefs: texts,
})

const plotCard = z.object({
  ...textFields('id', 'stageId', 'title', 'synopsis'),
  storyBeats: texts,
  function: z.enum(ADAPTATION_CARD_FUNCTIONS),
  ...ranges,
  sourceRefs: evidenceRefs,
  participatingCharacterIds: texts,
  ...textFields('protagonistAction', 'conflict', 'result', 'emotionalEffect'),
  dependencies: texts,
  dependentCards: texts,
  mergeCandidates: texts,
})

const character = z.object({
  ...textFields('id', 'name'),
  aliases: texts,
  ...textFields(...PERSONAL_TEXTS),
  relationshipIds: texts,
  stageIds: texts,
  firstAppearanceChapter: number,
  lastAppearanceChapter: number,
  evidenceRefs,
  mergeCandidates: texts,
  mergeConfidence: number,
  ...textFields(
    'mergeReason',
    'dramaticFunction',
    'protagonistImpact',
    'participationSummary',
    'mergePlan',
    'mergeRisk',
  ),
})

const relationship = z.object({
  ...textFields('id', 'fromCharacterId', 'toCharacterId', 'type', 'description'),
  intensity: number,
  stageIds: texts,
  evidenceRefs,
})

const toneProfile = z.object({
  ...textFields('coreTone', 'genrePromise', 'audiencePromise'),
  emotionalPalette: texts,
  ...textFields('narrativeVoice', 'pacing', 'conflictTemperature', 'dialogueStyle'),
  humorLevel: number,
  romanceLevel: number,
  darknessLevel: number,
  mustKeepRules: texts,
  avoidRules: texts,
  deviationWarnings: texts,
  evidenceRefs,
})

const bookUnderstanding = z.object({
  wholeBookSummary: text,
  majorStoryLines: texts,
  keyTurningPoints: texts,
  ...textFields('protagonistArc', 'coverageNote'),
  evidenceRefs,
})

export const leadIdentifySchema = z.object({ candidates: z.array(leadCandidate) })
export const stageMapSchema = z.object({
  stages: z.array(stage),
  toneProfile: toneProfile.nullish(),
  bookUnderstanding: bookUnderstanding.nullish(),
})
export const plotCardsSchema = z.object({ cards: z.array(plotCard) })
export const characterBibleSchema = z.object({ characters: z.array(character), relationships: z.array(relationship) })

export const referenceStyleAnalysisSchema = z.object({
  ...textFields(
    'overview',
    'sentenceStyle',
    'dialogueRatio',
    'pacingControl',
    'emotionExpression',
    'narrativePerspective',
  ),
  styleRules: texts,
  ...textFields('plotOutline', 'reusableStylePrompt'),
  avoidRules: texts,
})
