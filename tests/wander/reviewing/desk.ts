// The studio's review beside the editor of a window, as its author reads and uses it.
import { useConfirm } from '@renderer/design/confirm'
import ReviewPanel from '@renderer/review/ReviewPanel.vue'
import { useReportHandlers } from '@renderer/review/report/use-report-handlers'
import StudioReview from '@renderer/review/StudioReview.vue'
import { useReviewSetup } from '@renderer/review/setup/use-review-setup'
import { useChapterReview } from '@renderer/review/use-chapter-review'
import { useReviewEntries } from '@renderer/review/use-review-entries'
import { NDialogProvider, NMessageProvider, useMessage } from 'naive-ui'
import { getActivePinia } from 'pinia'
import { vi } from 'vitest'
import { createApp, h } from 'vue'
import type { Page } from '../host'

export type Desk = ReturnType<typeof openDesk>

const held = new Set<{ name: string }>()
const locks = {
  query: async () => ({ held: [...held] }),
  async request(name: string, _: object, work: () => Promise<void>) {
    const lock = { name }
    held.add(lock)
    await work().finally(() => held.delete(lock))
  },
}

/** He agrees to everything. What the page asks and tells him goes to `hear`. */
export function openDesk({ editor }: Page, hear: (text: string) => void) {
  Object.defineProperty(navigator, 'locks', { configurable: true, value: locks })
  Element.prototype.scrollIntoView = () => {}
  vi.mocked(useConfirm).mockReturnValue(async ({ title, content }) => {
    hear(`${title}？${content}`)
    return true
  })
  function setup() {
    const message = useMessage()
    for (const level of ['info', 'success', 'warning', 'error'] as const)
      message[level] = (text) => {
        hear(`${level}: ${text}`)
        return { type: level, destroy() {} } as ReturnType<typeof message.info>
      }
    const review = useChapterReview()
    return { review, choices: useReviewSetup(), entries: useReviewEntries(), report: useReportHandlers() }
  }
  const made: ReturnType<typeof setup>[] = []
  const Desk = {
    setup() {
      made.push(setup())
      return () => [h(StudioReview, { editor: editor.chapterEditor }), h(ReviewPanel)]
    },
  }
  const panel = document.createElement('div')
  const app = createApp(() => h(NMessageProvider, () => h(NDialogProvider, () => h(Desk))))
  const failures: unknown[] = []
  // Thrown at once, one would stop the watchers of all windows, also in every later book.
  app.config.errorHandler = (error) => failures.push(error)
  app.use(getActivePinia()!).mount(panel)
  return { ...made[0]!, panel, failures, close: () => app.unmount() }
}
