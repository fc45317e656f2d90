import type { AssetKit } from '@renderer/assets/kit'
import type { AssetBatch, BatchRun } from '@renderer/assets/tasks/batch'
import { withCharacterBatchRetry } from '@renderer/assets/tasks/batch-retry'
import { untilDrawn } from '@renderer/assets/tasks/image-task'
import { hasCompleteAppearance, resolveCharacterBatchTargetIds } from '@shared/characters/appearance-review'
import type { CharacterRecord } from '@shared/characters/types'
import { createPeopleReader } from '@shared/episodes/people-in'
import { computed, shallowRef, watch } from 'vue'
import { characterOf } from '../editor/character-editor'
import type { AppearanceText } from './appearance-text'
import type { BaseCandidates } from './base-candidates'

interface Steps {
  appearance: AppearanceText
  candidates: BaseCandidates
}

/** The batch over the characters that the list shows. */
export function useCharacterBatch(
  kit: AssetKit,
  batch: AssetBatch,
  shown: () => readonly CharacterRecord[],
  { appearance, candidates }: Steps,
) {
  const batchTargets = computed(() => {
    const isRest = batch.mode === 'undrawn'
    const ids = new Set(isRest ? batch.undrawn : resolveCharacterBatchTargetIds(shown(), batch.mode))
    return shown().filter(({ id }) => ids.has(id))
  })

  /** Whom the written episodes name, as soon as they have been read. */
  const written = shallowRef<readonly string[]>()
  const unwrittenCount = computed(
    () => written.value && batchTargets.value.filter(({ id }) => !written.value?.includes(id)).length,
  )
  async function readWritten(isOpen: boolean): Promise<void> {
    const { store } = kit
    written.value = undefined
    if (!isOpen || store.currentProject?.projectKind !== 'short-drama') return
    const texts = (await store.readBookTexts()).map(({ content }) => content)
    written.value = createPeopleReader(store.characters)(texts.join('\n'))
  }
  watch(() => batch.visible, readWritten)

  async function generateOne(id: string, { projectId, token }: BatchRun, mode: string): Promise<void> {
    const owner = kit.ownerOf(id, projectId)
    /** Read for every attempt: the author goes on editing while a character waits for its turn. */
    function latest(): CharacterRecord {
      const character = characterOf(kit, owner)
      if (!character) throw new Error('角色已不存在')
      return character
    }
    if (mode !== 'all') await untilDrawn(kit, owner, token)
    // Whoever has got all of it meanwhile is not paid for again.
    if (resolveCharacterBatchTargetIds([latest()], mode).length === 0) return
    if (!hasCompleteAppearance(latest()))
      await withCharacterBatchRetry(() => appearance.generateAppearanceForCharacter(owner, latest(), token))
    // The author may have ordered the picture while the text was written.
    if (mode !== 'all') await untilDrawn(kit, owner, token)
    // Whoever lacked only the text is paid for no further than that.
    if (mode !== 'all' && latest().characterImages.length > 0) return
    // The step orders it again where that is free.
    await candidates.generateCharacterImageForCard(owner, latest(), token)
  }

  async function startBatchGenerateCharacters(): Promise<void> {
    const targets = batchTargets.value
    const isAll = batch.mode !== 'missing'
    const mode = isAll ? 'all' : 'missing'
    await batch.run(
      {
        label: '批量生成角色图',
        description: `正在按 ${batch.concurrency} 个并发${isAll ? '生成全部' : '补齐'}角色图片`,
        entityIds: targets.map(({ id }) => id),
        nothing: shown().length === 0 ? '当前没有可生成的角色' : '这些角色都已有外型描述和图片',
        isRenewal: isAll,
        success: isAll ? '全部角色图片已批量生成完成' : '角色外型与图片已批量补齐',
        failed: (count) => ({ entry: `${count} 个角色生成失败`, warning: `批量生成完成，${count} 个角色失败` }),
      },
      (run) => run.forEach(targets, ({ id }) => generateOne(id, run, mode)),
    )
  }

  return { batchTargets, unwrittenCount, startBatchGenerateCharacters }
}
