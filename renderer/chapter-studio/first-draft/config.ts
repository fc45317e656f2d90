import { enabledProjectSkills } from '@renderer/ai/context/project-skills'
import type { AppStore } from '@renderer/store'
import type { ChapterRecord } from '@shared/chapters/types'
import { mainStyleIdOf, mainStyleRefusal, OTHER_FORM, selectWorks } from '@shared/knowledge/main-style-choices'
import {
  normalizeOutlineWordTarget,
  parseChapterWordTarget,
  resolveFallbackChapterWordTarget,
} from '@shared/outline/word-targets'
import type { ProjectRecord } from '@shared/projects/types'
import { extractNumberedUnit } from '@shared/text/unit-numbers'
import { carryEditToItem } from '../episode-item'

type OutlineAdherenceMode = 'strict' | 'creative'

export interface DraftConfig {
  targetWordCount: number
  /** The main style first, then the beat pool. */
  selectedReferenceWorkIds: string[]
  enabledSkillIds: string[]
  userPrompt: string
  /** Short dramas only, as is the range. */
  outlineAdherenceMode?: OutlineAdherenceMode
  generationMode: 'single' | 'range'
  rangeStartEpisode?: number
  rangeEndEpisode?: number
  /** Those of a range that is tried again: their numbers may have changed. */
  episodeIds?: readonly string[]
  /** Each episode of the range is written to its own length, not to `targetWordCount`. */
  hasOwnLengths?: boolean
  enableQualityCheck: boolean
}

/** The dialog's fields. An emptied number field holds null. */
export interface DraftForm {
  targetWordCount: number | null
  primaryStyleId: string | null
  beatPoolIds: string[]
  userPrompt: string
  outlineAdherenceMode: OutlineAdherenceMode
  generationMode: DraftConfig['generationMode']
  rangeStart: number | null
  rangeEnd: number | null
  enableQualityCheck: boolean
}

type DraftedChapter = Pick<ChapterRecord, 'title' | 'wordTarget'>

export function ownLengthOf(project: ProjectRecord, chapter: Pick<ChapterRecord, 'wordTarget'>): number {
  return parseChapterWordTarget(chapter.wordTarget || resolveFallbackChapterWordTarget(project.projectKind))
}

export function createDraftForm(
  project: ProjectRecord,
  chapter: DraftedChapter,
  mainStyleObstacleOf: (workId: string) => string = () => '',
): DraftForm {
  const works = project.selectedReferenceWorkIds
  // The first work of an adapted drama is its novel, which can lend a script no style.
  const isOfOtherForm = works[0] !== undefined && mainStyleObstacleOf(works[0]) === OTHER_FORM
  const episode = extractNumberedUnit(chapter.title, '集') ?? 1
  return {
    targetWordCount: ownLengthOf(project, chapter),
    primaryStyleId: isOfOtherForm ? null : mainStyleIdOf(works) || null,
    beatPoolIds: isOfOtherForm ? [] : works.slice(1),
    userPrompt: '',
    outlineAdherenceMode: project.projectKind === 'short-drama' ? 'strict' : 'creative',
    generationMode: 'single',
    rangeStart: episode,
    rangeEnd: episode,
    enableQualityCheck: false,
  }
}

export function episodeNumber(value: number | null | undefined): number {
  return Number.isFinite(value) ? Math.round(value ?? 0) : 0
}

/** Why the form cannot be sent as it is, or the empty text. */
export function findDraftFormProblem(form: DraftForm, mainStyleObstacleOf: (workId: string) => string): string {
  if (form.generationMode === 'range') {
    const [start, end] = [episodeNumber(form.rangeStart), episodeNumber(form.rangeEnd)]
    if (start <= 0 || end <= 0) return '请输入有效的起止集数'
    if (start > end) return '起始集数不能大于结束集数'
  }
  const obstacle = form.primaryStyleId && mainStyleObstacleOf(form.primaryStyleId)
  return obstacle ? mainStyleRefusal(obstacle) : ''
}

export function toDraftConfig(form: DraftForm, project: ProjectRecord, chapter: DraftedChapter): DraftConfig {
  const config: DraftConfig = {
    targetWordCount: form.targetWordCount ?? ownLengthOf(project, chapter),
    selectedReferenceWorkIds: selectWorks(form.primaryStyleId ?? '', form.beatPoolIds),
    enabledSkillIds: enabledProjectSkills(project, 'draft').map(({ id }) => id),
    userPrompt: form.userPrompt.trim(),
    generationMode: 'single',
    enableQualityCheck: form.enableQualityCheck,
  }
  if (project.projectKind !== 'short-drama') return config
  const { generationMode, outlineAdherenceMode } = form
  const range = {
    rangeStartEpisode: episodeNumber(form.rangeStart),
    rangeEndEpisode: episodeNumber(form.rangeEnd),
    hasOwnLengths: form.targetWordCount === null,
  }
  return { ...config, generationMode, outlineAdherenceMode, ...(generationMode === 'range' && range) }
}

/** The chapter has this length from now on, also when it is drafted again, unless no target may be that long. */
export function keepTypedLength(store: AppStore, chapterId: string, words: number): void {
  const wordTarget = normalizeOutlineWordTarget(`${words}`, store.currentProject?.projectKind)
  if (wordTarget !== `${words}`) return
  store.updateChapter(chapterId, { wordTarget })
  carryEditToItem(store, chapterId)
}
