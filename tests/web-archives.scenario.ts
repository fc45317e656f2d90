import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { aFullBook, BOOK_FILES } from '@main/archives/testing'
import { writeFiles } from '@main/skills/testing'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { button, shown } from './harness/home'
import { openTeam } from './harness/team'
import { openWeb } from './harness/web'

interface GivenFile {
  name: string
  mimeType: string
  buffer: Buffer
}

const anArchive = (name: string, buffer: Buffer): GivenFile => ({ name, mimeType: 'application/zip', buffer })

async function choose(page: Page, file: GivenFile, open: () => Promise<unknown>): Promise<void> {
  const chooser = page.waitForEvent('filechooser')
  // A member answers only once a file was chosen.
  const opened = open()
  await (await chooser).setFiles(file)
  await opened
}

const tick = (page: Page, name: string | RegExp) => page.getByRole('checkbox', { name }).click()

test('an archive of the desktop becomes a work in the browser', async () => {
  const { addStudio, openBrowser } = await openWeb(await openTeam())
  const studio = await addStudio({
    workspace: aFullBook(),
    prepare: (root) => writeFiles(join(root, 'data'), BOOK_FILES),
  })
  const file = join(studio.filesDir, 'book.pvan')
  const exporting = studio.call('exportProjectArchive', { projectId: 'p1' })
  await studio.choosePath(file)
  expect(await exporting).toMatchObject({ success: true })
  const book = anArchive('book.pvan', await readFile(file))

  const { openTab, errors } = await openBrowser()
  const page = await openTab()
  await button(page, '导入').click()
  await choose(page, book, () => button(page, '选择归档').click())
  await button(page, '全选').click()
  await tick(page, /^同意将归档上传/)
  await page.screenshot({ path: '/tmp/wa-1.png' })
  await button(page, '上传并检查').click()
  await shown(page, '待确认')
  await page.screenshot({ path: '/tmp/wa-2.png' })
  await tick(page, /^同意将这份检查结果/)
  await button(page, '确认迁移并新建').click()
  await button(page, '打开项目').click()
  await page.getByRole('main', { name: '作品概览' }).waitFor()
  expect(errors).toEqual([])
})
