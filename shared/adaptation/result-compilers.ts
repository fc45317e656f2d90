// Brings the results of the adaptation steps into their final shape: ids, episode ranges and links.
import { parseUnitNumberToken } from '../text/unit-numbers'
import { finiteNumber, isRecord, recordList, type UnknownRecord } from '../values'
import { characterFinder } from './characters'
import { clean, evidence, leadingWord, list, nameList, sentences } from './draft-values'
import { ADAPTATION_PROTAGONIST_RELATION_LABELS } from './run-labels'
import { ADAPTATION_PROTAGONIST_RELATIONS, type AdaptationProtagonistRelation } from './run-types'
import { stageKey } from './stage-reference'

const DEFAULT_EPISODE_COUNT = 80

/** What models write beside the value and its label. */
const OTHER_RELATION_NAMES: Readonly<Record<AdaptationProtagonistRelation, string[]>> = {
  'direct-action': ['直接行动'],
  'external-pressure': ['外部事件作用于主角'],
  'relationship-change': ['关系变化'],
  'information-reveal': ['信息揭示'],
  'side-branch': ['弱支线', '支线'],
}

export function protagonistRelationOf(relation: unknown, action: unknown): AdaptationProtagonistRelation {
  const name = leadingWord(relation)
  const known = ADAPTATION_PROTAGONIST_RELATIONS.find((value) =>
    [value, ADAPTATION_PROTAGONIST_RELATION_LABELS[value], ...OTHER_RELATION_NAMES[value]].includes(name),
  )
  return known ?? (clean(action) ? 'direct-action' : 'external-pressure')
}

const evidenceList = (value: unknown) => (Array.isArray(value) ? value : evidence(value))

export function targetEpisodeCountOf(context: UnknownRecord): number {
  return Math.max(1, finiteNumber(context.targetEpisodeCount) ?? DEFAULT_EPISODE_COUNT)
}

/** A stage without an episode range gets an even share. */
export function compileStageResult(result: UnknownRecord, context: UnknownRecord) {
  const target = targetEpisodeCountOf(context)
  const given = recordList(result.stages)
  const step = Math.max(1, Math.floor(target / given.length))
  const stages = given.map((stage, at) => ({
    ...stage,
    id: clean(stage.id) || `stage-${at + 1}`,
    index: at + 1,
    protagonistEvents: sentences(stage.protagonistEvents),
    evidenceRefs: sentences(stage.evidenceRefs),
    targetEpisodeStart: finiteNumber(stage.targetEpisodeStart) || at * step + 1,
    targetEpisodeEnd: finiteNumber(stage.targetEpisodeEnd) || (at === given.length - 1 ? target : (at + 1) * step),
  }))
  return { ...result, stages }
}

function stageOfCard(card: UnknownRecord, position: number, stages: UnknownRecord[]): UnknownRecord | undefined {
  const key = stageKey(card.stageId)
  const isNamed = (stage: UnknownRecord) => [stage.id, stage.title].some((name) => stageKey(name) === key)
  function isAlike(stage: UnknownRecord): boolean {
    const title = stageKey(stage.title)
    return title !== '' && (key.includes(title) || title.includes(key))
  }
  const number = parseUnitNumberToken(/(?:阶段|stage)([0-9一二三四五])/.exec(key)?.[1] ?? '')
  return (
    stages.find((stage) => key && isNamed(stage)) ??
    stages.find((stage) => key && isAlike(stage)) ??
    stages.find((stage) => number && finiteNumber(stage.index) === number) ??
    stages[position % stages.length]
  )
}

export function compileCardResult(result: UnknownRecord, context: UnknownRecord) {
  const stages = recordList(context.stages)
  const cards = recordList(result.cards).map((card, at) => {
    const stage = isRecord(context.focusStage) ? context.focusStage : stageOfCard(card, at, stages)
    const stageId = clean(stage?.id) || clean(card.stageId) || 'stage-unknown'
    const beats = sentences(card.storyBeats)
    return {
      ...card,
      stageId,
      id: `${stageId}-card-${at + 1}`,
      protagonistRelation: protagonistRelationOf(card.protagonistRelation, card.protagonistAction),
      protagonistGoal: clean(card.protagonistGoal),
      protagonistAction: clean(card.protagonistAction),
      protagonistObstacle: clean(card.protagonistObstacle) || clean(card.conflict),
      protagonistChoice: clean(card.protagonistChoice),
      protagonistResult: clean(card.protagonistResult) || clean(card.result),
      protagonistStateChange: clean(card.protagonistStateChange),
      nextHook: clean(card.nextHook),
      storyBeats: beats.length ? beats : [clean(card.synopsis)].filter(Boolean),
      targetEpisodeStart: finiteNumber(card.targetEpisodeStart) || finiteNumber(stage?.targetEpisodeStart) || 1,
      targetEpisodeEnd: finiteNumber(card.targetEpisodeEnd) || finiteNumber(stage?.targetEpisodeEnd) || 10,
      sourceRefs: evidenceList(card.sourceRefs),
    }
  })
  const isPartial = cards.some(({ storyBeats }) => storyBeats.length === 0)
  return { ...result, cards, ...(isPartial && { __partial: true }) }
}

export function compileCharacterResult(result: UnknownRecord) {
  const characters = recordList(result.characters).map(
    (character, at): UnknownRecord & { id: string; aliases: string[] } => ({
      ...character,
      id: clean(character.id) || `character-${at + 1}`,
      aliases: nameList(character.aliases),
      mergeCandidates: nameList(character.mergeCandidates),
      relationshipIds: list(character.relationshipIds),
      stageIds: list(character.stageIds),
      evidenceRefs: evidenceList(character.evidenceRefs),
    }),
  )
  // A model often writes a name where an id is asked for.
  const find = characterFinder(characters.map(({ id, name, aliases }) => ({ id, name: clean(name), aliases })))
  const endOf = (id: unknown, name: unknown) => (find(clean(id)) ?? find(clean(name)))?.id ?? ''
  const relationships = recordList(result.relationships).map((relationship, at) => ({
    ...relationship,
    id: clean(relationship.id) || `relationship-${at + 1}`,
    fromCharacterId: endOf(relationship.fromCharacterId, relationship.from),
    toCharacterId: endOf(relationship.toCharacterId, relationship.to),
    evidenceRefs: evidenceList(relationship.evidenceRefs),
  }))
  return { ...result, characters, relationships }
}
