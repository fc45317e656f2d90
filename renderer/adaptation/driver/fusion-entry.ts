// A fusion project made from what was retained of an adaptation.
import type { AppStore } from '@renderer/store'
import { buildAdaptationFusionImport, buildAdaptationFusionSnapshots } from '@shared/adaptation/fusion-import'
import type { AdaptationBookUnderstanding, AdaptationCharacter, AdaptationRun } from '@shared/adaptation/run-types'
import { toneInstruction } from '@shared/adaptation/tone'
import { normalizeCharacterAgeProfile } from '@shared/characters/age-profile'
import { ALIAS_TAG_PREFIX } from '@shared/characters/aliases'
import { buildAssetNameIndex, episodeAssetGroups } from '@shared/episodes/name-index'
import type { ProjectRecord } from '@shared/projects/types'
import { castOf, withTone } from './project-changes'

function bookSnapshot(book?: AdaptationBookUnderstanding | null): string {
  if (!book) return '尚未形成全书理解快照。'
  return [
    '【全书理解快照】',
    `全书概括：${book.wholeBookSummary}`,
    `主线：${book.majorStoryLines.join('；')}`,
    `关键转折：${book.keyTurningPoints.join('；')}`,
    `主角弧光：${book.protagonistArc}`,
  ].join('\n')
}

function fusionInstruction({ sourceTitle, adaptationMode, bookUnderstanding, toneProfile }: AdaptationRun) {
  const rule =
    adaptationMode === 'faithful-adaptation'
      ? '用户确认原作改编资产。保留人物、世界、主线事件和阶段弧光；只做短剧节奏压缩与动态漫表达，不要擅自原创替换。'
      : '用户确认剧情卡。仅保留结构功能并进行原创转译。'
  return [`来源于《${sourceTitle}》的${rule}`, bookSnapshot(bookUnderstanding), toneInstruction(toneProfile)].join(
    '\n\n',
  )
}

const characterFields = (character: AdaptationCharacter) => ({
  name: character.name,
  role: [...new Set([character.identity, character.socialStatus])].filter(Boolean).join(' · ') || '改编角色',
  description: [
    ...(character.gender ? [`性别：${character.gender}`] : []),
    character.background,
    `身份地位：${character.socialStatus || '待补充'}`,
    `性格：${character.personality}`,
    `目标：${character.goal}`,
    `弱点：${character.fearOrWeakness}`,
  ].join('\n'),
  ageProfile: normalizeCharacterAgeProfile({ lifeStage: character.age, ageDescription: character.age }),
  tags: [
    { label: '改编资产', tone: 'success' as const },
    ...character.aliases.map((alias) => ({ label: ALIAS_TAG_PREFIX + alias })),
  ],
})

/** Answers the cards of the people, by their ids in the run. Whoever has one in the project already keeps it. */
function createCast(store: AppStore, run: AdaptationRun): ReadonlyMap<string, string> {
  const { adaptationCharacterLedger: people, adaptationRelationshipLedger: ties } = castOf(run)
  const { find } = buildAssetNameIndex(episodeAssetGroups({ characters: store.characters, scenes: [] }))
  // Each new one is listed first.
  const ids = new Map(
    people.toReversed().map((each) => {
      const [held] = find('character', each.name)
      return [each.id, held ?? store.createCharacter(characterFields(each))]
    }),
  )
  for (const { fromCharacterId, toCharacterId, type, description, intensity, userDecision } of ties) {
    const [from, to] = [ids.get(fromCharacterId), ids.get(toCharacterId)]
    if (!from || !to || from === to) continue
    store.createCharacterRelationship({
      fromCharacterId: from,
      toCharacterId: to,
      type,
      description: userDecision === 'transform' ? `【关系需原创转译】${description}` : description,
      intensity,
    })
  }
  return ids
}

type AdaptedBook = Pick<AdaptationRun, 'sourceTitle' | 'referenceWorkId' | 'targetEpisodeCount'>

/** Also for an author without any project, so that the jobs of the run have theirs. */
export function createProjectFor(store: AppStore, book: AdaptedBook): void {
  const { currentProject: open } = store
  // A drama isn't made for the site of the novel that it adapts.
  const { targetPlatform = '', dramaMode = 'domestic' } = open?.projectKind === 'short-drama' ? open : {}
  store.createFusionProject({
    projectTitle: `${book.sourceTitle}｜80集改编`,
    projectKind: 'short-drama',
    targetEpisodeCount: book.targetEpisodeCount,
    targetPlatform,
    dramaMode,
    selectedReferenceWorkIds: [book.referenceWorkId],
  })
}

/** The run's project, where it is a fusion project for this book and length that holds no adaptation yet. */
export function findPreparedProject(store: AppStore, run: AdaptationRun): ProjectRecord | undefined {
  const { longTextProjectId = '', targetEpisodeCount, referenceWorkId } = run
  const board = store.projectWorkspaces[longTextProjectId]?.fusionWorkspace
  if (!board || board.adaptationRunId || board.targetEpisodeCount !== targetEpisodeCount) return undefined
  if (board.selectedReferenceWorkIds.some((id) => id !== referenceWorkId)) return undefined
  return store.projects.find(({ id }) => id === longTextProjectId)
}

/** Whether nobody has done anything there. Else only the author knows where the adaptation belongs. */
export function isUntouched(store: AppStore, { id }: ProjectRecord): boolean {
  const { fusionWorkspace: board, characters, chapters, outlineItems } = store.projectWorkspaces[id] ?? {}
  const isUsed =
    !board ||
    board.stagedSources.length > 0 ||
    board.groups.some(({ macroSources }) => macroSources.length > 0) ||
    board.episodes.some(({ draft, sourceBlocks }) => draft || sourceBlocks.length > 0)
  return !isUsed && ![characters, chapters, outlineItems].some((records) => records?.length)
}

/** Brings the run's own project, if there is one. False when it cannot be read, or the author has gone elsewhere. */
export async function awaitProjectOf(store: AppStore, { longTextProjectId = '' }: AdaptationRun): Promise<boolean> {
  const isThere = store.projects.some(({ id }) => id === longTextProjectId)
  return !isThere || store.awaitProject(longTextProjectId)
}

/** The project that was made from the run before, the newest of several. */
export async function findAdaptedProject(
  store: AppStore,
  run: AdaptationRun,
  bring = store.awaitProject,
): Promise<ProjectRecord | undefined> {
  for (const project of store.projects) {
    const { id, selectedReferenceWorkIds } = project
    const isCandidate = id === run.longTextProjectId || selectedReferenceWorkIds.includes(run.referenceWorkId)
    // Only its board names the run, and that is read with the book.
    if (!isCandidate || !(await bring(id))) continue
    if (store.projectWorkspaces[id]?.fusionWorkspace?.adaptationRunId === run.id) return project
  }
  return undefined
}

/** The project that was made from the run goes by the tone that its author has confirmed since, wherever he is now. */
export async function carryTone(store: AppStore, run: AdaptationRun): Promise<void> {
  const { id: projectId = '' } = (await findAdaptedProject(store, run, store.ensureProjectWorkspace)) ?? {}
  const board = store.projectWorkspaces[projectId]?.fusionWorkspace
  // A script that is paid for could not be written in any more. Its author is asked when he comes back.
  const isWaiting = board?.episodes.some(({ scriptDraft }) => scriptDraft?.status === 'candidate')
  if (board && !isWaiting && board.scriptGenerationState.status !== 'running')
    store.updateFusionWorkspace(withTone(board, run), { projectId })
}

/**
 * Opens the project, whose book must be there, and answers the run as it was handed over. `joins` puts it beside what the
 * author has done in the prepared one.
 */
export function createAdaptedProject(
  store: AppStore,
  run: AdaptationRun,
  { sourceFileName = '', joins = false } = {},
): AdaptationRun {
  const prepared = findPreparedProject(store, run)
  if (prepared && (joins || isUntouched(store, prepared))) void store.openFusionStudio(prepared.id)
  else createProjectFor(store, run)
  const cards = createCast(store, run)
  const board = store.fusionWorkspace
  if (board)
    store.updateFusionWorkspace({
      ...board,
      stagedSources: [...board.stagedSources, ...buildAdaptationFusionSnapshots(run, sourceFileName)],
      selectedReferenceWorkIds: [...new Set([...board.selectedReferenceWorkIds, run.referenceWorkId])],
      adaptationMode: run.adaptationMode,
      adaptationToneProfile: run.toneProfile,
      adaptationStageContract: run.stages,
      ...castOf(run, (id) => cards.get(id)),
      adaptationSourceContentHash: run.sourceContentHash,
      adaptationRunId: run.id,
      globalInstruction: [board.globalInstruction.trim(), fusionInstruction(run)].filter(Boolean).join('\n\n'),
    })
  return { ...run, fusionImport: buildAdaptationFusionImport(run) }
}
