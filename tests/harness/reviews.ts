// Begins a review from a view of the test's own, whatever engine the panel would get its views from.
import type { AssetExtractionView } from '@shared/extraction/view'
import type { Page } from 'playwright-core'

const FIND_EXTRACTION = `(function find(node) {
  const inner = node?.component ? [node.component.subTree] : Array.isArray(node?.children) ? node.children : []
  return node?.props?.extraction ?? inner.map(find).find(Boolean)
})(document.querySelector('#app')._vnode)`

export const reviewDialog = (page: Page) => page.getByRole('dialog', { name: /^审核.+候选$/ })

/** No run stands behind such a review, so nobody is told of its completion. Needed again after each start. */
export async function detachReviewFromRun(page: Page): Promise<void> {
  await page.locator('button', { hasText: '从正文提取' }).waitFor()
  await page.evaluate(`void (${FIND_EXTRACTION}.job.acknowledge = async () => {})`)
}

/** To the asset panel that is open. */
export async function publishView(page: Page, view: AssetExtractionView): Promise<void> {
  await detachReviewFromRun(page)
  await page.evaluate(`${FIND_EXTRACTION}.review.publish(${JSON.stringify(view)})`)
  await reviewDialog(page).waitFor()
}

export async function closeReview(page: Page, name: '完成审核' | '稍后审核'): Promise<void> {
  await reviewDialog(page).getByRole('button', { name }).click()
  await reviewDialog(page).waitFor({ state: 'hidden' })
}

/** The drafts on disk, by the key of their row. */
export function storedDrafts(page: Page): Promise<Record<string, unknown>> {
  return page.evaluate(`new Promise((resolve) => {
    const opening = indexedDB.open('plotvane-asset-extraction-reviews')
    opening.onsuccess = () => {
      const all = opening.result.transaction('reviews').objectStore('reviews').getAll()
      all.onsuccess = () => resolve(Object.fromEntries(all.result.map(({ key, review }) => [key, review])))
      opening.result.close()
    }
  })`)
}
