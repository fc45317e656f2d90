import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { aFullBook, BOOK_FILES } from '@main/archives/testing'
import { writeFiles } from '@main/skills/testing'
import { extractDocxText } from '@main/transfer/reading/docx'
import type { Download, Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { fromBufferPromise } from 'yauzl'
import { button, shown } from './harness/home'
import { APP_STORE } from './harness/interface'
import type { Studio } from './harness/studio'
import { openTeam } from './harness/team'
import { callWeb, openWeb } from './harness/web'

const ARCHIVES = '/api/vq-web/archives'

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

async function downloaded(page: Page, start: () => Promise<unknown>): Promise<Download & { bytes: Buffer }> {
  const waiting = page.waitForEvent('download')
  await start()
  const download = await waiting
  return Object.assign(download, { bytes: await readFile(await download.path()) })
}

async function namesInZip(bytes: Buffer): Promise<string[]> {
  const names: string[] = []
  const zip = await fromBufferPromise(bytes)
  for await (const { fileName } of zip.eachEntry()) names.push(fileName)
  return names.sort()
}

const tick = (page: Page, name: string | RegExp) => page.getByRole('checkbox', { name }).click()
const projectCount = (page: Page) => page.evaluate<number>(`${APP_STORE}.projects.length`)

async function exportBook(studio: Studio): Promise<Buffer> {
  const file = join(studio.filesDir, 'book.pvan')
  const exporting = studio.call('exportProjectArchive', { projectId: 'p1' })
  await studio.choosePath(file)
  expect(await exporting).toMatchObject({ success: true })
  return readFile(file)
}

test('a work travels from the desktop into a browser and out again, and a lost answer makes no second one', async () => {
  const { cloud, addStudio, openBrowser } = await openWeb(await openTeam())
  const prepare = (root: string) => writeFiles(join(root, 'data'), BOOK_FILES)
  const book = await exportBook(await addStudio({ workspace: aFullBook(), prepare }))
  const { openTab, errors } = await openBrowser()
  const page = await openTab()

  await button(page, '导入').click()
  await choose(page, anArchive('book.pvan', book), () => button(page, '选择归档').click())
  await button(page, '全选').click()
  await tick(page, /^同意将归档上传/)
  await button(page, '上传并检查').click()
  await shown(page, '待确认')
  await tick(page, /^同意将这份检查结果/)
  await button(page, '确认迁移并新建').click()
  await button(page, '打开项目').click()
  await page.getByRole('main', { name: '作品概览' }).waitFor()

  const projectId = await page.evaluate<string>(`${APP_STORE}.selectedProjectId`)
  const saved = (member: Parameters<typeof callWeb>[1], request: unknown) =>
    downloaded(page, async () => expect(await callWeb(page, member, request as never)).toMatchObject({ success: true }))
  const archive = await saved('exportProjectArchive', { projectId, projectTitle: '雾港来信' })
  expect(archive.suggestedFilename()).toMatch(/^雾港来信-.*\.pvan$/)
  const cast = await saved('exportCharacterAssets', { projectId })
  expect(await namesInZip(cast.bytes)).toEqual(['林晚-当前音色.wav', '林晚-角色图-1.png'])

  await button(page, '继续创作').click()
  await page.getByRole('treeitem', { name: '第1章：夜渡', exact: true }).click({ button: 'right' })
  const document = await downloaded(page, () => page.getByText('导出 DOCX').click())
  expect(document.suggestedFilename()).toBe('第1章：夜渡.docx')
  expect((await extractDocxText(document.bytes)).text).toBe('第1章：夜渡\n正文1\n')
  await shown(page, '已导出《第1章：夜渡》DOCX')

  await page.goto(cloud.url)
  await button(page, '导入').click()
  await page.getByRole('tab', { name: '旧网页小归档' }).click()
  async function send(name: string, bytes: Buffer, buttonName: string) {
    await choose(page, anArchive(name, bytes), () =>
      page.getByRole('button', { name: /^(选择 Web v2 归档|更换文件)$/ }).click(),
    )
    await tick(page, /^同意上传/)
    await button(page, buttonName).click()
  }
  const RETRY = '使用同一请求编号重试并取回结果'
  // The browser itself sends a request again whose connection breaks.
  const losing = cloud.fault({ path: ARCHIVES, close: 'before-answer', times: Infinity })
  await send('旧.pvan', book, '上传并新建项目')
  await page.getByText('请求结果待核对。').waitFor()
  losing.release()
  await send('旧.pvan', archive.bytes, RETRY)
  await shown(page, '安全重试必须选择与最初提交内容完全相同的归档文件。')
  const answer = cloud.fault({ path: ARCHIVES, stall: 'headers' })
  await send('改名.pvan', book, RETRY)
  await page.getByRole('tab', { name: '项目归档' }).click()
  answer.release()
  await page.getByRole('main', { name: '作品概览' }).waitFor()
  expect(await projectCount(page)).toBe(2)

  expect(await callWeb(page, 'importProjectArchive', { filePath: '/etc/passwd' })).toMatchObject({
    success: false,
    error: '请重新选择要导入的归档',
  })
  // The picture is the first entry; its bytes follow its name.
  const damaged = Buffer.from(book)
  damaged.fill(0, damaged.indexOf('.png') + 4, damaged.indexOf('.png') + 10)
  let filePath = ''
  await choose(page, anArchive('坏.pvan', damaged), async () => {
    const answer = await callWeb(page, 'inspectProjectArchive', {})
    expect(answer).toMatchObject({ success: true, preview: { projectTitle: '雾港来信' } })
    if (answer.success) filePath = answer.filePath
  })
  expect(await callWeb(page, 'importProjectArchive', { filePath })).toMatchObject({
    success: false,
    error: expect.stringContaining('归档包内的文件已损坏'),
  })
  await page.reload()
  await page.getByRole('main', { name: '作品概览' }).waitFor()
  expect(await projectCount(page)).toBe(2)
  expect(errors).toEqual([])
})
