import { runSeries, type Series } from '@renderer/ai/series'
import { type AppStore, useAppStore } from '@renderer/store'
import { isDefaultFusionTitle } from '@renderer/store/projects/fusion'
import { splitWritingStyle } from '@shared/ai/writing-styles'
import { type BoardChange, ensureGroupAllocation, episodesWithin, isBlankBoard } from '@shared/fusion/board'
import { renamedPeople } from '@shared/fusion/present-names'
import { type GenerationInputs, noteInputs } from '@shared/fusion/results'
import type { FusionWorkspaceState } from '@shared/fusion/types'
import { fusionWords } from '@shared/fusion/words'
import { SHORT_DRAMA_SKILL_ID } from '@shared/skills/selection'
import { pickFields } from '@shared/values'
import { getEpisodeEvidence } from '../episode-evidence'
import { withFormalTexts } from '../formal-texts'
import { placesInBook } from '../project/outlines'
import { useFusionBoard } from '../use-fusion-board'
import { type FusionSeries, fusionTaskKey, type GenerationMarks, useGenerationMarks } from './marks'
import { storyAround } from './story-around'
import { rewritable, scriptsWanted } from './wanted'

/** What the author has settled for the whole project, beside what stands on the board. */
function projectRules(store: AppStore, board: FusionWorkspaceState, projectId: string) {
  const project = store.projects.find(({ id }) => id === projectId)
  const { characters } = store.getProjectWorkspace(projectId)
  return {
    projectTitle: project && !isDefaultFusionTitle(project.title) ? project.title : undefined,
    ...splitWritingStyle(project),
    projectConstraints: pickFields(store.getProjectConstraints(projectId), 'title', 'content', 'metadata'),
    renamedCharacters: renamedPeople(board, characters).map(([former, present]) => `${former}现名${present}`),
  }
}

const LONG_REQUEST_MS = 420_000

interface RequestNames {
  /** Names the work within its project. */
  key: string
  label: string
  description: string
}

export type FusionRun = ReturnType<typeof beginFusionRun>

/** Work for the project that is open now. Its results go there, wherever its author is by then. */
export function beginFusionRun() {
  const store = useAppStore()
  const studio = useFusionBoard()
  const marks = useGenerationMarks()
  const projectId = store.selectedProjectId
  const order = {}

  const isThere = () => store.projects.some(({ id }) => id === projectId)

  function board(): FusionWorkspaceState {
    const present = isThere() && store.getProjectWorkspace(projectId).fusionWorkspace
    if (!present) throw new Error('项目已不存在，本次结果未保存')
    return present
  }

  const { projectKind } = board()
  const forcedSkillIds = projectKind === 'short-drama' ? [SHORT_DRAMA_SKILL_ID] : undefined
  studio.takeOver(projectId)

  /** No step of the author's, so it stays when earlier steps are taken back. */
  const change = (update: BoardChange) => studio.updateState(update, { history: false, projectId })

  /** Plans the group, and notes what each of its episodes is written from. */
  async function readInputs(groupId: string, episodeNumbers: readonly number[]) {
    change((held) => ensureGroupAllocation(groupId, held))
    const inputs = new Map<number, GenerationInputs>()
    for (const number of episodeNumbers) {
      const evidence = await getEpisodeEvidence(board(), number, change)
      inputs.set(number, noteInputs(board(), number, evidence))
    }
    return inputs
  }

  /** A request as a task that the author sees. It may take longer than the usual limit, here and in the host. */
  function task(names: RequestNames, leastMs = LONG_REQUEST_MS) {
    const timeoutMs = Math.max(leastMs, store.appSettings.aiTimeoutSeconds * 1000)
    const key = fusionTaskKey(projectId, names.key)
    return {
      input: { ...names, key, kind: 'outline', panel: 'outline', projectId, timeoutMs, isOneOrder: true },
      settings: { aiTimeoutSeconds: timeoutMs / 1000 },
    }
  }

  return {
    projectId,
    task,
    words: fusionWords(projectKind),
    forcedSkillIds,
    isThere,
    board,
    /** Again before each group of a long range: the author may have written it meanwhile. */
    takeOver: () => studio.takeOver(projectId),
    rewritable: (start: number, end: number) =>
      rewritable(store.getProjectWorkspace(projectId), episodesWithin(board(), start, end)),
    /** As the book has them: each script takes up the one before. */
    scriptsWanted(start: number, end: number, isRewrite?: boolean) {
      const wanted = scriptsWanted(store, projectId, start, end, isRewrite)
      const places = placesInBook(store, projectId, board())
      return places.flatMap(({ slot }) => (slot && wanted.includes(slot) ? slot : []))
    },
    /** What the project says of these episodes, beside the board that is told. */
    ofProject: (told: FusionWorkspaceState, numbers: readonly number[], wish: string) => ({
      ...projectRules(store, board(), projectId),
      ...storyAround(store, projectId, told, numbers, wish),
      ...{ projectId, forcedSkillIds },
    }),
    /** Without any, a request would be about nothing, and cost as much. */
    hasMaterial(wish = ''): boolean {
      const { projectConstraints, writingWishes } = projectRules(store, board(), projectId)
      return Boolean(wish.trim() || writingWishes) || projectConstraints.length > 0 || !isBlankBoard(board())
    },
    /** What a request tells of the project. */
    boardToTell: (asked: readonly number[], isRewrite?: boolean) =>
      withFormalTexts(store, board(), asked, projectId, isRewrite),
    change,
    /** Takes over what was generated, and answers whether it is shown. It fails when the project was deleted meanwhile. */
    keep(update: BoardChange, { asStep = false } = {}): boolean {
      board()
      return asStep ? studio.updateState(update, { projectId, order }) : change(update)
    },
    readInputs,
    inSeries<Result>(name: FusionSeries, label: string, work: (series: Series) => Promise<Result>, total = 0) {
      const key = fusionTaskKey(projectId, name)
      return runSeries({ key, label, total, kind: 'outline', panel: 'outline', projectId }, work)
    },
    isInSeries: (name: FusionSeries) => store.isAiTaskRunning(fusionTaskKey(projectId, name)),
    marks: () => marks.of(projectId),
    mark: (changes: Partial<GenerationMarks>) => marks.change(projectId, changes),
  }
}
