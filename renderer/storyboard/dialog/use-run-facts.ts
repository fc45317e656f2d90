import { useAppStore } from '@renderer/store'
import { nameEpisodes } from '@renderer/storyboard/episode-batch'
import { OF_EQUAL_ORDER } from '@renderer/storyboard/made'
import { currentSplitDocument } from '@renderer/storyboard/publication-state'
import { chosenSplitImages } from '@renderer/storyboard/split/source'
import { supportsWritingModelImageInput } from '@shared/cloud/writing-runtime'
import { renamedIn } from '@shared/episodes/name-index'
import { findFineStoryboardCheckpoint } from '@shared/storyboard/fine-checkpoint'
import { tellsFormerStyle } from '@shared/storyboard/present-style'
import { countScreenplayDialogue } from '@shared/storyboard/screenplay-dialogue'
import { estimateStoryboardSegmentCount } from '@shared/storyboard/screenplay-plan'
import { findRenewal, removedVideos, reportOnScript } from '@shared/storyboard/script-changes'
import { FINE_STORYBOARD_SKILL_ID } from '@shared/storyboard/split-profiles'
import { replacementNote } from '@shared/storyboard/split-target'
import { getPlainTextFromEditorContent } from '@shared/text/plain-text'
import { computed } from 'vue'
import type { ConfigDialog } from './use-config-dialog'

/** What the author should know of the run before it starts. */
export function useRunFacts({ mode, isAutomatic, engine, range, choices, findReplaced }: ConfigDialog) {
  const store = useAppStore()

  const { requested, written } = range
  const episode = computed(() => {
    if (written.value.length > 0) return nameEpisodes(requested.value, written.value)
    if (requested.value.length === 0) return '还没有选择分集'
    return range.made.value.length > 0 ? '所选分集都不用重做' : '所选分集还没有正文'
  })

  const charactersOf = computed(
    () => new Map([...range.texts.value].map(([id, text]) => [id, countScreenplayDialogue(text)])),
  )
  const dialogue = computed(() => {
    const spoken = written.value.flatMap(({ id }) => charactersOf.value.get(id) ?? [])
    if (spoken.length === 0) return ''
    const characters = spoken.reduce((sum, count) => sum + count, 0)
    const isOne = spoken.length < 2
    const size = `${isOne ? '本集台词' : `这 ${spoken.length} 集台词共`} ${characters.toLocaleString()} 字`
    if (!isAutomatic.value || characters === 0) return size
    const options = { ...choices.setup.value, creative: choices.creative.value }
    const segments = spoken.filter(Boolean).map((count) => estimateStoryboardSegmentCount(count, options))
    const [least, most] = [Math.min(...segments), Math.max(...segments)]
    const estimate = `${size}，按当前时长估算${isOne ? '' : '每集'}约 ${least === most ? most : `${least}–${most}`} 段`
    const { segmentCount: count } = choices.setup.value
    if (count === 'unlimited' || (count === least && count === most)) return estimate
    // The estimate knows nothing of fights and silences, which may need more.
    return `${estimate}，现在定为 ${count} 段${count < most ? '，可能放不下全部台词。可以改片段数量' : ''}`
  })

  const images = computed(() => {
    const { model } = engine
    const { selectedProjectId, selectedChapter } = store
    const chosen = selectedChapter && chosenSplitImages(selectedProjectId, selectedChapter)
    if (mode.value === 'director' || !chosen || !model.value) return undefined
    const { writing, capabilities } = model.value
    return writing && supportsWritingModelImageInput({ ...writing, capabilities })
      ? `使用当前集已选的 ${Object.values(chosen.scriptSplitAssetImageIndexes).flat().length} 张资产封面；批量时按集读取。`
      : '当前仅传剧本文本；请确认所选模型支持图片输入。'
  })

  /** Where the result goes. */
  const outcome = computed((): { text: string; replaces?: boolean } => {
    if (mode.value === 'director') return { text: '新稿会覆盖所选分集的正文，原稿存入历史版本。', replaces: true }
    if (range.targetMode.value === 'batch') {
      const text = '逐集生成，同模型同一时长的已有稿更新，其他模型稿件保留；空正文跳过，技术失败按规则重试一次。'
      const heldCount = written.value.filter(({ id }) => findReplaced(id)).length
      const isMended = isAutomatic.value && range.skipped.value.includes(OF_EQUAL_ORDER)
      const parts = isMended ? '，设置没变、剧本只改了几处的只重修那几段' : ''
      return heldCount > 0
        ? { text: `${text}其中 ${heldCount} 集已有稿件，会被新稿取代${parts}。`, replaces: true }
        : { text }
    }
    const unfinished =
      engine.selectedSkillId.value === FINE_STORYBOARD_SKILL_ID &&
      findFineStoryboardCheckpoint(store.chapterParallelDocuments, store.selectedChapterId)
    if (unfinished) {
      const text = `“${unfinished.title}”还没写完。剧本和要求都没变，就会问你是否接着写；变了，就从头再写一份。不想从头写，可以对创作助理说“继续精细分镜”。`
      return { text, replaces: true }
    }
    const replaced = findReplaced(store.selectedChapterId)
    return replaced
      ? { text: replacementNote(replaced), replaces: true }
      : { text: '新的拆分稿列在本集下方，正文不动。' }
  })

  /** What the script has left behind of the episode's storyboard, where some segments stand. */
  const changed = computed(() => {
    const isOne = mode.value !== 'director' && range.targetMode.value !== 'batch'
    const ofEpisode = store.chapterParallelDocuments.filter(({ chapterId }) => chapterId === store.selectedChapterId)
    const document = isOne ? currentSplitDocument(ofEpisode) : undefined
    const script = getPlainTextFromEditorContent(store.selectedChapter?.content)
    if (!document || !script) return undefined
    const renamed = renamedIn(store)
    const renewal = findRenewal(document, script, renamed)
    if (renewal === 'all') return undefined
    if (renewal.length > 0) return { document, renewal, gone: [] }
    const gone = removedVideos(reportOnScript(document, script, renamed))
    return gone.length > 0 ? { document, renewal, gone } : undefined
  })

  /** Whoever has chosen another style need not buy it new storyboards. */
  const isFollowed = ({ id }: { id: string }) => tellsFormerStyle(findReplaced(id), store.visualStyleProfile)
  const isRestyled = computed(() => isAutomatic.value && requested.value.some(isFollowed))

  return { episode, dialogue, images, outcome, changed, isRestyled }
}
