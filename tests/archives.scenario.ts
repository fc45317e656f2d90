import { execFileSync } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { existsSync, readdirSync, readFileSync, watch, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { aFullBook, BOOK_FILES, PORTRAIT } from '@main/archives/testing'
import { filesUnder } from '@main/projects/testing'
import { writeFiles } from '@main/skills/testing'
import { openDatabase } from '@main/support/sqlite'
import { aZip } from '@main/transfer/testing'
import { aMutation } from '@main/workspace/testing'
import { writingStylePresets } from '@shared/ai/writing-styles'
import { EXPORTING_APP } from '@shared/archives/types'
import { assetFolderOwner } from '@shared/copies/remap'
import { aChapter, aCharacter, aPayload, aProject } from '@shared/testing/builders'
import { expect, test } from 'vitest'
import { openStudio, type Studio } from './harness'
import { expectNotice, exportArchive, openSettings, pickArchive, saveAs, startImport } from './harness/archives'
import { expectText, openChapter, storedBody, typeAtEnd } from './harness/chapter-studio'
import { button, field, shown } from './harness/home'
import { APP_STORE } from './harness/interface'
import { waitFor } from './waits'

const dataOf = (studio: Studio) => join(studio.userDataDir, 'data')
const projectIds = (studio: Studio) =>
  studio.query<{ id: string }>('SELECT id FROM projects ORDER BY rowid').map(({ id }) => id)
const column = (studio: Studio, sql: string, ...values: unknown[]) =>
  studio.query(sql, ...values).map((row) => Object.values(row)[0])
const portraitOf = (studio: Studio, projectId: string): string =>
  String(
    column(
      studio,
      "SELECT character_images_json ->> 0 FROM characters WHERE project_id = ? AND name = '林晚'",
      projectId,
    )[0],
  )
const fileAt = (studio: Studio, path: string) => readFileSync(join(dataOf(studio), path), 'utf8')

const openBook = (chapters?: number) =>
  openStudio({ workspace: aFullBook(chapters), prepare: (root) => writeFiles(join(root, 'data'), BOOK_FILES) })

const pickJson = (studio: Studio, file: string) =>
  studio.chooseFiles([file], () => button(studio.page, '导入 JSON').click())

test('a project travels to another machine, and parts of it come back over the original', async () => {
  const studio = await openBook()
  const { page } = studio
  const file = join(studio.filesDir, 'book.pvan')
  await openChapter(studio, 'c12')
  await typeAtEnd(studio, '最后一句。')
  await openSettings(studio)
  await exportArchive(studio, file)
  if (existsSync('/usr/bin/unzip')) execFileSync('/usr/bin/unzip', ['-tq', file])
  if (existsSync('/proc'))
    await expectNotice(studio, '文件无法写入', () => saveAs(studio, '导出项目归档', '/proc/book.pvan'))

  const fresh = await openStudio()
  const foreign = join(studio.filesDir, 'foreign.pvan')
  writeFileSync(foreign, await aZip({ 'manifest.json': '{"app":"other","projectId":"p","projectTitle":"t"}' }))
  await expectNotice(fresh, '这不是有效的砚舟写作项目归档包。', () => pickArchive(fresh, foreign))
  await pickArchive(fresh, file)
  await fresh.page.getByRole('checkbox', { name: '章节正文 12' }).waitFor()
  expect(await fresh.page.getByRole('checkbox', { checked: true }).count()).toBe(19)
  await startImport(fresh)
  const bodies = 'SELECT content FROM chapters ORDER BY sort_order'
  expect(column(fresh, bodies)).toEqual(column(studio, bodies))
  expect(column(fresh, bodies).at(-1)).toContain('最后一句。')
  expect(Object.values(filesUnder(dataOf(fresh)))).toEqual(expect.arrayContaining(Object.values(BOOK_FILES)))
  expect(fresh.pageErrors).toEqual([])
  await fresh.quit()

  await openChapter(studio, 'c1')
  await typeAtEnd(studio, '改过')
  await page.evaluate(`${APP_STORE}.createChapter()`)
  await expectText(studio, '')
  await typeAtEnd(studio, '归档之后写的')
  await page.evaluate(`${APP_STORE}.updateCharacter('rival', { name: '改名' })`)
  await pickArchive(studio, file)
  await page.getByText('覆盖项目', { exact: true }).click()
  await button(page, '全不选').click()
  await expectNotice(studio, '请至少选择一个要导入的模块', () => button(page, '开始导入').click())
  for (const [module, count] of [
    ['章节版本', 3],
    ['大纲', 0],
    ['章节正文', 2],
  ] as const) {
    await page.getByRole('checkbox', { name: module }).click()
    expect(await page.getByRole('checkbox', { checked: true }).count()).toBe(count)
  }
  await button(page, '开始导入').click()
  await page.getByText(/^章节：第13章/).waitFor()
  await expectNotice(studio, '项目归档包已导入', () => studio.pressInBox('仍然覆盖'))
  await openChapter(studio, 'c1')
  await expectText(studio, '正文1')
  expect(column(studio, "SELECT content FROM chapter_versions WHERE chapter_id = 'c1' ORDER BY rowid")).toEqual([
    '<p>旧稿</p>',
    expect.stringContaining('改过'),
  ])
  expect(column(studio, "SELECT name FROM characters WHERE id = 'rival'")).toEqual(['改名'])
  expect(readdirSync(join(studio.userDataDir, 'backups/workspace-db-safety'))).toEqual([
    expect.stringContaining('before-archive-import'),
  ])

  for (const _ of ['first copy', 'second copy']) {
    await pickArchive(studio, file)
    await startImport(studio)
  }
  const [, first, second] = projectIds(studio)
  await page.evaluate(`${APP_STORE}.deleteProject('${first}')`)
  await studio.restart()
  expect(fileAt(studio, portraitOf(studio, second!))).toBe('portrait')
  expect(fileAt(studio, 'reference-novels/w1.txt')).toBe('reference text')
  expect(column(studio, 'SELECT id FROM knowledge_documents')).toEqual(['chunk', 'fact', expect.any(String)])
  expect(storedBody(studio, 'c1')).toBe('<p>正文<strong>1</strong></p>')
  expect(studio.pageErrors).toEqual([])
})

/** Resolves when something whose name matches appears in the folder. */
function appearanceIn(folder: string, name: RegExp): Promise<void> {
  return new Promise((resolve) => {
    const watcher = watch(folder, (_, changed) => name.test(changed ?? '') && resolve(watcher.close()))
  })
}

test('a large archive undoes nothing that is saved meanwhile, and neither it nor a copy leaves anything after a kill', async () => {
  const studio = await openBook(2)
  const noise = randomBytes(2 ** 20).toString('base64')
  const takes = Array.from({ length: 40 }, (_, index) => [`assets/projects/p1/misc/${index}.bin`, noise])
  writeFiles(dataOf(studio), Object.fromEntries(takes))
  const filePath = join(studio.filesDir, 'book.pvan')
  await openSettings(studio)
  await exportArchive(studio, filePath)
  const older = readFileSync(filePath)

  async function untilUnpacking() {
    const unpacking = appearanceIn(dataOf(studio), /^archive-import/)
    const answer = studio.call('importProjectArchive', { filePath }).catch(() => undefined)
    await unpacking
    return { answer }
  }
  const { answer } = await untilUnpacking()
  await studio.call('mutateWorkspaceBatch', { mutations: [aMutation('c2', { content: '<p>同时写的</p>' })] })
  expect(await answer).toMatchObject({ success: true })

  await untilUnpacking()
  await studio.killHost()
  await studio.start()
  await waitFor(() => expect(readdirSync(dataOf(studio))).not.toContain('archive-import-v1'))
  const projectFolders = join(dataOf(studio), 'assets/projects')
  expect(readdirSync(projectFolders).sort()).toEqual(projectIds(studio).sort())
  expect(storedBody(studio, 'c2')).toBe('<p>同时写的</p>')

  const copying = appearanceIn(projectFolders, /./)
  const copy = studio.page.evaluate(`${APP_STORE}.duplicateProjectAsLocal('p1')`).catch(() => {})
  await copying
  await studio.killHost()
  await copy
  await studio.start()
  await waitFor(() => expect(readdirSync(projectFolders).sort()).toEqual(projectIds(studio).sort()))

  await openSettings(studio)
  const writing = appearanceIn(studio.filesDir, /\.tmp$/)
  await saveAs(studio, '导出项目归档', filePath)
  const asked = studio.pressInBox('替换').catch(() => {})
  await writing
  await studio.killHost()
  await asked
  expect(readFileSync(filePath).equals(older)).toBe(true)
})

test('JSON carries a project and its modules, with files of its own, and a borrowed picture can be made its own', async () => {
  const studio = await openBook(8)
  const { page } = studio
  const fileOf = (name: string) => join(studio.filesDir, `${name}.json`)
  await openSettings(studio)
  await expectNotice(studio, '项目数据已导出', () => saveAs(studio, '完整项目', fileOf('book')))
  await expectNotice(studio, '章节数据已导出', () => saveAs(studio, '章节数据', fileOf('chapters')))
  await expectNotice(studio, '关系组织数据已导出', () => saveAs(studio, '关系组织', fileOf('relations')))
  const envelope = JSON.parse(readFileSync(fileOf('book'), 'utf8'))
  expect(JSON.stringify(envelope.data.chapters).match(/正文<strong>/g)).toHaveLength(8)

  const files = {
    '导入失败，请检查项目文件格式': { ...envelope, moduleType: 'constructor' },
    旧版项目数据已按兼容模式导入: { project: { title: '空书' } },
    项目数据已导入: { ...envelope, schemaVersion: '9.0' },
  }
  for (const [notice, value] of Object.entries(files)) {
    writeFileSync(fileOf('given'), JSON.stringify(value))
    await openSettings(studio)
    await expectNotice(studio, notice, () => pickJson(studio, fileOf('given')))
  }
  const [imported, other] = await page.evaluate<string[]>(`${APP_STORE}.projects.map(({ id }) => id)`)

  await openSettings(studio, other)
  await pickJson(studio, fileOf('relations'))
  await button(page, '取消').click()
  await pickJson(studio, fileOf('chapters'))
  await expectNotice(studio, '章节数据已导入到当前项目', () => button(page, '确认导入').click())
  await page.evaluate(`${APP_STORE}.persistWorkspace()`)
  const changed = String(column(studio, 'SELECT id FROM chapters WHERE project_id = ? ORDER BY sort_order', other)[2])
  await openChapter(studio, changed, other)
  await typeAtEnd(studio, '改过')
  await waitFor(() => expect(storedBody(studio, changed)).toContain('改过'))
  await openSettings(studio, other)
  // After the reload its text is in storage only.
  await studio.reload()
  await openSettings(studio, other)
  await pickJson(studio, fileOf('chapters'))
  await page.getByText('覆盖导入').click()
  await expectNotice(studio, '章节数据已导入到当前项目', () => button(page, '确认导入').click())
  await page.evaluate(`${APP_STORE}.persistWorkspace()`)
  const contentsOf = (table: string, projectId?: string) =>
    column(studio, `SELECT content FROM ${table} WHERE project_id = ? ORDER BY content`, projectId)
  expect(contentsOf('chapters', other)).toEqual(contentsOf('chapters', 'p1'))
  expect(contentsOf('chapter_versions', other)).toEqual(['<p>旧稿</p>', expect.stringContaining('改过')])
  expect(column(studio, 'SELECT id FROM characters WHERE project_id = ?', other)).toEqual([])

  // As earlier versions have imported it.
  const borrower = await page.evaluate<string>(`${APP_STORE}.importProjectData(${JSON.stringify(envelope.data)})`)
  await page.evaluate(`${APP_STORE}.persistWorkspace()`)
  const deleteOriginal = () => page.evaluate(`${APP_STORE}.deleteProject('p1')`)
  await expect(deleteOriginal()).rejects.toThrow('请先在引用项目中保存独立副本')
  expect(portraitOf(studio, borrower)).toBe(PORTRAIT)
  await openSettings(studio, borrower)
  await expectNotice(studio, '已保存独立副本', () => button(page, '保存独立副本').click())
  await button(page, '保存独立副本').waitFor({ state: 'detached' })
  await deleteOriginal()
  for (const projectId of [imported!, borrower]) {
    const [hero] = column(studio, "SELECT id FROM characters WHERE project_id = ? AND name = '林晚'", projectId)
    const folder = `assets/projects/${projectId}/characters/${hero}`
    const voice = "SELECT voice_reference_json ->> 'audioPath' FROM characters WHERE id = ?"
    expect([portraitOf(studio, projectId), ...column(studio, voice, hero)]).toEqual([
      `${folder}/1.png`,
      `${folder}/voices/1.wav`,
    ])
    expect([fileAt(studio, `${folder}/1.png`), fileAt(studio, `${folder}/voices/1.wav`)]).toEqual(['portrait', 'voice'])
  }
  expect(studio.pageErrors).toEqual([])
})

test('a character from the JSON of another work comes over its namesake with its picture and its voice', async () => {
  const mine = 'assets/projects/p2/characters/mine/1.png'
  const book = aFullBook(1)
  const other = aPayload({ characters: [aCharacter({ id: 'mine', characterImages: [mine] })] }).workspaces.p1!
  const studio = await openStudio({
    workspace: {
      ...book,
      projects: [...book.projects, aProject({ id: 'p2', title: '续作' })],
      workspaces: { ...book.workspaces, p2: other },
    },
    prepare: (root) => writeFiles(join(root, 'data'), { ...BOOK_FILES, [mine]: 'own portrait' }),
  })
  const { page } = studio
  const file = join(studio.filesDir, 'characters.json')
  const envelope = { app: EXPORTING_APP, schemaVersion: '2.1', moduleType: 'characters' }
  writeFileSync(file, JSON.stringify({ ...envelope, data: { characters: book.workspaces.p1?.characters } }))
  const cardOf = () =>
    studio.query<{ images: string; voice: string }>(
      "SELECT character_images_json AS images, voice_reference_json ->> 'audioPath' AS voice FROM characters WHERE id = 'mine'",
    )[0]!

  for (const _ of ['first import', 'the same once more']) {
    await openSettings(studio, 'p2')
    await pickJson(studio, file)
    await page.getByText('覆盖导入').click()
    await expectNotice(studio, '角色资料已导入到当前项目', () => button(page, '确认导入').click())
    await page.evaluate(`${APP_STORE}.persistWorkspace()`)
    const { images, voice } = cardOf()
    const files = [...JSON.parse(images), voice].map((path) => [assetFolderOwner(path), fileAt(studio, path)])
    expect(files).toEqual([
      ['p2', 'own portrait'],
      ['p2', 'portrait'],
      ['p2', 'voice'],
    ])
    expect(await page.evaluate(`${APP_STORE}.characters[0].characterImages`)).toEqual(JSON.parse(images))
  }
  // Beside the card that it was made from.
  await openSettings(studio, 'p1')
  await pickJson(studio, file)
  await expectNotice(studio, '角色资料已导入到当前项目', () => button(page, '确认导入').click())
  await page.evaluate(`${APP_STORE}.persistWorkspace()`)
  const voices =
    "SELECT id, voice_reference_json ->> 'audioPath' AS voice FROM characters WHERE project_id = 'p1' AND name = '林晚'"
  const twins = studio.query<{ id: string; voice: string }>(voices)
  expect(twins.map(({ voice }) => fileAt(studio, voice))).toEqual(['voice', 'voice'])
  expect(twins.every(({ id, voice }) => voice.includes(`/${id}/voices/`))).toBe(true)

  const folder = join(studio.userDataDir, 'backups/workspace-db-safety')
  const [backup, ...others] = readdirSync(folder)
  expect([backup, others]).toEqual([
    expect.stringContaining('before-import'),
    [expect.stringContaining('before-import')],
  ])
  const before = openDatabase(join(folder, backup!), { readonly: true })
  const images = before.prepare("SELECT character_images_json FROM characters WHERE id = 'mine'").pluck().get()
  before.close()
  expect(images).toBe(JSON.stringify([mine]))
  expect(studio.pageErrors).toEqual([])
})

test('the writing style outlasts a restart and reaches the next draft', async () => {
  const studio = await openStudio({ workspace: aPayload({ chapters: [aChapter({ summary: '林晚连夜过江。' })] }) })
  const preset = writingStylePresets[3]!
  await openSettings(studio)
  await studio.page.getByText(preset.label, { exact: true }).click()
  await field(studio.page, '补充要求').fill('不写梦境。')
  await button(studio.page, '保存写作风格').click()
  await shown(studio.page, '写作风格设置已保存')
  await button(studio.page, '存储空间').click()
  await studio.page.getByRole('checkbox', { name: '只看当前项目', checked: true }).waitFor()

  await studio.restart()
  await openChapter(studio, 'c1')
  await button(studio.page, '生成初稿').click()
  await button(studio.page, '开始生成').click()
  const request = await studio.cloud.waitForRequest(({ taskType }) => taskType === 'chapter-first-draft')
  expect(JSON.stringify(request)).toContain(`${preset.prompt}\\n不写梦境。`)
})
