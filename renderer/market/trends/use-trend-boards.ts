/*
 * Holds the state of the trends page: the boards, the chosen one, its two files as read, and
 * whether they are loading or failed. loadAll reads the list of boards, picks one and hands over
 * to switchBoard, which fetches the files of that board. Both take a number from one shared
 * counter and compare it after waiting, so a later call makes an earlier one give up. Before
 * loadAll has filled the boards, switchBoard finds nothing and returns.
 */
import { platformApi } from '@renderer/platform/api'
import { errorMessage } from '@shared/values'
import { computed, ref, shallowRef } from 'vue'
import {
  type MarketSummary,
  type RankLists,
  readBoards,
  readMarketSummary,
  readRankLists,
  type TrendBoard,
  type TrendCategory,
} from './feed'

const FIRST_PERIOD = '7'

export function useTrendBoards() {
  const boards = shallowRef<TrendBoard[]>([])
  const board = shallowRef<TrendBoard>()
  const summary = shallowRef<MarketSummary>()
  const lists = shallowRef<RankLists>()
  const period = ref(FIRST_PERIOD)
  const category = shallowRef<TrendCategory>()
  const source = ref('')
  const error = ref('')
  // True from the start, so the page doesn't look empty before the first load.
  const isLoading = ref(true)

  /** Counts what the author asked for. What comes of an earlier wish is dropped. */
  let latest = 0

  async function readFile(path: string, force: boolean, run: number): Promise<unknown> {
    const answer = await platformApi.fetchFanqieTrends({ path, force })
    if (!answer.success) throw new Error(answer.error || '加载失败')
    if (answer.data === undefined || answer.data === null) throw new Error('加载失败')
    // An overtaken request still returns its data, but may not change the label of the newer one.
    if (answer.mirror && run === latest) source.value = `${answer.fromCache ? '缓存' : '镜像'} · ${answer.mirror}`
    return answer.data
  }

  async function switchBoard(slug: string, force = false): Promise<void> {
    const next = boards.value.find((entry) => entry.slug === slug)
    // Returns before the counter rises, so an unknown slug doesn't cancel a load under way.
    if (!next) return
    const run = ++latest
    board.value = next
    period.value = FIRST_PERIOD
    // Cleared before the fetch, or the old board's data would stand under the new name.
    summary.value = lists.value = category.value = undefined
    error.value = ''
    isLoading.value = next.isReady
    if (!next.isReady) return
    try {
      // If either file fails, neither is shown.
      const [summaryFile, listsFile] = await Promise.all([
        readFile(`data/${slug}/market_summary.json`, force, run),
        // The feed spells it so.
        readFile(`api/${slug}/lastest/all.json`, force, run),
      ])
      if (run !== latest) return
      summary.value = readMarketSummary(summaryFile)
      lists.value = readRankLists(listsFile)
      category.value = lists.value.categories[0]
    } catch (failure) {
      if (run !== latest) return
      error.value = `加载榜单「${next.name}」失败：${errorMessage(failure)}`
    }
    // Overtaken runs have returned above, so they can't end the loading of a newer one.
    isLoading.value = false
  }

  async function loadAll(force = false): Promise<void> {
    const run = ++latest
    isLoading.value = true
    error.value = ''
    // Without a list, readBoards still gives the built-in boards, marked as having no files.
    const file = await readFile('api/boards.json', force, run).catch(() => undefined)
    if (run !== latest) return
    boards.value = readBoards(file)
    const ready = boards.value.filter(({ isReady }) => isReady)
    // The chosen board stays if it still has files; then comes the first with files, then the
    // first of all.
    const shown = ready.find(({ slug }) => slug === board.value?.slug) ?? ready[0] ?? boards.value[0]
    // switchBoard raises the counter itself, so this run counts as overtaken from here on.
    if (shown) await switchBoard(shown.slug, force)
  }

  return {
    boards,
    board,
    summary,
    lists,
    period,
    category,
    source,
    error,
    isLoading,
    /** The day of the data, and the day that they are compared with. */
    dates: computed(() => {
      if (!summary.value) return '—'
      const { date, prevDate } = summary.value
      return [`数据日期 ${lists.value?.date || date || '—'}`, prevDate && `对比 ${prevDate}`]
        .filter(Boolean)
        .join(' · ')
    }),
    periodData: computed(() => summary.value?.periods.find(({ key }) => key === period.value)),
    loadAll,
    switchBoard,
  }
}
