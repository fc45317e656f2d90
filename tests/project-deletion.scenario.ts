import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { aBook, dumpRows, filesUnder, portraitOf } from '@main/projects/testing'
import { writeFiles } from '@main/skills/testing'
import { aMutation } from '@main/workspace/testing'
import { aPayload, aProject } from '@shared/testing/builders'
import { expect, test } from 'vitest'
import { openStudio, type Studio } from './harness'
import { button } from './harness/home'
import { APP_STORE } from './harness/interface'
import { waitFor } from './waits'

const dataOf = (studio: Studio) => join(studio.userDataDir, 'data')
const assetsOf = (studio: Studio) => filesUnder(join(dataOf(studio), 'assets'))
const rowsOf = (studio: Studio) =>
  dumpRows((sql) => studio.query(sql)).filter((row) => !/^(?:performance_events|app_settings) /.test(row))
const card = (studio: Studio, name: string) => studio.page.getByRole('article', { name, exact: true })

async function askToDelete(studio: Studio, title: string): Promise<void> {
  await card(studio, title).hover()
  await card(studio, title).getByRole('button', { name: '项目菜单' }).click()
  await studio.page.getByText('删除项目', { exact: true }).click()
  await button(studio.page, '确认删除').click()
}

test.each(['sound', 'broken'])(
  'a project goes once nobody borrows from it, with a %s workspace.json',
  async (state) => {
    const books = {
      lender: aBook('lender'),
      borrower: aBook('borrower', { portrait: portraitOf('lender') }),
      third: aBook('third'),
    }
    const projects = Object.keys(books).map((id) => aProject({ id, title: id }))
    const studio = await openStudio({
      workspace: aPayload({}, { projects, workspaces: books }),
      prepare: (root) =>
        writeFiles(join(root, 'data'), { [portraitOf('lender')]: 'lent', [portraitOf('third')]: 'third' }),
    })
    const { page } = studio
    if (state === 'broken') writeFiles(dataOf(studio), { 'workspace.json': '{"projects": [' })
    const save = () => page.evaluate(`${APP_STORE}.persistWorkspace()`)
    await save()
    const heldByLateWindow = await page.evaluate<string>(`JSON.stringify(${APP_STORE}.serializeWorkspaceState())`)
    const untouched = [rowsOf(studio), assetsOf(studio)]

    await askToDelete(studio, 'lender')
    await page
      .getByText('该项目的素材仍被未删除项目引用，已停止清理以保护正在使用的项目；请先在引用项目中保存独立副本')
      .waitFor()
    expect([rowsOf(studio), assetsOf(studio)]).toEqual(untouched)

    expect(await page.evaluate(`${APP_STORE}.ensureProjectAssetPathsOwnedByProject('borrower')`)).toBe(true)
    await save()
    const isOfLender = (row: string) => row.includes('"lender"')
    const ofOthers = rowsOf(studio).filter((row) => !isOfLender(row))
    await button(page, '确认删除').click()
    await page.getByText('已删除项目并清理本机资产').waitFor()
    await card(studio, 'lender').waitFor({ state: 'detached' })
    await save()
    const rows = rowsOf(studio)
    expect(rows.filter((row) => !isOfLender(row))).toEqual(ofOthers)
    expect(rows.filter(isOfLender)).toEqual([expect.stringMatching(/^deleted_local_projects /)])
    expect(assetsOf(studio)).toEqual({
      'projects/borrower/characters/borrower-hero/1.png': 'lent',
      'projects/third/characters/third-hero/1.png': 'third',
    })
    const legacyFile = readFileSync(join(dataOf(studio), 'workspace.json'), 'utf8')
    if (state === 'broken') expect(legacyFile).toBe('{"projects": [')
    else expect(Object.keys(JSON.parse(legacyFile).workspaces)).toEqual(['borrower', 'third'])

    const lateSave = JSON.parse(heldByLateWindow)
    expect(await studio.call('saveWorkspace', lateSave)).toMatchObject({ skipped: true })
    // Even one that claims to be up to date.
    expect(await studio.call('saveWorkspace', { ...lateSave, __cloudSyncGeneration: 99 })).toMatchObject({
      success: true,
    })
    const mutations = [aMutation('lender-c1', { content: '<p>迟到</p>' }, 'lender')]
    expect(await studio.call('mutateWorkspaceBatch', { mutations })).toMatchObject({
      error: '项目已永久删除，无法保存过期修改',
    })
    await studio.restart()
    expect(rowsOf(studio)).toEqual(rows)
    expect(studio.pageErrors).toEqual([])
  },
)

const PIXEL = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mP8z8BQDwAEhQGAhKmMIQAAAABJRU5ErkJggg=='

test('a copy is complete and outlives its original; the timings of that session can be exported', async () => {
  const original = aProject({ id: 'first', title: '原作', cover: `data:image/png;base64,${PIXEL}` })
  const studio = await openStudio({
    workspace: aPayload({}, { projects: [original], workspaces: { first: aBook('first', { chapterCount: 60 }) } }),
    prepare: (root) => writeFiles(join(root, 'data'), { [portraitOf('first')]: 'portrait' }),
  })
  // The de-AI version of a text that is another one by now.
  for (const fields of [{ humanizedContent: '<p>润色</p>' }, { content: '<p>她没有死</p>' }])
    await studio.call('mutateWorkspaceBatch', { mutations: [aMutation('first-c1', fields, 'first')] })
  // The start that moves the cover into a file.
  await studio.restart()
  const contentOf = (projectId: string) =>
    [
      'title, content, humanized_content, humanized_from FROM chapters',
      'title, content FROM chapter_versions',
      'title, content FROM chapter_parallel_documents',
    ].map((source) => studio.query(`SELECT ${source} WHERE project_id = ? ORDER BY rowid`, projectId))
  const texts = contentOf('first')
  expect(texts.map(({ length }) => length)).toEqual([60, 1, 1])

  const copyId = await studio.page.evaluate<string>(
    `${APP_STORE}.duplicateProjectAsLocal('first', { titleSuffix: '副本', open: false })`,
  )
  await askToDelete(studio, '原作')
  await studio.page.getByText('已删除项目并清理本机资产').waitFor()
  const clickTimings = () => studio.query("SELECT 1 FROM performance_events WHERE name = 'renderer.pointer-to-paint'")
  await waitFor(() => expect(clickTimings()).not.toEqual([]))
  await studio.restart()

  expect(contentOf(copyId)).toEqual(texts)
  expect(rowsOf(studio).filter((row) => /"first[-"]|\/first\//.test(row))).toEqual([expect.stringMatching(/^deleted_/)])
  const [hero] = studio.query<{ id: string; images: string }>(
    'SELECT id, character_images_json AS images FROM characters',
  )
  const portrait = `projects/${copyId}/characters/${hero?.id}/1.png`
  expect(hero?.images).toBe(JSON.stringify([`assets/${portrait}`]))
  expect(assetsOf(studio)).toEqual({ [portrait]: 'portrait', [`projects/${copyId}/covers/current.png`]: atob(PIXEL) })
  const shownWidth = await card(studio, '原作副本')
    .locator('.cover:not(.blank)')
    .evaluate(async (cover) => {
      const picture = new Image()
      picture.src = /url\("(.+?)"\)/.exec(getComputedStyle(cover).backgroundImage)?.[1] ?? ''
      await picture.decode()
      return picture.naturalWidth
    })
  expect(shownWidth).toBeGreaterThan(0)

  const file = join(studio.filesDir, 'timings.json')
  await card(studio, '原作副本').click()
  await button(studio.page, '项目设置').click()
  await button(studio.page, '导出性能诊断').click()
  expect(await studio.choosePath(file)).toMatch(/砚舟写作-性能诊断-\d{4}-\d\d-\d\d\.json$/)
  await studio.page.getByText(/已导出 \d+ 条匿名本机性能指标/).waitFor()
  expect(readFileSync(file, 'utf8')).toContain('renderer.pointer-to-paint')
  expect(studio.pageErrors).toEqual([])
})
