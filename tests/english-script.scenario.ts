import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { aDocx } from '@main/transfer/testing'
import { aChapter, aCharacter, aPayload, aProject } from '@shared/testing/builders'
import { expect, test } from 'vitest'
import { openStudio } from './harness'
import { openRecord } from './harness/assets'
import { openChapter } from './harness/chapter-studio'
import { button, field, shown } from './harness/home'

const NUMERALS = ['ONE', 'TWO', 'THREE', 'FOUR', 'FIVE', 'SIX', 'SEVEN', 'EIGHT', 'NINE', 'TEN']
const anEpisode = (number: string) => [
  `EPISODE ${number}: THE WEDDING THAT NEVER WAS`,
  "INT. CLARA'S KITCHEN - NIGHT - CONTINUOUS",
  'Clara hides the letter. Nobody moves.',
  `CLARA\n(quietly)\nYou can’t marry him, Mia. Not in episode ${number.toLowerCase()}, and not ever.`,
  'GRANDMA ROSE (V.O.)\nSmile, honey.',
  'MIA\nI already did.',
  'SMASH CUT TO:',
]
const SCRIPT = NUMERALS.map(anEpisode)
const FORMS = {
  'script.txt': async () => SCRIPT.flat().join('\n\n'),
  'script.docx': () => aDocx(SCRIPT.flat().flatMap((part) => part.split('\n'))),
}
const DRAFT = anEpisode('TEN')
  .slice(1)
  .join('\n')
  .replace('I already did.', 'Then I will say no.\nClara (V.O.): Drive.')

test.each(Object.entries(FORMS))('a screenplay in English goes all the way: %s', async (name, contentOf) => {
  const characters = ['Clara', 'Grandma Rose'].map((name) => aCharacter({ id: name, name, description: '厨师' }))
  const projects = [aProject({ projectKind: 'short-drama', dramaMode: 'overseas' })]
  const chapters = [aChapter({ id: 'c1', title: '第1集', content: '' })]
  const studio = await openStudio({ workspace: aPayload({ chapters, characters }, { projects }) })
  const { page, cloud } = studio
  await openChapter(studio, 'c1')
  const file = join(studio.filesDir, name)
  await writeFile(file, await contentOf())
  await studio.chooseFiles([file], () => button(page, '导入正文').click())
  const dialog = page.getByRole('dialog', { name: /^导入/ })
  await dialog.getByText(name).waitFor()
  await button(page, '确认导入').click()
  await dialog.waitFor({ state: 'hidden' })
  const stored = () =>
    studio.query<{ id: string; title: string; content: string }>(
      'SELECT id, title, content FROM chapters ORDER BY sort_order',
    )
  expect(stored().map(({ title }) => title)).toEqual(
    NUMERALS.map((_, at) => `第${at + 1}集：THE WEDDING THAT NEVER WAS`),
  )

  const last = stored().at(-1)!.id
  await openChapter(studio, last)
  await page.getByRole('tab', { name: '资产', exact: true }).click()
  const panel = page.getByRole('tabpanel', { name: '资产' })
  for (const { name } of characters) await panel.getByRole('article', { name }).waitFor()
  const missing = panel.getByRole('list', { name: '正文' }).getByRole('listitem')
  await missing.filter({ hasText: 'MIA' }).waitFor()
  expect(await missing.count()).toBe(2)

  await button(page, '拆分剧本').click()
  await page.getByText(/本集台词 26 字/).waitFor()
  await button(page, '开始拆分').click()
  const { prompt: split } = await cloud.waitForRequest(({ taskType }) => taskType === 'short-drama-script-split')
  expect(split).toContain('人物："Grandma Rose"')
  await expect
    .poll(() => studio.query('SELECT chapter_id AS id FROM chapter_parallel_documents'))
    .toEqual([{ id: last }])

  await page.getByRole('button', { name: '生成剧本' }).click()
  cloud.queueReply('short-drama-episode-draft', DRAFT)
  await page.getByRole('textbox', { name: '正文基调' }).fill('剧本全部用英文写')
  await button(page, '开始生成').click()
  await expect.poll(() => stored().at(-1)!.content).toContain('Clara (V.O.): Drive.')
  const { prompt: draft } = await cloud.waitForRequest(({ taskType }) => taskType === 'short-drama-episode-draft')
  expect(draft).not.toContain('全部使用简体中文')

  await page.evaluate(`location.hash = '#/projects/p1/workbench/characters'`)
  await openRecord(page, 'Clara')
  await page.getByRole('tab', { name: '声音', exact: true }).click()
  await expect
    .poll(() => field(page, '试音台词（只念前 20 个字或 60 个英文字母）').inputValue())
    .toMatch(/^You can’t marry him, Mia\..*\w\.$/)
  await button(page, '生成角色声音').click()
  await shown(page, '角色声音已生成并保存')
  expect(cloud.requestsTo('/api/desktop/audio/generate').map(({ prompt }) => prompt)).toEqual([
    expect.not.stringContaining('普通话'),
  ])
  expect(studio.pageErrors).toEqual([])
})
