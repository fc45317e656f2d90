// Whether the panels around a long storyboard slow down the writing in it.
import { aPayload } from '@shared/testing/builders'
import { sampleProse } from '@shared/testing/large-workspace'
import { getPlainTextFromEditorContent } from '@shared/text/plain-text'
import type { Page } from 'playwright-core'
import { button } from '../harness/home'
import { aDrama, anEpisode } from '../harness/review'
import { aCheckedStoryboard } from '../harness/storyboard'
import { withStudio } from '../harness/studio'
import type { Frame } from './frames'
import type { Figure } from './table'
import { BURSTS, typeBurst, usualKey } from './writing'

const SEGMENTS = 50

async function togglePanels(page: Page): Promise<void> {
  await button(page, '右栏').click()
  await page.getByRole('button', { name: /(查看详情|收起)$/ }).click()
}

export async function measureStoryboards(): Promise<Figure[]> {
  const episode = anEpisode(1)
  const storyboard = aCheckedStoryboard(episode.content, SEGMENTS, { mark: sampleProse(400, 1) })
  const length = getPlainTextFromEditorContent(storyboard.content).length
  const workspace = aPayload({ chapters: [episode], chapterParallelDocuments: [storyboard] }, { projects: [aDrama()] })
  return withStudio({ workspace, cloud: { record: false } }, async ({ page }) => {
    await page.setViewportSize({ width: 1440, height: 900 })
    await page.evaluate("location.hash = '#/projects/p1/chapters/c1'")
    await page.getByRole('treeitem', { name: /^自动分镜/ }).click()
    await page.getByRole('tab', { name: '分段精修' }).click()
    await page.getByRole('button', { name: /查看详情/ }).click()
    const frames = { open: [] as Frame[], closed: [] as Frame[] }
    for (let burst = 0; burst < BURSTS; burst++) {
      frames.open.push(...(await typeBurst(page, '.manuscript', burst)))
      await togglePanels(page)
      frames.closed.push(...(await typeBurst(page, '.manuscript', burst)))
      await togglePanels(page)
    }
    return [
      {
        name: `A key in a storyboard of ${length} characters, report and segments open`,
        value: usualKey(frames.open),
        reference: usualKey(frames.closed),
        against: 'with both closed',
        atMost: 1.5,
      },
    ]
  })
}
