// The scene that an author derives from another by a few words: 雨夜, 被大火烧毁.
import { toSimplified } from '@shared/text/script'
import { hasSceneGraphAutoSections, SCENE_GRAPH_AUTO_SECTION_HEADERS } from './auto-description'
import { normalizeSceneName, uniqueStrings } from './lists'
import { MOMENT } from './moments'
import type { SceneLocationRecord } from './types'

const NAME_LENGTH = 36
const LABEL_LENGTH = 48
const TIME_OR_WEATHER = new RegExp(MOMENT)

export const normalizeStateInstruction = (text: string) => text.replace(/\s+/g, ' ').trim()

export function buildUniqueSceneStateVariantName(
  source: SceneLocationRecord,
  instruction: string,
  scenes: readonly SceneLocationRecord[],
): string {
  const stem = `${source.name}-${instruction.slice(0, NAME_LENGTH)}`
  const relatives = scenes.filter(({ familyId }) => familyId === source.familyId)
  // Names are compared in normalized form, so one that differs only in case, width, spaces or
  // traditional characters is taken as well. Only scenes of the same family count.
  const taken = new Set(relatives.map(({ name }) => normalizeSceneName(name)))
  let name = stem
  // The first name goes without a number, and the next ones end in -2, -3 and so on.
  for (let number = 2; taken.has(normalizeSceneName(name)); number++) name = `${stem}-${number}`
  return name
}

/** At the end of a description in sections it would stand among the bans. */
function withStateChange(description: string, change: string): string {
  const [structure] = SCENE_GRAPH_AUTO_SECTION_HEADERS
  // The change goes right after the first section header. It is passed through a function because
  // replace would read signs such as $& in a plain string as patterns.
  return hasSceneGraphAutoSections(description)
    ? description.replace(structure, () => `${structure}${change}\n`)
    : `${description}\n${change}`.trim()
}

const CHANGE = '状态变化：'

/** Takes a normalized instruction. */
export function sceneStateVariantFields(
  source: SceneLocationRecord,
  instruction: string,
  scenes: readonly SceneLocationRecord[],
) {
  const { type, familyId, familyRole, sourceRefs, firstSeenTitle, chapterTitles, evidence, importance } = source
  const state = source.assetState
  // The label is cut at 48 characters and the name uses 36, so neither can give the instruction
  // back. productionUse holds it whole behind the CHANGE prefix, and followedTexts reads it from
  // there.
  const stateLabel = instruction.slice(0, LABEL_LENGTH)
  // A variant of a variant keeps the original base but names its direct source as parent: s3 made
  // from s2, itself made from s1, has base s1 and parent s2. The time state takes over the
  // instruction only if that speaks of time, season or weather, as 雨夜 does and 被大火烧毁 does not.
  return {
    ...{ type, familyId, familyRole, sourceRefs, firstSeenTitle, chapterTitles, evidence, importance },
    name: buildUniqueSceneStateVariantName(source, instruction, scenes),
    description: `${source.description.trim()}\n\n状态变化版本：${instruction}`.trim(),
    visualDescription: withStateChange(source.visualDescription.trim(), `${CHANGE}${instruction}`),
    tags: uniqueStrings([...source.tags, stateLabel], 8),
    assetState: {
      ...state,
      stateLabel,
      isBaseState: false,
      baseSceneId: (!state.isBaseState && state.baseSceneId) || source.id,
      inheritedFromSceneId: source.id,
      plotPhase: '用户创建的状态变化',
      timeState: TIME_OR_WEATHER.test(toSimplified(instruction)) ? instruction : state.timeState || '未指定',
      productionUse: `${CHANGE}${instruction}`,
    },
  }
}

/** What a state that was derived from a scene has to take over from it: copied texts that nobody has touched. */
export function followedTexts(
  state: SceneLocationRecord,
  before: SceneLocationRecord,
  now: SceneLocationRecord,
  scenes: readonly SceneLocationRecord[],
): Partial<SceneLocationRecord> {
  const { inheritedFromSceneId, productionUse } = state.assetState
  // Only direct children follow, and only those whose productionUse still begins with the prefix,
  // since the instruction is recovered from it.
  if (inheritedFromSceneId !== now.id || !productionUse.startsWith(CHANGE)) return {}
  const instruction = productionUse.slice(CHANGE.length)
  // The state itself must be left out, or its own name would count as taken and the rebuilt name
  // would get a number that the stored one lacks.
  const others = scenes.filter(({ id }) => id !== state.id)
  // Derives the variant twice, from the source as it was and as it is. A field equal to the old
  // result is untouched, and it follows if the new result differs. When 客厅 becomes 堂屋, 客厅-雨夜
  // becomes 堂屋-雨夜, but a name the author has changed stays.
  const [copied, next] = [before, now].map((source) => sceneStateVariantFields(source, instruction, others))
  const fields = ['name', 'familyRole', 'description', 'visualDescription'] as const
  const followed = fields.filter((field) => state[field] === copied![field] && copied![field] !== next![field])
  const [copiedLayout, layout] = [before, now].map(({ assetState }) => assetState.spatialArrangement)
  // The layout is compared directly because a variant copies it from its source unchanged.
  const followsLayout = state.assetState.spatialArrangement === copiedLayout && copiedLayout !== layout
  return {
    ...Object.fromEntries(followed.map((field) => [field, next![field]])),
    ...(followsLayout && { assetState: { ...state.assetState, spatialArrangement: layout! } }),
  }
}
