import { execFileSync } from 'node:child_process'
import { readdirSync } from 'node:fs'
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { aDocx, aZip, encodeGbk, epubFiles } from '@main/transfer/testing'
import { aPayload } from '@shared/testing/builders'
import { expect, test } from 'vitest'
import { openStudio, type Studio } from './harness'
import { button } from './harness/home'
import { APP_STORE } from './harness/interface'
import { waitFor } from './waits'

const importDialog = ({ page }: Studio) => page.getByRole('dialog', { name: '批量导入参考作品' })
const storedTexts = ({ userDataDir }: Studio) => readdirSync(join(userDataDir, 'data', 'reference-novels')).sort()
const showView = ({ page }: Studio, view: string) => page.evaluate(`${APP_STORE}.showView('${view}')`)

/** A file that is read only once something is written to it: it holds its batch up. */
function aHeldFile(studio: Studio, name: string): string {
  const path = join(studio.filesDir, name)
  execFileSync('mkfifo', [path])
  return path
}

async function startBatch(studio: Studio, paths: string[], concurrency = '3'): Promise<void> {
  const dialog = importDialog(studio)
  await button(studio.page, '批量导入').first().click()
  await studio.chooseFiles(paths, () => button(studio.page, '选择文件').click())
  await dialog.locator('label').getByText(concurrency, { exact: true }).click()
  await button(studio.page, '开始导入').click()
}

async function writeFiles({ filesDir }: Studio, files: Record<string, string | Buffer>): Promise<string[]> {
  const paths = Object.keys(files).map((name) => join(filesDir, name))
  await Promise.all(Object.values(files).map((content, index) => writeFile(paths[index]!, content)))
  return paths
}

test('books arrive while the author works elsewhere, and their texts last as long as they do', async () => {
  const studio = await openStudio({ workspace: aPayload() })
  const { page } = studio
  const held = aHeldFile(studio, '灯船.txt')
  const others = await writeFiles(studio, {
    '长夜.md': '# 长夜\n\n夜很长。',
    '雨.docx': await aDocx(['雨停了。']),
    '外传.epub': await aZip(epubFiles(['<h1>第1章 潮</h1><p>潮来了。</p>'])),
  })
  await showView(studio, 'deconstruction-library')
  await startBatch(studio, [held, ...others], '2')
  await importDialog(studio).getByText('3/4 本').waitFor()
  await button(page, '在后台继续').click()
  await showView(studio, 'projects')
  await page.evaluate(`${APP_STORE}.updateProject('p1', { title: '改名' })`)
  await waitFor(() => expect(studio.query('SELECT title FROM projects')).toEqual([{ title: '改名' }]))
  expect(storedTexts(studio)).toHaveLength(3)

  await writeFile(held, encodeGbk('第1章 灯\n灯船来了。'))
  await page.getByText('参考作品导入完成：成功 4 本。').waitFor()
  const works = () => studio.query<{ id: string; title: string; notes: string }>('SELECT * FROM reference_works')
  await waitFor(() => expect(works()).toHaveLength(4))
  await studio.restart()

  const texts = new Map<string, unknown>()
  for (const { id, title, notes } of works()) {
    expect(notes).toMatch(/^已导入原文，尚未拆解。适配：/)
    texts.set(title, await studio.call('readReferenceNovelText', id))
  }
  expect(Object.fromEntries(texts)).toEqual({
    灯船: { success: true, content: '第1章 灯\n灯船来了。' },
    长夜: { success: true, content: '# 长夜\n\n夜很长。' },
    雨: { success: true, content: '雨停了。' },
    外传: { success: true, content: expect.stringContaining('潮来了。') },
  })

  const [removed, ...kept] = works()
  await studio.page.evaluate(`${APP_STORE}.removeReferenceWork('${removed!.id}')`)
  await waitFor(() => expect(storedTexts(studio)).toEqual(kept.map(({ id }) => `${id}.txt`).sort()))
  expect(studio.pageErrors).toEqual([])
})

test('a book that cannot be read takes no other with it, and a stopped batch leaves nothing', async () => {
  const studio = await openStudio()
  const { page } = studio
  const paths = await writeFiles(studio, {
    '锁.epub': await aZip({ ...epubFiles(['<p>甲</p>']), 'META-INF/rights.xml': '<rights/>' }),
    '空.txt': '',
    '好.txt': '好书。',
  })
  await showView(studio, 'deconstruction-library')
  await startBatch(studio, paths)
  await page.getByText('2 本未完成', { exact: true }).waitFor()
  const rows = importDialog(studio).getByRole('list', { name: '导入的作品' }).getByRole('listitem')
  expect(await rows.first().innerText()).toContain('暂不支持带 DRM/加密资源的 EPUB，请导入未加密版本。')
  await waitFor(() => expect(studio.query('SELECT title FROM reference_works')).toEqual([{ title: '好' }]))
  expect(await studio.call('readReferenceNovelText', '../x')).toMatchObject({ success: false })
  await importDialog(studio).getByRole('button', { name: '完成', exact: true }).click()

  const held = aHeldFile(studio, '慢.txt')
  await startBatch(studio, [held, ...paths], '1')
  await rows.first().getByText('5%').waitFor()
  await button(page, '全部停止').click()
  await page.getByText('批量导入已停止。').waitFor()
  await writeFile(held, '慢书。')
  await waitFor(async () =>
    expect(await studio.call('cancelReferenceNovelBook', '')).toMatchObject({ error: '没有正在进行的批量任务' }),
  )
  expect(storedTexts(studio)).toHaveLength(1)
  expect(studio.pageErrors).toEqual([])
})
