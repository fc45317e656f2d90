// Lists of a book with 3,000 chapters, as work for the page's thread.
import { join } from 'node:path'
import { delay } from '@shared/async/waits'
import { createLargeWorkspace } from '@shared/testing/large-workspace'
import { APP_STORE } from '../harness/interface'
import { withStudio } from '../harness/studio'
import { writeLibrary } from './library'
import { pageWorkOf } from './processor'
import type { Figure } from './table'
import { median } from './timing'

const ROUNDS = 7
/** Until everything that the last step set going has come to rest. */
const REST_MS = 2500
const WORD = '码头上的灯一盏接一盏'

const typeInSearch = (text: string) => `{
  const box = document.querySelector('[aria-label=搜索项目内容]')
  box.value = '${text}'
  box.dispatchEvent(new Event('input'))
}`

export function measureLongLists(): Promise<Figure[]> {
  const library = createLargeWorkspace({ books: 1, chaptersPerBook: 3000 })
  const prepare = (userDataDir: string) => writeLibrary(join(userDataDir, 'data'), library)
  return withStudio({ prepare }, async ({ page }) => {
    async function work(count: number, expressionOf: (round: number) => string): Promise<number> {
      const times: number[] = []
      for (let round = 0; round < count; round++) {
        await delay(REST_MS)
        times.push(await pageWorkOf(page, expressionOf(round)))
      }
      return median(times)
    }

    await page.setViewportSize({ width: 1440, height: 900 })
    await page.evaluate(`${APP_STORE}.openProject('book-0')`)
    const visits = ROUNDS * 2
    const opening = await work(visits, (round) => `${APP_STORE}.setPanel('${round % 2 ? 'outline' : 'threads'}')`)
    const item = (round: number) => `'book-0-outline-${round}'`
    const moving = await work(ROUNDS, (round) => `${APP_STORE}.moveOutlineItem(${item(round)}, ${item(round + 2)})`)
    const saving = await work(
      ROUNDS,
      (round) => `${APP_STORE}.updateOutlineItem(${item(round)}, { title: '改名 ${round}' })`,
    )

    const box = page.getByLabel('搜索项目内容')
    await box.fill(WORD[0]!)
    await box.press('Enter')
    await page.locator('[aria-busy=false] h2').waitFor()
    const letter = await work(ROUNDS, (round) => typeInSearch(WORD.slice(0, round + 2)))
    return [
      { name: 'The outline opens with 3,000 nodes', value: opening, atMost: 100 },
      { name: '  a node is moved', value: moving, atMost: 50 },
      { name: '  a node is saved', value: saving, atMost: 50 },
      { name: 'Search in 3,000 chapters, per further letter', value: letter, atMost: 50 },
    ]
  })
}
