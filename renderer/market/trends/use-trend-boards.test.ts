/*
 * Runs the trend state against a fake host that can hold back single files. The tests cover which
 * board is shown first, what a refresh keeps, and that an answer or failure arriving late leaves
 * the newer choice alone. Files carry their own path as their date, so an expectation can tell
 * which one was shown.
 */
import { installFakeBridge } from '@renderer/testing/fake-bridge'
import { deferred } from '@shared/async/waits'
import type { TrendsFetchResult } from '@shared/channels/trends'
import { expect, test } from 'vitest'
import { useTrendBoards } from './use-trend-boards'

/**
 * male-new stands last but is a leading board, so it comes before a and b and is the first one
 * with files.
 */
const BOARDS = { boards: [{ slug: 'a', name: '甲榜' }, { slug: 'b', name: '乙榜' }, { slug: 'male-new' }] }

const file = (data: unknown, fromCache = false): TrendsFetchResult => ({
  success: true,
  data,
  fromCache,
  fetchedAt: 0,
  mirror: 'm',
})

/** The host answers at once with a file that names its path, unless the path stands in `held`. */
function openBoards() {
  const held = new Map<string, Promise<TrendsFetchResult>>()
  const forced: boolean[] = []
  installFakeBridge({
    fetchFanqieTrends: async ({ path, force }) => {
      // One entry for each request, so the length also counts them.
      forced.push(force === true)
      return held.get(path) ?? file(path === 'api/boards.json' ? BOARDS : { date: path })
    },
  })
  return { trends: useTrendBoards(), held, forced }
}

test('the first board with data is shown, and a refresh stays on the chosen one', async () => {
  const { trends, forced } = openBoards()
  expect([trends.isLoading.value, trends.dates.value]).toEqual([true, '—'])
  await trends.loadAll()
  expect([trends.board.value?.slug, trends.isLoading.value, trends.source.value]).toEqual([
    'male-new',
    false,
    '镜像 · m',
  ])

  await trends.switchBoard('female-new')
  expect([trends.board.value?.name, trends.summary.value, trends.isLoading.value]).toEqual([
    '女频新书榜',
    undefined,
    false,
  ])
  await trends.switchBoard('b')
  trends.period.value = '30'
  // Forgets the earlier requests, so that only those of the refresh are compared.
  forced.length = 0
  await trends.loadAll(true)
  // The three are the board list and the two files of the board. The chosen board stays, but the
  // period goes back to the first.
  expect([trends.board.value?.slug, trends.period.value, forced]).toEqual(['b', '7', [true, true, true]])
})

test.each<[string, TrendsFetchResult]>([
  ['answer', file({ date: 'late' }, true)],
  ['failure', { success: false, error: '断线' }],
])('the late %s of a board does not reach the one chosen after it', async (_, answer) => {
  const { trends, held } = openBoards()
  await trends.loadAll()
  const slow = deferred<TrendsFetchResult>()
  // Only the list file of a is held back; its summary arrives, yet the board waits for both.
  held.set('api/a/lastest/all.json', slow.promise)
  const earlier = trends.switchBoard('a')
  await trends.switchBoard('b')
  slow.resolve(answer)
  // Without this wait the checks could run before the late result has had its chance to do harm.
  await earlier
  expect(trends.lists.value?.date).toBe('api/b/lastest/all.json')
  expect([trends.board.value?.name, trends.error.value, trends.source.value]).toEqual(['乙榜', '', '镜像 · m'])

  // The held file is settled by now, so the same result does show once its board is the current
  // choice.
  await trends.switchBoard('a')
  if (answer.success) expect([trends.lists.value?.date, trends.source.value]).toEqual(['late', '缓存 · m'])
  else expect(trends.error.value).toBe('加载榜单「甲榜」失败：断线')
})
