// What the studio's buttons do: ask what is needed, then generate, or write into the project.

import { type Question, useConfirm } from '@renderer/design/confirm'
import { useAppStore } from '@renderer/store'
import { useMoveQuestion } from '@renderer/workbench/outline/moved-episodes'
import {
  type BoardChange,
  changeGroup,
  episodesWithin,
  findEpisode,
  groupEpisodes,
  hasAdaptationMaterial,
  hasOwnOutline,
  lacksOutline,
  resolveFusionGroup,
  wantsOutline,
} from '@shared/fusion/board'
import { endInterrupted, isInterrupted } from '@shared/fusion/results'
import { placedSourceIds, sourcesOfEpisodes } from '@shared/fusion/source-material'
import type { FusionEpisodeGroup, FusionEpisodeSlot, FusionWorkspaceState } from '@shared/fusion/types'
import type { FusionWords } from '@shared/fusion/words'
import { numberOf, unitNumberOf } from '@shared/outline/next-number'
import { nameRanges } from '@shared/story-state/prompt-text'
import { clamp, uniqueBy } from '@shared/values'
import { computed, type Ref, reactive, ref, watch } from 'vue'
import { asInProject, numbersThere, withoutFormer } from './formal-texts'
import { useGenerationMarks } from './generation/marks'
import { createOutlineGeneration } from './generation/outlines'
import type { GenerationRequest } from './generation/request'
import { createScriptGeneration } from './generation/scripts'
import { LACKS, rewritable, scriptsWanted, wants } from './generation/wanted'
import { isCutOff, materialNote } from './labels'
import type { StudioMessages } from './messages'
import { askToReplace } from './project/ask-to-replace'
import { applyEpisodes, contestedItems, findNewItems, isDeletedThere, isInProject, ownBeside } from './project/outlines'
import { applyScriptToFormal, WRITING } from './project/script'
import { useFusionBoard } from './use-fusion-board'

const FIRST_SCRIPTS = 5
const OUTLINE_HINT = '例如：开场直接进冲突，这一段让女主先赢一次'
const REWRITE_HINT = '例如：压缩开头，让反转提前到中段；留空就换一个写法'

const cutOffQuestion = (episodeNumber: number): Question => ({
  title: `第${episodeNumber}集正文没有写完`,
  content: 'AI 的回答没有写完，这一集断在中间。可以重写这一集，也可以先写入，再自己补完。',
  positiveText: '仍然写入',
})

export type FusionActions = ReturnType<typeof useFusionActions>

interface Dialogs {
  ask(request: GenerationRequest): void
  closePreview(): void
}

export function useFusionActions(words: Readonly<Ref<FusionWords>>, messages: StudioMessages, dialogs: Dialogs) {
  const store = useAppStore()
  const studio = useFusionBoard()
  const marks = useGenerationMarks()
  const outlines = createOutlineGeneration(messages)
  const scripts = createScriptGeneration(messages, outlines)
  const isApplying = ref(false)
  const confirm = useConfirm()
  const mayMove = useMoveQuestion()

  /** What a studio that ended was still generating is no longer under way. */
  function endInterruptedWork(): void {
    const { outlines: episodes, scripts: writing } = marks.open
    if (studio.board && isInterrupted(studio.board) && episodes.length === 0 && !writing)
      studio.updateState(endInterrupted, { history: false })
  }
  watch(() => studio.board !== null && store.selectedProjectId, endInterruptedWork, { immediate: true })
  watch([() => store.outlineItems, () => store.chapters], () => studio.board && studio.takeOver(), { immediate: true })

  const nameNumbers = (numbers: readonly number[]) => nameRanges(numbers, (number) => `第${number}${words.value.unit}`)
  const namesOf = (episodes: readonly FusionEpisodeSlot[]) => nameNumbers(episodes.map((slot) => slot.episodeNumber))

  /** What is there already is paid for again only after its author has read which. The project may number it otherwise. */
  function rewriteQuestion(episodes: readonly FusionEpisodeSlot[], what: string): Question | undefined {
    const count = `${episodes.length} 份`
    const names = namesOf(episodes)
    const there = studio.board ? nameNumbers(numbersThere(store, studio.board, episodes)) : names
    const told = there === names ? names : `${names}（大纲里的${there}）`
    const content = `${told}已有${what}。重写会再次计费，并换掉融合画布上的这 ${count}；之后可以撤销。`
    return episodes.length > 0 ? { title: `重写 ${count}${what}？`, content, positiveText: `重写 ${count}` } : undefined
  }

  function tellRewritten(wanted: readonly FusionEpisodeSlot[], what: keyof typeof LACKS): string {
    const names = namesOf(wanted.filter((slot) => !LACKS[what](asInProject(store, slot))))
    return names && `${names}上次没有重写完，这次接着重写。`
  }

  function materialOf(start: number, end: number): string {
    if (!studio.board) return ''
    const { board } = studio
    const placed = placedSourceIds(board)
    const unplacedCount = board.stagedSources.filter(({ id }) => !placed.has(id)).length
    const all = episodesWithin(board, start, end)
    const missing = all.filter(wants(store.selectedProjectId, 'outline'))
    const asked = [missing, rewritable(store, all)].find(({ length }) => length > 0) ?? all
    const played = asked.map(({ episodeNumber: at }) => sourcesOfEpisodes(board, at, at))
    const bareCount = played.filter(({ length }) => length === 0).length
    const sources = uniqueBy(played.flat(), ({ id }) => id)
    const { unit, outlineShort } = words.value
    const skipped = asked.length < all.length ? `只生成${namesOf(asked)}的${outlineShort}，其余不动。` : ''
    const own = namesOf(asked.filter(hasOwnOutline))
    const replaced = own && `${own}的${outlineShort}是你改过的，会被新的替换。`
    // Only its author knows whether it tells what lies on it by now.
    const isUntold = ({ dirty, appliedAt, outlineItemId, episodeNumber: at }: FusionEpisodeSlot) =>
      dirty || (appliedAt && !outlineItemId && hasAdaptationMaterial(board, at))
    const taken = namesOf(all.filter((slot) => !asked.includes(slot) && isUntold(slot)))
    const kept =
      taken && `${taken}已有正文，${outlineShort}不换；没写进正文的剧情块请拖到后面，或在那一${unit}点“重新生成”。`
    const present = asked.map((slot) => asInProject(store, withoutFormer(slot)))
    const written = namesOf(present.filter(({ scriptDraft }) => scriptDraft?.status === 'confirmed'))
    const bound = written && `${written}已有正文，新${outlineShort}照正文写，剧情块或创作要求另有安排的地方才改。`
    const scriptCount = present.filter(({ scriptDraft }) => scriptDraft?.status === 'candidate').length
    const outdated = scriptCount > 0 ? `有 ${scriptCount} 集正文还没写入，换了${outlineShort}就要重写。` : ''
    return (
      skipped +
      tellRewritten(missing, 'outline') +
      replaced +
      outdated +
      kept +
      bound +
      materialNote(sources, { unplacedCount, bareCount }, unit)
    )
  }

  /** For one group, or for all: these go on where they were stopped, so that nothing is paid for twice. */
  function openBatchRequirement(group?: FusionEpisodeGroup): void {
    if (!studio.board) return
    const { unit, outlineShort } = words.value
    const min = group?.startEpisode ?? 1
    const max = group?.endEpisode ?? studio.board.targetEpisodeCount
    const next = group ? undefined : studio.board.episodes.find(wants(store.selectedProjectId, 'outline'))
    dialogs.ask({
      title: group ? `生成第${min}-${max}${unit}${outlineShort}` : `生成全部${outlineShort}`,
      action: `生成${outlineShort}`,
      unit,
      range: { min, max, start: next?.episodeNumber ?? min, end: max },
      instruction: group ? group.instruction : studio.board.globalInstruction,
      placeholder: OUTLINE_HINT,
      material: ({ start, end }) => materialOf(start, end),
      rewriteQuestion({ start, end }) {
        const all = studio.board ? episodesWithin(studio.board, start, end) : []
        const isWhole = !all.some(wants(store.selectedProjectId, 'outline'))
        return isWhole ? rewriteQuestion(rewritable(store, all), outlineShort) : undefined
      },
      submit({ instruction, ...range }) {
        if (group) void outlines.generateGroup(group.id, instruction, range)
        else void outlines.generateOutlineRange(range, instruction)
      },
    })
  }

  /** Nobody else knows whether a text of his own, under another title, is one of these episodes. */
  function tellOwn(board: FusionWorkspaceState, first: number, last: number): string {
    const deleted = namesOf(episodesWithin(board, first, last).filter((slot) => isDeletedThere(store, slot)))
    const own = ownBeside(store, board)
    const near = own.filter((unit) => clamp(numberOf(unit) ?? 0, first, last) === numberOf(unit))
    const titles = near.map(({ title }) => `“${title}”`).join('、')
    return (
      (deleted && `${deleted}在大纲中已删除，不会写。`) +
      (titles && `${titles}算你另写的。要是写的就是画布上的一集，请先改成同样的标题。`)
    )
  }

  function openScriptBatch(group?: FusionEpisodeGroup): void {
    if (!studio.board) return
    const min = group?.startEpisode ?? 1
    const max = group?.endEpisode ?? studio.board.targetEpisodeCount
    const lacking = (first: number, last: number, isRewrite?: boolean) =>
      scriptsWanted(store, store.selectedProjectId, first, last, isRewrite)
    const [next] = lacking(min, max)
    const start = next?.episodeNumber ?? min
    dialogs.ask({
      title: group ? `生成第${min}-${max}集的正文` : '生成正文',
      action: '生成正文',
      unit: '集',
      range: { min, max, start, end: group ? max : Math.min(max, start + FIRST_SCRIPTS - 1) },
      material({ start: first, end }) {
        const wanted = lacking(first, end)
        const asked = wanted.length > 0 ? wanted : lacking(first, end, true)
        const unplanned = studio.board?.adaptationRunId ? '' : namesOf(asked.filter(lacksOutline))
        const planned = unplanned && `${unplanned}会先生成集纲。`
        return planned + tellRewritten(wanted, 'script') + (studio.board ? tellOwn(studio.board, first, end) : '')
      },
      rewriteQuestion({ start: first, end }) {
        const isWritten = lacking(first, end).length === 0
        return isWritten ? rewriteQuestion(lacking(first, end, true), '正文') : undefined
      },
      submit: ({ start: first, end, isRewrite }) =>
        void scripts.generateSelectedEpisodeRange(first, end, { isRewrite }),
    })
  }

  function openSingleEpisode(episodeNumber: number): void {
    const { unit, outlineShort } = words.value
    dialogs.ask({
      title: `生成第${episodeNumber}${unit}${outlineShort}`,
      action: `生成${outlineShort}`,
      unit,
      // As the form of its group opens.
      instruction: (studio.board && resolveFusionGroup(studio.board, episodeNumber)?.instruction) ?? '',
      placeholder: OUTLINE_HINT,
      material: () => materialOf(episodeNumber, episodeNumber),
      submit: ({ instruction }) => outlines.generateSingleEpisode(episodeNumber, instruction),
    })
  }

  /** Of each rewriting. One that has failed is asked for again in the same words. */
  const rewriteWishes = new Map<string, string>()

  /** A first script is written at once, another one by the author's wishes. */
  function requestEpisodeScriptGeneration(episodeNumber: number): void {
    const episode = studio.board && findEpisode(studio.board, episodeNumber)
    const script = episode && asInProject(store, episode).scriptDraft
    if (!script) {
      void scripts.generateEpisodeScript(episodeNumber)
      return
    }
    const key = `${store.selectedProjectId}/${episodeNumber}`
    const asked = rewriteWishes.get(key) ?? ''
    dialogs.closePreview()
    dialogs.ask({
      title: `重写第${episodeNumber}集正文`,
      action: '重写正文',
      unit: '集',
      instruction: asked === script.instruction ? '' : asked,
      placeholder: REWRITE_HINT,
      submit({ instruction }) {
        rewriteWishes.set(key, instruction)
        void scripts.generateEpisodeScript(episodeNumber, instruction)
      },
    })
  }

  const episodesOf = (numbers: readonly number[]) =>
    studio.board?.episodes.filter(({ episodeNumber }) => numbers.includes(episodeNumber)) ?? []

  async function askAbout(numbers: readonly number[]) {
    const contested = () => (studio.board ? contestedItems(store, studio.board, episodesOf(numbers)) : [])
    const choice = await askToReplace(confirm, words.value.outlineShort, contested)
    if (!choice || !studio.board) return undefined
    return (await mayMove(findNewItems(store, studio.board, episodesOf(numbers)))) ? choice : undefined
  }

  /** Answers the board afterwards, unless none of them could be applied. */
  async function applyOutlines(numbers: readonly number[], note: BoardChange = (board) => board) {
    const projectId = store.selectedProjectId
    const choice = await askAbout(numbers)
    if (!choice || !studio.board || store.selectedProjectId !== projectId) return undefined
    const applying = { warn: messages.warning, keeps: choice === 'keep' }
    const applied = applyEpisodes(store, studio.board, episodesOf(numbers), applying)
    if (applied) studio.updateState(() => note(applied))
    return applied
  }

  async function approveGroup(group: FusionEpisodeGroup): Promise<void> {
    if (!studio.board) return
    const { unit, outlineShort } = words.value
    const range = `第${group.startEpisode}-${group.endEpisode}${unit}${outlineShort}`
    const episodes = groupEpisodes(group, studio.board)
    if (episodes.some((slot) => wantsOutline(asInProject(store, slot))))
      return void messages.warning(`请先生成并检查${range}。`)
    const deleted = episodes.filter((episode) => isDeletedThere(store, episode))
    const numbers = episodes.filter((episode) => !deleted.includes(episode)).map(({ episodeNumber }) => episodeNumber)
    const isWhole = (board: FusionWorkspaceState) =>
      numbers.every((number) => isInProject(store, findEpisode(board, number)))
    const approve = (board: FusionWorkspaceState) =>
      isWhole(board) ? changeGroup(board, group.id, (held) => ({ ...held, reviewStatus: 'approved' })) : board
    const applied = await applyOutlines(numbers, approve)
    if (applied && isWhole(applied)) messages.success(`${range}已确认并同步。`)
    if (deleted.length > 0)
      messages.info(`${namesOf(deleted)}在大纲中已删除，没有重新加入；要加回来，请在画布上单独同步。`)
  }

  async function applySingleEpisode({ episodeNumber }: FusionEpisodeSlot): Promise<void> {
    const applied = await applyOutlines([episodeNumber])
    if (!applied) return
    const number = unitNumberOf(findEpisode(applied, episodeNumber)?.written?.title ?? '') ?? episodeNumber
    messages.success(`第${number}${words.value.unit}已同步到正式${words.value.outlineShort}。`)
  }

  async function applyScript(episodeNumber: number): Promise<void> {
    if (isApplying.value) return
    isApplying.value = true
    try {
      const script = studio.board && findEpisode(studio.board, episodeNumber)?.scriptDraft
      if (script && isCutOff(script) && !(await confirm(cutOffQuestion(episodeNumber)))) return
      await applyScriptToFormal(store, studio, episodeNumber, messages, () => askAbout([episodeNumber]))
    } finally {
      isApplying.value = false
    }
  }

  return reactive({
    openBatchRequirement,
    openScriptBatch,
    openSingleEpisode,
    requestEpisodeScriptGeneration,
    approveGroup,
    applySingleEpisode,
    applyScript,
    undo: () => studio.undo() === WRITING && messages.info('撤销不会动已写入作品的正文；要换回旧正文，请用历史版本。'),
    /** While scripts are written or applied, no other is begun. */
    isScriptBusy: computed(() => isApplying.value || marks.open.scripts !== undefined),
  })
}
