import { isAiCanceled } from '@renderer/ai/client'
import { requestTrackedAi } from '@renderer/ai/tracked'
import { choose, useConfirm } from '@renderer/design/confirm'
import { useAppStore } from '@renderer/store'
import { readReversePayload } from '@shared/fusion/reverse-forms'
import type { FusionReverseStageId } from '@shared/fusion/types'
import { fusionWords } from '@shared/fusion/words'
import { bindRelationships, describeOpenEnds } from '@shared/opening/references'
import { unitNumberOf } from '@shared/outline/next-number'
import { errorMessage, recordList, scalarText } from '@shared/values'
import { computed, reactive, ref } from 'vue'
import { withFormalOutline } from '../formal-texts'
import { fusionTaskKey } from '../generation/marks'
import { beginFusionRun } from '../generation/run'
import type { StudioMessages } from '../messages'
import { useFusionBoard } from '../use-fusion-board'
import { isDeletedThere } from './outlines'
import { changeStage, confirmStage, hasAllOutlines, REVERSE_STAGE_LABELS, settledStages } from './reverse-stages'
import { deletedPeopleIn, keptCardsIn, writeStage } from './write-stage'

export function useReverseStages(messages: StudioMessages) {
  const store = useAppStore()
  const studio = useFusionBoard()
  const confirm = useConfirm()
  const show = ref(false)
  const stageId = ref<FusionReverseStageId>('story')
  const instruction = ref('')
  const title = ref('')
  const stage = computed(() => {
    const held = studio.board?.reverseStages.find(({ id }) => id === stageId.value)
    // An earlier release kept drafts as the model had named their members.
    return held?.draft ? { ...held, draft: readReversePayload(held.id, held.draft) } : held
  })
  const key = computed(() => `reverse:${stageId.value}`)

  function showTitle(): void {
    title.value = stageId.value === 'title' ? scalarText(stage.value?.draft?.selectedTitle) : ''
  }

  /** What the project has in the place of the genre or title that is about to be written. */
  const replaced = computed(() => {
    const { genre = '', title: held = '' } = store.currentProject ?? {}
    const places: Partial<Record<FusionReverseStageId, [held: string, offered: string]>> = {
      positioning: [genre, scalarText(stage.value?.draft?.genre)],
      title: [held, title.value.trim()],
    }
    const [present, offered] = places[stageId.value] ?? []
    return offered && present !== offered ? present : ''
  })

  function openReverseStage(id: FusionReverseStageId): void {
    if (!studio.board) return
    if (!hasAllOutlines(studio.board, store)) {
      const { unit, outlineShort } = fusionWords(studio.board.projectKind)
      messages.warning(`全部目标${unit}都同步到正式${outlineShort}后才能开始反推。`)
      return
    }
    const opened = studio.board.reverseStages.find((entry) => entry.id === id)
    if (!opened || opened.status === 'locked') return
    stageId.value = id
    instruction.value = opened.instruction
    showTitle()
    show.value = true
  }

  async function generateReverseStage(): Promise<void> {
    const run = beginFusionRun()
    const board = run.board()
    const book = store.currentWorkspace
    const { outlineShort } = run.words
    const id = stageId.value
    const userPrompt = instruction.value
    try {
      const { input, settings } = run.task({
        key: key.value,
        label: `反推${REVERSE_STAGE_LABELS[id]}`,
        description: `正在从已确认${outlineShort}反推项目资料`,
      })
      const { result } = await requestTrackedAi(input, {
        task: 'short-drama-fusion-reverse',
        settings,
        context: {
          projectId: run.projectId,
          projectKind: board.projectKind,
          stage: id,
          targetPlatform: board.targetPlatform,
          dramaMode: board.dramaMode,
          episodes: board.episodes
            .filter((slot) => !isDeletedThere(book, slot))
            .map((slot) => withFormalOutline(slot, book))
            .map(({ episodeNumber, draft }) => ({
              episodeNumber: unitNumberOf(draft?.title ?? '') ?? episodeNumber,
              title: draft?.title ?? '',
              conflict: draft?.conflict ?? '',
              summary: draft?.summary ?? '',
            })),
          confirmedStages: settledStages(board, store),
          userPrompt,
          forcedSkillIds: run.forcedSkillIds,
        },
        failureText: '反推失败',
      })
      run.keep((held) => changeStage(held, id, { draft: result.payload, instruction: userPrompt, status: 'draft' }), {
        asStep: true,
      })
      if (stageId.value === id && store.selectedProjectId === run.projectId) showTitle()
    } catch (error) {
      if (!isAiCanceled(error)) messages.error(errorMessage(error, '反推失败'))
    }
  }

  /** Of those whom the author has deleted, the names of those who stay away. Nothing when he leaves it open. */
  async function askAboutDeleted(names: string[]): Promise<string[] | undefined> {
    if (names.length === 0) return []
    const answer = await choose(confirm, {
      title: '删除过的角色',
      content: `角色图鉴里删除过：${names.join('、')}。要加回图鉴吗？`,
      positiveText: '加回图鉴',
      negativeText: '不加',
    })
    return answer && (answer === 'positive' ? [] : names)
  }

  async function confirmReverseStage(): Promise<void> {
    const asked = stage.value
    const draft = asked?.draft
    if (!draft) return
    const id = stageId.value
    const projectId = store.selectedProjectId
    const selectedTitle = title.value.trim() || scalarText(draft.selectedTitle)
    const payload = id === 'title' ? { ...draft, selectedTitle } : draft
    const leftOut = await askAboutDeleted(id === 'characters' ? deletedPeopleIn(store, payload, asked.written) : [])
    if (!leftOut || !show.value || stageId.value !== id || store.selectedProjectId !== projectId) return
    writeStage(store, id, payload, asked.written, leftOut)
    studio.updateState((board) => confirmStage(board, id, payload))
    show.value = false
    const ties = recordList(payload.relationships)
      .map(({ fromName, toName }) => ({ fromName: scalarText(fromName), toName: scalarText(toName) }))
      .filter(({ fromName, toName }) => !leftOut.includes(fromName) && !leftOut.includes(toName))
    const { open: relationships } = bindRelationships(ties, store.characters)
    const kept = keptCardsIn(store, payload).filter((name) => !leftOut.includes(name))
    const notes = [
      describeOpenEnds({ relationships, outlineItems: [] }, store.currentProject?.projectKind ?? 'novel'),
      kept.length > 0 && `你自己写过或删掉的没有改动：${kept.join('、')}`,
    ].filter(Boolean)
    if (notes.length > 0) messages.warning(`本阶段已确认并写入项目。${notes.join('。')}`)
    else messages.success('本阶段已确认并写入项目。')
  }

  const isGenerating = computed(() => store.isAiTaskRunning(fusionTaskKey(store.selectedProjectId, key.value)))
  return reactive({
    show,
    stageId,
    stage,
    instruction,
    title,
    replaced,
    isGenerating,
    openReverseStage,
    generateReverseStage,
    confirmReverseStage,
  })
}
