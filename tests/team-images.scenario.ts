import { join } from 'node:path'
import { ASSET_KINDS } from '@shared/assets/kinds'
import { aChapter, aCharacter, aPayload } from '@shared/testing/builders'
import { expect, it } from 'vitest'
import type { Studio } from './harness'
import {
  answerQuestion,
  imageTiles,
  openRecord,
  storedFile,
  storedImages,
  uploadImages,
  writePicture,
} from './harness/assets'
import { field, shown } from './harness/home'
import { openTeam, shareWork } from './harness/team'
import { openPanel, save, shows } from './harness/workbench'

const { character } = ASSET_KINDS
const fileOf = (name: string) => `assets/projects/p1/characters/hero/${name}.png`

function heroAt(studio: Studio) {
  const [row] = studio.query<{ description: string }>("SELECT description FROM characters WHERE id = 'hero'")
  return { description: row?.description, images: storedImages(studio, character, '林晚') }
}

it('pictures added and deleted without a connection meet a teammate’s edit of the same card', async () => {
  const { cloud, addStudio } = await openTeam()
  const [kept, deleted] = [fileOf('kept'), fileOf('deleted')]
  const a = await addStudio({
    workspace: aPayload({
      chapters: [aChapter()],
      characters: [aCharacter({ id: 'hero', description: '信使', characterImages: [kept, deleted] })],
    }),
    prepare: (folder) =>
      Promise.all([writePicture(storedFile(folder, kept), '#a33'), writePicture(storedFile(folder, deleted), '#3a3')]),
  })
  const b = await addStudio()
  await shareWork(a, [b])

  const connection = cloud.fault({
    path: '/api/desktop/workspace-sync/',
    close: 'at-once',
    times: Number.POSITIVE_INFINITY,
  })
  await openPanel(a, '雾港来信', '角色图鉴')
  await openRecord(a.page, '林晚')
  const files = ['一.png', '二.png'].map((name) => join(a.filesDir, name))
  await writePicture(files[0]!, '#33a')
  await writePicture(files[1]!, '#aa3')
  await uploadImages(a, files)
  await expect.poll(() => heroAt(a).images).toHaveLength(4)
  await imageTiles(a.page, character).nth(1).getByRole('button', { name: '删除', exact: true }).click()
  await answerQuestion(a.page, '删除')
  await shown(a.page, '已删除角色图片，团队云正在后台同步')
  await save(a.page)
  await shows(a.page, '云端发布失败 · 重新发布')
  const { images } = heroAt(a)
  expect(images).toEqual([kept, expect.any(String), expect.any(String)])
  await a.killHost()
  connection.release()

  await openPanel(b, '雾港来信', '角色图鉴')
  await openRecord(b.page, '林晚')
  await field(b.page, '角色简介').fill('雾港邮局的信使')
  await save(b.page)
  await b.call('runWorkspaceCloudAutoSync', { reason: 'user-retry', projectId: 'p1' })

  await a.start()
  const expected = { description: '雾港邮局的信使', images }
  for (const studio of [a, b]) await expect.poll(() => heroAt(studio)).toEqual(expected)
  await Promise.all([a.restart(), b.restart()])
  for (const studio of [a, b]) {
    const request = { reason: 'user-retry', projectId: 'p1' }
    expect(await studio.call('runWorkspaceCloudAutoSync', request)).toMatchObject({
      result: { pulled: 0, pushed: 0, errors: [] },
    })
    expect(heroAt(studio)).toEqual(expected)
  }
  await openPanel(b, '雾港来信', '角色图鉴')
  await openRecord(b.page, '林晚')
  await expect.poll(() => imageTiles(b.page, character).locator('img').count()).toBe(3)
  expect([...a.pageErrors, ...b.pageErrors]).toEqual([])
})
