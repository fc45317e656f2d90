// What the model is told at each step of a run.
import type { AssetExtractionPass, AssetExtractionStepContext } from '@shared/ai/tasks/extraction'
import { isBorneByMany } from '@shared/characters/found-names'
import { buildPropIdentityCatalog } from '@shared/props/merge'
import type { ExtractedProp, PropIdentityEntry } from '@shared/props/types'
import { sceneArtGenerationContext } from '@shared/scenes/art-context'
import { SCENE_GRAPH_AUTO_SKILL_ID } from '@shared/scenes/auto-description'
import { normalizeSceneAssetState, normalizeSceneFamilies } from '@shared/scenes/normalize'
import { isStandIn } from '@shared/stand-ins/texts'
import { asList } from '@shared/values'
import { underHeading } from '../headings'
import { sceneAssetLabel, uniqueNames } from '../keys'
import { currentBatch } from './batches'
import { CHUNK_SEPARATOR } from './character-chunks'
import { joinPasses, payloadOf } from './payload'
import { chunkStepId, visualStepId } from './step-ids'
import type { AssetExtractionChunk, AssetExtractionRun, AssetExtractionStep, AssetExtractionVisual } from './types'

/**
 * Keyed by the run's asset type, so a new type needs an entry here before `chunkStep` can name its
 * task.
 */
const TASKS = {
  characters: 'fulltext-character-extract',
  scenes: 'fulltext-scene-extract',
  props: 'fulltext-prop-extract',
} as const

/**
 * The profile pass is absent because `describeChunkStep` words it with its batch number.
 */
const PASS_LABELS = { roster: '人物/场景名册', 'coverage-audit': '补漏扫描', primary: '初次提取' }

const texts = (value: unknown) => asList(value).map(String)
const namesOf = (entries: readonly { name: string }[]) => entries.map(({ name }) => name)

/**
 * A chunk without a phase is judged by its passes: none yet means the primary pass, one or more
 * means an audit.
 */
const passOf = ({ phase, passes }: AssetExtractionChunk): AssetExtractionPass =>
  phase ?? (passes.length ? 'coverage-audit' : 'primary')

export function describeChunkStep({ chunks }: AssetExtractionRun, chunk: AssetExtractionChunk): string {
  const pass = passOf(chunk)
  // The batch index counts from 0 and may be unset, so index 2 reads as batch 3 and a missing one
  // as batch 1.
  const label = pass === 'profile' ? `档案补全第 ${(chunk.profileBatchIndex ?? 0) + 1} 批` : PASS_LABELS[pass]
  return `扫描 ${chunks.indexOf(chunk) + 1}/${chunks.length} · ${label}`
}

function stepText({ context }: AssetExtractionRun, { characterChunk, text }: AssetExtractionChunk): string {
  // Segments of a character chunk each get a heading for their own chapter; a chunk without
  // segments is sent as its plain text.
  const parts = characterChunk?.segments.map((part) => underHeading(context.projectKind, part.chapterTitle, part.text))
  return parts?.join(CHUNK_SEPARATOR) ?? text
}

function existingPropCatalog({ assetType, context }: AssetExtractionRun): readonly PropIdentityEntry[] {
  // The stored catalog counts only in a props run, and a value that is not an array is treated as
  // empty.
  return assetType === 'props' && Array.isArray(context.knownPropCatalog) ? context.knownPropCatalog : []
}

/** The project's props and those that the run has found. */
export function propCatalogOf(run: AssetExtractionRun, found: readonly ExtractedProp[] = payloadOf(run).props) {
  // `chunkStep` passes the props it has already gathered, which spares a second `payloadOf` over
  // the whole run.
  return buildPropIdentityCatalog(existingPropCatalog(run), found)
}

function shortened(entry: PropIdentityEntry): PropIdentityEntry {
  // Keeps the prompt small as the catalog grows. Aliases are cut from the end, but chapters,
  // evidence and appearances keep their latest entries: of nine chapter titles, the last four
  // remain.
  return {
    ...entry,
    aliases: entry.aliases.slice(0, 12),
    description: entry.description.slice(0, 140),
    chapterTitles: entry.chapterTitles?.slice(-4),
    evidence: entry.evidence?.slice(-1),
    appearances: entry.appearances?.slice(-2),
  }
}

/** What this chunk has given already; in a gap-fill also what the project has. */
function exclusionsOf(run: AssetExtractionRun, chunk: AssetExtractionChunk) {
  const { context } = run
  // Outside a gap-fill the project's entries still reach the model as known names through
  // `chunkStep`; they are just not excluded, so they can be found again.
  const ofProject = (value: unknown) => (run.mode === 'gap-fill' ? texts(value) : [])
  // Characters are not taken from here: those already found go to the model as
  // `knownCandidateNames`.
  const { props, scenes, sceneFamilies } = joinPasses(chunk.passes)
  return {
    excludedCharacterNames: ofProject(context.existingCharacterNames),
    excludedAppearanceIdentities: ofProject(context.existingAppearanceIdentities),
    excludedPropIds: [
      ...ofProject(existingPropCatalog(run).map(({ id }) => id)),
      ...props.flatMap(({ identityId }) => identityId || []),
    ],
    excludedPropNames: [...ofProject(context.knownPropNames), ...props.flatMap((prop) => [prop.name, ...prop.aliases])],
    excludedSceneFamilyNames: [...ofProject(context.knownSceneFamilyNames), ...namesOf(sceneFamilies)],
    excludedSceneAssets: [...ofProject(context.knownSceneAssets), ...scenes.map(sceneAssetLabel)],
  }
}

export function chunkStep(run: AssetExtractionRun, chunk: AssetExtractionChunk): AssetExtractionStep {
  const known = run.context
  // Gathered from all chunks, so a later chunk is told the names that earlier ones found.
  const found = payloadOf(run)
  const pass = passOf(chunk)
  // The batch may lack any of these lists, and they are sent only in the profile pass.
  const { characters = [], scenes = [], families = [] } = currentBatch(chunk)
  const context: AssetExtractionStepContext = {
    ...known,
    projectId: run.projectId,
    chunkIndex: run.chunks.indexOf(chunk) + 1,
    chunkCount: run.chunks.length,
    chunkText: stepText(run, chunk),
    propExtractionRetryIssues: chunk.propError,
    assetExtractionMode: run.mode === 'gap-fill' ? 'gap-fill' : 'standard',
    assetExtractionPass: pass,
    sceneGraphAutoMode: false,
    ...(pass === 'profile' && { rosterCharacters: characters, rosterScenes: scenes, rosterSceneFamilies: families }),
    existingCharacterNames: texts(known.existingCharacterNames),
    knownCandidateNames: uniqueNames([...texts(known.knownCandidateNames), ...namesOf(found.characters)]),
    addressedCandidates: found.characters
      .filter(({ name }) => isBorneByMany(name))
      .map(({ name, role }) => (isStandIn(role) ? name : `${name}（${role}）`)),
    knownPropNames: [...texts(known.knownPropNames), ...namesOf(found.props)],
    knownPropCatalog: propCatalogOf(run, found.props).map(shortened),
    knownSceneNames: uniqueNames([...texts(known.knownSceneNames), ...namesOf(found.scenes)]),
    knownSceneAssets: uniqueNames([...texts(known.knownSceneAssets), ...found.scenes.map(sceneAssetLabel)]),
    ...exclusionsOf(run, chunk),
  }
  // `accept` works this id out again from the chunk, so the chunk must not advance between handing
  // out the step and taking its result.
  return { id: chunkStepId(chunk), task: TASKS[run.assetType], context }
}

export function visualStep(run: AssetExtractionRun, visual: AssetExtractionVisual): AssetExtractionStep {
  const { sourceSceneFamilies = [], sourceSceneLocations = [], visualStyleProfile = null, projectFacts } = run.context
  const { scene } = visual
  const found = payloadOf(run)
  // The project's families stand first, so `find` prefers a stored family over one of the same
  // name from this run.
  const families = [...sourceSceneFamilies, ...normalizeSceneFamilies(found.sceneFamilies, [])]
  const family = families.find(({ name }) => name === scene.familyName)
  const art = sceneArtGenerationContext(
    { ...scene, assetState: normalizeSceneAssetState(scene.assetState, scene.name) },
    {
      family,
      profile: visualStyleProfile,
      scenes: sourceSceneLocations,
      projectGenre: projectFacts ?? '',
      worldviewEntries: [],
    },
  )
  const baseName = scene.assetState?.baseSceneName || scene.assetState?.inheritedFromSceneName
  // Within the run a base scene must also share the family, since two families may each have a
  // scene of that name; the stored one is matched by name alone.
  const foundBase = found.scenes.find(({ name, familyName }) => name === baseName && familyName === scene.familyName)
  const storedBase = sourceSceneLocations.find(({ name }) => name === baseName)
  // The base description is taken from this run first, then from `art`, then from the stored
  // scene, and is empty if none has one. `sceneGraphAutoMode` is set after the spreads because the
  // run's context may hold it as false. Source references stand in when the scene has no evidence.
  const context = {
    ...run.context,
    ...art,
    projectId: run.projectId,
    sceneBaseVisualDescription:
      foundBase?.visualDescription || art.sceneBaseVisualDescription || (storedBase?.visualDescription ?? ''),
    sceneGraphAutoMode: true,
    forcedSkillIds: [SCENE_GRAPH_AUTO_SKILL_ID],
    sceneName: scene.name,
    sceneType: scene.type,
    sceneDescription: scene.description,
    sceneFamily: family,
    sceneFamilyRole: scene.familyRole,
    sceneAssetState: scene.assetState,
    sceneTags: scene.tags,
    chapterTitles: scene.chapterTitles,
    evidence: scene.evidence.length ? scene.evidence : scene.sourceRefs,
  }
  // Built from the visual's id alone, without a progress mark, since a visual takes a single step
  // and is then done.
  return { id: visualStepId(visual), task: 'scene-visual-description', context }
}
