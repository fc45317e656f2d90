// Opening a run whose steps the page itself does: its text must be the same, and what a step had brought before the
// studio ended is taken from its checkpoints.

import { selectedCardIdsOf } from '@shared/adaptation/card-passes'
import { withLineFeeds } from '@shared/adaptation/chapter-index'
import { normalizeCharacterAssetsResult } from '@shared/adaptation/character-assets'
import { normalizeCharacter, normalizeRelationship } from '@shared/adaptation/characters'
import { normalizePlotCardCandidate } from '@shared/adaptation/plot-cards'
import { ADAPTATION_STAGE_IDS, type AdaptationRun } from '@shared/adaptation/run-types'
import { normalizeCandidate, normalizeStageCandidate } from '@shared/adaptation/stages'
import { normalizeBookUnderstanding, normalizeToneProfile } from '@shared/adaptation/tone'
import { isRecord, isSameValue, recordList, scalarText, type UnknownRecord, uniqueBy } from '@shared/values'
import { withStageStates } from '../../steps/stage-states'
import { saveAdaptationDocuments } from '../knowledge-documents'
import { readSource } from '../read-source'
import type { AdaptationSession } from '../session'
import { readPasses, type StoredPass } from './checkpoints'

/** The chapters of such a run are no longer where it looks for them. */
export const SOURCE_STALE = '原文已变化，本次结果已标记过期，请新建运行或重新读取原文。'

const contentOf = ({ payload }: StoredPass): UnknownRecord => (isRecord(payload.result) ? payload.result : payload)

/** Only what the run lacks is taken. The run itself when that is nothing. */
function withStoredResults(run: AdaptationRun, passes: readonly StoredPass[]): AdaptationRun {
  const itemsOf = (stage: string, list: string) => {
    const items = passes.filter((pass) => pass.stage === stage).flatMap((pass) => recordList(contentOf(pass)[list]))
    return uniqueBy(items, (item) => scalarText(item.id) || JSON.stringify(item))
  }
  const storedBy = (task: string) =>
    passes.filter(({ stage, payload }) => stage === 'stages' && payload.task === task).map(contentOf)
  const filled = <T>(held: T[], items: () => T[]) => (held.length > 0 ? held : items())

  const tones = storedBy('adaptation-tone-profile').map(({ profile }) => normalizeToneProfile(profile))
  const books = storedBy('adaptation-stage-map').map(({ bookUnderstanding }) =>
    normalizeBookUnderstanding(bookUnderstanding),
  )
  const stages = filled(run.stages, () => itemsOf('stages', 'stages').map(normalizeStageCandidate))
  const plotCards = filled(run.plotCards, () =>
    itemsOf('plot-cards', 'cards').map((card, at) => normalizePlotCardCandidate(card, at, stages)),
  )
  const known = new Set(run.relationships.map(({ id }) => id))
  const relationships = itemsOf('characters', 'relationships')
    .map((item, at) => normalizeRelationship(item, run.relationships.length + at))
    .filter(({ id }) => !known.has(id))
  const restored: AdaptationRun = {
    ...run,
    leadCandidates: filled(run.leadCandidates, () => itemsOf('lead', 'candidates').map(normalizeCandidate)),
    stages,
    plotCards,
    characters: filled(run.characters, () => itemsOf('characters', 'characters').map(normalizeCharacter)),
    relationships: relationships.length > 0 ? [...run.relationships, ...relationships] : run.relationships,
    toneProfile: run.toneProfile ?? tones.find(Boolean) ?? null,
    bookUnderstanding: run.bookUnderstanding ?? books.find(Boolean) ?? null,
    selectedCardIds: selectedCardIdsOf(plotCards),
  }
  if (isSameValue(restored, run)) return run
  const latest = ADAPTATION_STAGE_IDS.findLast(
    (id) => ({ characters: restored.characters, 'plot-cards': plotCards, stages, lead: [true] })[id].length > 0,
  )
  const activeStage = latest ?? 'lead'
  const error = '已从最近检查点恢复可编辑结果；请检查标记为部分结果的字段后继续。'
  return withStageStates({ ...restored, activeStage, status: 'waiting-user', error }, { [activeStage]: 'waiting-user' })
}

function withStaleSource(run: AdaptationRun): AdaptationRun {
  const states = Object.fromEntries(ADAPTATION_STAGE_IDS.map((id) => [id, 'stale' as const]))
  return withStageStates({ ...run, status: 'failed', error: SOURCE_STALE }, states)
}

/** The cast as the plot cards have it, where no answer was left of its analysis. */
function withCast(run: AdaptationRun): AdaptationRun {
  if (run.characters.length + run.plotCards.length === 0) return run
  const { characters, relationships } = normalizeCharacterAssetsResult(run, run)
  if (isSameValue([characters, relationships], [run.characters, run.relationships])) return run
  const rebuilt = { ...run, characters, relationships }
  if (run.characters.length > 0) return rebuilt
  const error = '人物任务尚未留下完整 AI 结果；已从剧情卡脚本恢复角色与关系候选，可编辑或重新分析。'
  return withStageStates({ ...rebuilt, error }, { characters: 'waiting-user' })
}

export async function openLocalRun(session: AdaptationSession): Promise<void> {
  const { run, sourceText, sourceStale } = session
  const opened = run.value
  if (!opened) return
  const { text, hash } = await readSource(opened.referenceWorkId)
  sourceText.value = withLineFeeds(text)
  sourceStale.value = hash !== opened.sourceContentHash
  if (sourceStale.value) run.value = withStaleSource(opened)
  else {
    const restored = withStoredResults(opened, await readPasses(session))
    const complete = withCast(restored)
    run.value = complete
    if (complete !== restored) saveAdaptationDocuments(complete)
  }
  if (run.value !== opened) await session.persist().catch(session.report)
}
