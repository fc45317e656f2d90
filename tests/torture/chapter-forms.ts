// What is written about a chapter beside its text: its summary and its de-AI version.
import type { Page } from 'playwright-core'
import { chooseFromMore } from '../harness/chapter-studio'
import { button, field } from '../harness/home'
import { discard } from '../harness/workbench'
import { type Desk, inStore, isDrama, type OpenChapter, openAnyChapter, openChapter, saveAll } from './desk'
import { formTextPlace } from './inspection'
import { placeOf } from './ledger'

async function choose(page: Page, menu: string, entry: string): Promise<void> {
  await page.locator('main header').getByRole('button', { name: menu, exact: true }).click()
  await page.locator('.n-dropdown-option').getByText(entry, { exact: true }).click()
}

export const askForSummary = (page: Page, chapter: OpenChapter) =>
  isDrama(chapter) ? choose(page, '本集提炼', '生成集纲') : choose(page, '本章提炼', '生成摘要')
export const chooseHumanizing = (page: Page, entry: string) => choose(page, '去 AI', entry)

/** Often one about which the model thinks. */
async function openSomeChapter(desk: Desk): Promise<OpenChapter> {
  const { ledger, lateAnswers, random } = desk
  const awaited = ledger
    .namesIn()
    .flatMap((book) => ledger.namesIn(book).map((title) => ({ book, title, place: placeOf(book, title) })))
    .filter(({ title }) => lateAnswers.some(({ name }) => name === title))
  if (awaited.length === 0 || random.chance(0.3)) return openAnyChapter(desk)
  return openChapter(desk, random.pick(awaited))
}

/** The form shows the plan of the chapter's item, which tells the same, so others write both as well. */
export async function fillInChapter(desk: Desk): Promise<void> {
  const { studio, ledger, random } = desk
  const { page } = studio
  const chapter = await openSomeChapter(desk)
  const unit = isDrama(chapter) ? '分集' : '章节'
  const place = formTextPlace(chapter.place, '章节摘要')
  const [typed, written] = [random.text(12), random.chance(0.5) ? random.text(12) : '']

  await chooseFromMore(studio, `${unit}信息`)
  const form = page.getByRole('dialog', { name: `编辑${unit}信息`, exact: true })
  await field(form, isDrama(chapter) ? '分集集纲' : '章节摘要').fill(typed)
  if (written) {
    ledger.begin([place, written])
    await inStore(
      desk,
      chapter.book,
      `const { id, outlineItemId } = store.selectedChapter
      store.updateChapter(id, { summary: '${written}' })
      if (outlineItemId) store.updateOutlineItem(outlineItemId, { summary: '${written}' })`,
    )
  }
  const takesOwn = !written || random.chance(0.5)
  if (takesOwn) ledger.begin([place, typed])
  await button(form, '保存修改').click()
  if (written) await button(page, takesOwn ? '用我填写的保存' : '返回修改').click()
  if (!takesOwn) await discard(page)
  await form.waitFor({ state: 'hidden' })
  await saveAll(desk)
}

/** By hand, in the version that a batch may be writing anew. */
export async function correctHumanizedText(desk: Desk): Promise<void> {
  const { studio, ledger, random } = desk
  const { page } = studio
  const chapter = await openSomeChapter(desk)
  const place = formTextPlace(chapter.place, '去 AI 版正文')
  const corrected = random.text(12)
  if (ledger.valueAt(place)) {
    await chooseHumanizing(page, '查看去 AI 版本')
    await page.getByText('编辑结果').click()
    await field(page, '去 AI 版正文').fill(corrected)
    ledger.begin([place, corrected])
    await button(page, '保存修改').click()
    // Nothing is left to save. Of an older text it asks first.
    const saved = button(page, '保存修改').and(page.locator(':disabled'))
    const question = button(page, '仍然保存')
    await question.or(saved).first().waitFor()
    if (await question.isVisible()) await question.click()
    await saved.waitFor()
    await page.keyboard.press('Escape')
    await page.getByRole('dialog').waitFor({ state: 'hidden' })
  } else {
    ledger.begin([place, corrected])
    await inStore(
      desk,
      chapter.book,
      `store.updateChapter(store.selectedChapterId, { humanizedContent: '${corrected}' })`,
    )
  }
  await saveAll(desk)
}
