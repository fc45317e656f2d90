import { buildCharacterAssetPacket } from '@shared/adaptation/character-packet'
import { isRetainedPlotCard } from '@shared/adaptation/run'
import type { AdaptationRun } from '@shared/adaptation/run-types'
import { compactChapterManifest } from '@shared/adaptation/source-packets'
import { errorMessage } from '@shared/values'
import { takeCharacters, withFailedCharacters } from '../../steps/characters'
import { withStageStates } from '../../steps/stage-states'
import { castFields } from '../background/job-request'
import { saveAdaptationDocuments } from '../knowledge-documents'
import type { LocalStep } from './task-caller'

const CHARACTER_BIBLE = 'adaptation-character-bible'

function candidatesOf({ characters, leadSelection, plotCards }: AdaptationRun): string[] {
  if (characters.length > 0) return characters.map(({ name }) => name)
  const names = [leadSelection?.name ?? '', ...plotCards.flatMap((card) => card.participatingCharacterIds)]
  return [...new Set(names.filter((name) => name.trim()))]
}

export async function describeCharacters({ session, call }: LocalStep, run: AdaptationRun): Promise<void> {
  session.progress.value = '正在根据已拆剧情卡汇总角色、关系和合并建议…'
  await session.changeAndSave((held) => withStageStates(held, { characters: 'running' }))
  const { leadSelection, stages, toneProfile, bookUnderstanding, sourceChapters } = run
  const cards = castFields(run.plotCards.filter(isRetainedPlotCard))
  try {
    const result = await call(CHARACTER_BIBLE, {
      ...{ leadSelection, stages, cards, toneProfile, bookUnderstanding },
      characterCandidates: candidatesOf(run),
      chapterManifest: compactChapterManifest(sourceChapters),
      sourceText: buildCharacterAssetPacket(run, session.sourceText.value),
      adaptationAssetSynthesis: true,
    })
    session.change((held) => takeCharacters(held, result))
  } catch (cause) {
    session.change((held) => withFailedCharacters(held, errorMessage(cause, '人物资产生成失败')))
    await session.persist().catch(() => {})
    throw cause
  }
  await session.persist()
  const taken = session.run.value
  if (!taken) return
  const { characters, relationships, selectedCardIds } = taken
  const payload = { task: CHARACTER_BIBLE, result: { characters, relationships }, selectedCardIds }
  await session.checkpoint('characters', { kind: 'synthesis', ...payload })
  saveAdaptationDocuments(taken)
}
