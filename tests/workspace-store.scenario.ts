import { join } from 'node:path'
import { openDatabase } from '@main/support/sqlite'
import { aMutation } from '@main/workspace/testing'
import { aChapter, aParallelDocument, aPayload } from '@shared/testing/builders'
import { expect, onTestFinished, test } from 'vitest'
import { openStudio } from './harness'
import { expectText, openChapter, readyToWrite, storedBody, typeAtEnd, untilSaved } from './harness/chapter-studio'
import { desktopBox } from './harness/driver'

test('an acknowledged chapter survives a hard stop of the host', async () => {
  const studio = await openStudio({
    signIn: false,
    workspace: aPayload({ chapters: [aChapter({ content: '<p>旧稿</p>' })] }),
  })
  const mutations = [aMutation('c1', { content: '<p>新的一段</p>' })]
  expect(await studio.call('mutateWorkspaceBatch', { mutations })).toMatchObject({ success: true })
  await studio.killHost()

  await studio.start()
  const answer = await studio.call('readChapterFromDb', { projectId: 'p1', chapterId: 'c1' })
  expect(answer).toMatchObject({ result: { content: '<p>新的一段</p>' } })
})

test('text outlasts a reload in the middle of a save and a database that another program has locked', async () => {
  const chapterParallelDocuments = [aParallelDocument({ skillName: '镜头表' })]
  const studio = await openStudio({
    workspace: aPayload({ chapters: [aChapter({ content: '<p>甲</p>' })], chapterParallelDocuments }),
  })
  const { page } = studio
  const stored = (table: string) => studio.query<{ content: string }>(`SELECT content FROM ${table} ORDER BY rowid`)
  await openChapter(studio, 'c1')

  await page.getByRole('treeitem', { name: '镜头表' }).click()
  await expectText(studio, '分镜')
  await typeAtEnd(studio, '一场')
  await page.getByRole('treeitem', { name: '新增章节' }).click()
  await readyToWrite(studio)
  await typeAtEnd(studio, '新的开头')
  await studio.reload()
  expect(stored('chapters')).toEqual([{ content: '<p>甲</p>' }, { content: '<p>新的开头</p>' }])
  expect(stored('chapter_parallel_documents')).toEqual([{ content: '<p>分镜一场</p>' }])

  await openChapter(studio, 'c1')
  await expectText(studio, '甲')
  const other = openDatabase(join(studio.userDataDir, 'data', 'workspace.db'))
  onTestFinished(() => void other.close())
  other.exec('BEGIN IMMEDIATE')
  await typeAtEnd(studio, '乙')
  await page.getByText('本地数据读写异常').waitFor()
  other.exec('ROLLBACK')
  await page.keyboard.press('Control+s')
  await untilSaved(studio)
  expect([storedBody(studio, 'c1'), studio.pageErrors]).toEqual(['<p>甲乙</p>', []])

  // After this reload the text waits in the host alone: the new page has nothing to save.
  other.exec('BEGIN IMMEDIATE')
  await typeAtEnd(studio, '丙')
  await studio.reload()
  await studio.closeWindow()
  await desktopBox(page).getByText('本地数据库正被占用').waitFor()
  await studio.pressInBox('返回')
  other.exec('ROLLBACK')
  await studio.reload()
  expect(storedBody(studio, 'c1')).toBe('<p>甲乙丙</p>')
})
