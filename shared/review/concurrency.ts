// How many episodes a review works on at once: one more after clean successes, two fewer under pressure.
import { isDeepSeekV4Model } from '@shared/ai/model-families'
import { clamp } from '@shared/values'

const INITIAL_CHAPTER_REVIEW_CONCURRENCY = 5
const MIN_CHAPTER_REVIEW_CONCURRENCY = 2
const MAX_CHAPTER_REVIEW_CONCURRENCY = 10
const LANES_LOST_TO_PRESSURE = 2
const SUCCESSES_PER_LANE_WHILE_RECOVERING = 3
/** So many episodes pass before the provider is trusted to hold the shared prompt prefix. */
const PREFIX_CACHE_WARMUP_SUCCESSES = 2

export interface ChapterReviewConcurrencyController {
  readonly max: number
  readonly current: number
  recordSuccess(): number
  recordPressure(): number
}

export function createChapterReviewConcurrencyController(
  chapterCount: number,
  { prefixCacheWarmupSuccesses = 0 } = {},
): ChapterReviewConcurrencyController {
  const max = clamp(chapterCount, 1, MAX_CHAPTER_REVIEW_CONCURRENCY)
  const min = Math.min(max, MIN_CHAPTER_REVIEW_CONCURRENCY)
  const initial = Math.min(max, INITIAL_CHAPTER_REVIEW_CONCURRENCY)
  let current = initial
  let successes = 0
  let isRecovering = false
  let warmingUp = prefixCacheWarmupSuccesses

  return {
    max,
    get current() {
      return current
    },
    recordSuccess() {
      if (current >= max || --warmingUp > 0) return current
      if (++successes < (isRecovering ? SUCCESSES_PER_LANE_WHILE_RECOVERING : 1)) return current
      successes = 0
      if (++current >= initial) isRecovering = false
      return current
    },
    recordPressure() {
      isRecovering = true
      successes = 0
      current = Math.max(min, current - LANES_LOST_TO_PRESSURE)
      return current
    },
  }
}

/** Only a line with a prefix cache grows beyond the lanes it starts with. */
export function createLanesFor(model: string, chapterCount: number): ChapterReviewConcurrencyController {
  return isDeepSeekV4Model(model)
    ? createChapterReviewConcurrencyController(chapterCount, {
        prefixCacheWarmupSuccesses: PREFIX_CACHE_WARMUP_SUCCESSES,
      })
    : createChapterReviewConcurrencyController(Math.min(INITIAL_CHAPTER_REVIEW_CONCURRENCY, chapterCount))
}

export function describeLanePlan(model: string, chapterCount: number): string {
  const { current, max } = createLanesFor(model, chapterCount)
  return max > current
    ? `${current} 路启动，公共前缀落盘后渐进到 ${MAX_CHAPTER_REVIEW_CONCURRENCY} 路`
    : `${current} 路并行`
}

/**
 * Starts the items in order, never more at once than the controller allows. A worker that answers false has ended
 * without earning a lane. After a stop or a failure nothing new starts; the pool waits for what runs.
 */
export function runAdaptiveChapterReviewWorkerPool<Item>(
  items: readonly Item[],
  lanes: ChapterReviewConcurrencyController,
  worker: (item: Item) => Promise<boolean>,
  shouldStop = () => false,
  onConcurrencyChange: (lanes: number) => void = () => {},
): Promise<void> {
  const waiting = [...items]
  const failures: unknown[] = []
  let active = 0

  async function work(item: Item): Promise<void> {
    if (!(await worker(item))) return
    const before = lanes.current
    if (lanes.recordSuccess() !== before) onConcurrencyChange(lanes.current)
  }

  return new Promise((resolve, reject) => {
    function launch(): void {
      const free = shouldStop() || failures.length ? 0 : Math.max(0, lanes.current - active)
      for (const item of waiting.splice(0, free)) {
        active++
        void work(item)
          .catch((error) => failures.push(error))
          .then(() => {
            active--
            launch()
          })
      }
      if (active > 0) return
      if (failures.length) reject(failures[0])
      else resolve()
    }
    if (items.length) onConcurrencyChange(lanes.current)
    launch()
  })
}
