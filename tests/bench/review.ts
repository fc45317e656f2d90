// Whether a review's bookkeeping grows faster than the book, with a model that answers at once.
import { aPayload } from '@shared/testing/builders'
import { button } from '../harness/home'
import { aDrama, chooseReview, episodes } from '../harness/review'
import { withStudio } from '../harness/studio'
import type { Figure } from './table'

function timeLightReview(count: number): Promise<number> {
  const workspace = aPayload({ chapters: episodes(count) }, { projects: [aDrama()] })
  return withStudio({ workspace, cloud: { record: false } }, async (studio) => {
    const { page } = studio
    await page.setViewportSize({ width: 1440, height: 900 })
    await page.evaluate("location.hash = '#/projects/p1/chapters/c1'")
    await chooseReview(studio, '轻量审阅', '全本')
    const begun = performance.now()
    await button(page, '开始审阅').click()
    await page.getByText('到各集里处理修改卡').waitFor({ timeout: 300_000 })
    return performance.now() - begun
  })
}

export async function measureReview(): Promise<Figure[]> {
  const reference = await timeLightReview(50)
  const value = await timeLightReview(100)
  return [{ name: 'a light review of 100 episodes', value, reference, against: 'for 50 episodes', atMost: 2.5 }]
}
