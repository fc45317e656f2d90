/*
 * Holds the form that starts a co-reading and turns it into one start mutation. Mode decides what
 * is required: a search needs a name and valid aliases, other modes at least one kind, and both
 * need a listed model and chapters. Starting checks this, asks for consent if an earlier task is
 * still running or awaits review, and hands the request to the reading's `send`.
 */
import { useConfirm } from '@renderer/design/confirm'
import { MAX_ALIAS_LENGTH, MAX_CO_READING_ITEMS, MAX_TARGET_ALIASES } from '@shared/co-reading/limits'
import type { CoReadingTask } from '@shared/co-reading/types'
import type { AssetExtractionType } from '@shared/extraction/types'
import { uniqueTrimmedList } from '@shared/values'
import { computed, ref, watch } from 'vue'
import { taskLabel } from './labels'
import type { CoReading } from './use-co-reading'
import { waitingCoReading } from './waiting'

export function useStartForm(
  { overview, isBlocked, send }: CoReading,
  projectId: () => string,
  preset: AssetExtractionType,
) {
  const confirm = useConfirm()
  const mode = ref<CoReadingTask['mode']>('full')
  const kinds = ref<AssetExtractionType[]>([preset])
  const model = ref<string | null>(null)
  const chapterIds = ref<string[]>([])
  const name = ref('')
  const aliasText = ref('')
  const excerpt = ref('')
  const scanAll = ref(false)

  const isSearch = computed(() => mode.value === 'gap-fill')
  // Splits at commas of either width, at 、 and at line breaks: "甲，乙、丙" gives three pieces.
  const aliases = computed(() => uniqueTrimmedList(aliasText.value.split(/[,，、\r\n]/)))
  const hasValidAliases = computed(
    () => aliases.value.length <= MAX_TARGET_ALIASES && aliases.value.every(({ length }) => length <= MAX_ALIAS_LENGTH),
  )
  // Follows the overview's order, not the order of choosing, and drops ids that it no longer
  // lists.
  const chapters = computed(() => {
    const chosen = new Set(chapterIds.value)
    return overview.value?.chapters.filter(({ id }) => chosen.has(id)) ?? []
  })
  const canStart = computed(() => {
    const hasModel = overview.value?.models.some(({ modelKey }) => modelKey === model.value)
    // If three chapters are chosen and only two are still listed, starting is refused instead of
    // quietly reading fewer.
    const hasChapters = chapters.value.length > 0 && chapters.value.length === chapterIds.value.length
    const hasTarget = isSearch.value ? name.value.trim() !== '' && hasValidAliases.value : kinds.value.length > 0
    return !isBlocked.value && hasModel && hasChapters && hasTarget
  })

  watch(
    () => overview.value?.enabled,
    (isEnabled) => {
      // Undefined means that there is no overview at present, and keeps the choice.
      if (isEnabled === false) chapterIds.value = []
    },
  )
  // A search sends a single kind, so a selection made for another mode is not carried over.
  watch(mode, () => {
    kinds.value = [preset]
  })

  function chooseChapters(ids: string[]): void {
    // A list over the limit is ignored as a whole, and the former choice stays.
    if (ids.length <= MAX_CO_READING_ITEMS) chapterIds.value = ids
  }

  async function mayStart(): Promise<boolean> {
    const waiting = waitingCoReading(overview.value?.tasks ?? [])
    return (
      !waiting ||
      confirm({
        title: '已有一次云端共读',
        content: `${taskLabel(waiting)}。它的结果还没有审核入库，再开始一次会让 AI 重新通读，并再次计费。`,
        positiveText: '仍然开始',
      })
    )
  }

  async function start(): Promise<void> {
    if (!canStart.value || !(await mayStart())) return
    // A blank excerpt is left out of the target altogether.
    const clue = excerpt.value.trim()
    const target = {
      name: name.value.trim(),
      aliases: aliases.value,
      ...(clue && { excerpt: clue }),
      scanAll: scanAll.value,
    }
    await send({
      action: 'start',
      projectId: projectId(),
      operationId: crypto.randomUUID(),
      mode: mode.value,
      model: model.value ?? '',
      kinds: isSearch.value ? kinds.value.slice(0, 1) : kinds.value,
      chapters: chapters.value.map(({ id, revision }) => ({ id, revision })),
      ...(isSearch.value && { target }),
    })
  }

  return {
    ...{ mode, kinds, model, chapterIds, name, aliasText, excerpt, scanAll },
    ...{ isSearch, hasValidAliases, canStart, chooseChapters, start },
  }
}
