import { aChapter, aCharacter, aPayload } from '@shared/testing/builders'
import { expect, it } from 'vitest'
import { openRecord } from './harness/assets'
import { clickChapter, expectText, openChapter, storedBody, typeAtEnd, untilSaved } from './harness/chapter-studio'
import { button, field } from './harness/home'
import { openTeam, shareWork } from './harness/team'
import { card, openPanel, save } from './harness/workbench'

const isRead = ({ path }: { path: string }) => /workspace-sync\/projects\/[^/]+\/changes/.test(path)

const aDrama = () =>
  aPayload({
    chapters: [aChapter({ content: '<p>甲</p>' }), aChapter({ id: 'c2', title: '第2章：夜航', content: '<p>乙</p>' })],
    characters: [aCharacter({ id: 'hero', description: '雾港邮局的信使' })],
  })

it('a teammate renames a character while the author types, and neither words nor drafts are lost', async () => {
  const { cloud, addStudio } = await openTeam()
  const a = await addStudio({ workspace: aDrama() })
  const b = await addStudio()
  await shareWork(a, [b])
  expect(await b.call('startWorkspaceCloudRealtime', { projectId: 'p1' })).toMatchObject({ preparation: 'background' })
  await openPanel(b, '雾港来信', '世界观')
  await button(b.page, '新建词条').click()
  await field(b.page, '词条标题').fill('灯禁')
  await field(b.page, '词条内容').fill('入夜不得点灯。')
  await save(b.page, '创建词条')
  await openChapter(b, 'c1')
  await b.page.getByRole('treeitem', { name: '新增章节' }).click()
  await expect.poll(() => b.query('SELECT id FROM chapters')).toHaveLength(3)
  await clickChapter(b, '第1章：开篇')
  await typeAtEnd(b, '雨')
  const readBefore = cloud.requestsTo(isRead).length

  await openPanel(a, '雾港来信', '角色图鉴')
  for (const [before, name] of [
    ['林晚', '林夜'],
    ['林夜', '林晓'],
  ] as const) {
    await openRecord(a.page, before)
    await field(a.page, '角色名称').fill(name)
    await save(a.page)
    await typeAtEnd(b, '停')
    await expect.poll(() => b.query('SELECT name FROM characters')).toEqual([{ name }])
    await typeAtEnd(b, '了')
  }
  await expectText(b, '甲雨停了停了')
  await untilSaved(b)
  expect(storedBody(b, 'c1')).toBe('<p>甲雨停了停了</p>')
  await b.page.evaluate(`location.hash = '#/projects/p1/workbench/characters'`)
  await card(b.page, '林晓').waitFor()
  expect(b.query('SELECT title FROM worldview_entries')).toEqual([{ title: '灯禁' }])
  expect(b.query('SELECT id FROM chapters')).toHaveLength(3)
  const reads = cloud.requestsTo(isRead).slice(readBefore)
  expect(reads.filter(({ query }) => !query.has('sinceRevision')).length).toBeLessThanOrEqual(1)
  expect([...a.pageErrors, ...b.pageErrors]).toEqual([])
})
