import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { normalizeReferenceWorks } from '@shared/knowledge/reference-works'
import { aPayload } from '@shared/testing/builders'
import { expect, test } from 'vitest'
import { openStudio } from './harness'
import { button, field, shown } from './harness/home'
import { closeTask } from './harness/long-text-pages'
import { waitFor } from './waits'

const CHAPTERS = Array.from({ length: 24 }, (_, at) => `第${at + 1}章 夜航\r\n沈舟第${at + 1}次上了灯船。\r\n`)
const TEXT = `《灯船》\r\n佚名\r\n\r\n${CHAPTERS.join('')}`

test('an author takes a novel apart on the page and opens a fusion project from it', async () => {
  const metadata = { importedOnly: true, sourceForm: 'prose', workKind: 'novel-long' }
  const studio = await openStudio({
    workspace: aPayload(
      {},
      {
        referenceWorks: normalizeReferenceWorks([{ id: 'reference-1', title: '灯船', fileName: '灯船.txt', metadata }]),
      },
    ),
    prepare(userDataDir) {
      const folder = join(userDataDir, 'data', 'reference-novels')
      mkdirSync(folder, { recursive: true })
      writeFileSync(join(folder, 'reference-1.txt'), TEXT)
    },
  })
  let { page } = studio
  const enabled = (name: string) => waitFor(async () => expect(await button(page, name).isEnabled()).toBe(true))
  const stored = () => JSON.stringify(studio.query('SELECT * FROM adaptation_deconstruction_runs'))

  await button(page, '拆书知识库').click()
  await button(page, '改编拆书').click()
  await button(page, '开始改编拆书').click()
  await shown(page, '请先输入主角名字。')
  await field(page, '主角名字').fill('沈舟')
  await button(page, '开始改编拆书').click()
  await closeTask(page)
  await enabled('确认阶段，拆出剧情卡')
  await field(page, '阶段标题').first().fill('上船')

  // What stands in a field is kept when the window closes.
  await studio.restart()
  page = studio.page
  await button(page, '拆书知识库').click()
  await button(page, '改编拆书').click()
  await waitFor(async () => expect(await field(page, '阶段标题').first().inputValue()).toBe('上船'))
  await button(page, '确认阶段，拆出剧情卡').click()
  await closeTask(page)
  await enabled('仅补拆缺口')
  await page
    .getByRole('button', { name: /^第 1 章至/ })
    .first()
    .click()
  await field(page, '我的备注').fill('留着雨夜')
  await page.keyboard.press('Escape')
  await button(page, '确认剧情卡').click()
  await shown(page, '剧情卡已确认；角色与人物关系正在后台自动整理，不会阻塞进入 Fusion。')
  await page.getByRole('button', { name: /^角色与关系/ }).click()
  await enabled('确认角色与关系')
  await page
    .getByRole('button', { name: /^进入融合开书/ })
    .first()
    .click()
  await waitFor(() => expect(stored()).toMatch(/上船.*留着雨夜/s))
  await button(page, '进入融合开书').last().click()
  await shown(page, '已创建 80 集融合开书项目。')
  await waitFor(() => expect(JSON.stringify(studio.query('SELECT title FROM projects'))).toContain('灯船｜80集改编'))
  expect(studio.pageErrors).toEqual([])
})
