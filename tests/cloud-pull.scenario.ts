import { aChapter, aCharacter, aPayload } from '@shared/testing/builders'
import { expect, it } from 'vitest'
import type { Studio } from './harness'
import { openRecord } from './harness/assets'
import { clickChapter, expectText, openChapter, storedBody, typeAtEnd, untilSaved } from './harness/chapter-studio'
import { button, field } from './harness/home'
import { openTeam, openTeamWithCloudProcess, shareWork, TEAM_MEMBERS } from './harness/team'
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

/** The stored text, and those that versions keep. */
function textsOf(studio: Studio): string[] {
  const sql = "SELECT content FROM chapters WHERE id = 'c1' UNION ALL SELECT content FROM chapter_versions"
  return studio.query<{ content: string }>(sql).map(({ content }) => content)
}

it('a personal work that was edited on two machines without a connection ends with one text, and keeps the other', async () => {
  const { cloud, addStudio } = await openTeamWithCloudProcess()
  const [account] = TEAM_MEMBERS
  const a = await addStudio({ account, workspace: aDrama() })
  const b = await addStudio({ account })
  await shareWork(a, [b], 'personal')
  await cloud.kill()
  for (const [studio, word] of [
    [a, '雨'],
    [b, '雪'],
  ] as const) {
    await openChapter(studio, 'c1')
    await typeAtEnd(studio, word)
    await untilSaved(studio)
  }
  await cloud.start()
  // Either may have found the cloud by itself, so each hears twice of the other.
  for (const studio of [a, b, a, b]) {
    const answer = await studio.call('runWorkspaceCloudAutoSync', { reason: 'user-retry', projectId: 'p1' })
    expect(answer).toMatchObject({ success: true, result: { errors: [] } })
  }
  // Whoever finds the cloud first has the text.
  const texts = textsOf(a)
  expect(texts.toSorted()).toEqual(['<p>甲雨</p>', '<p>甲雪</p>'].toSorted())
  expect(textsOf(b)).toEqual(texts)
  for (const studio of [a, b]) await expectText(studio, texts[0]!.replace(/<.*?>/g, ''))
})

it('a work follows the cloud back to an earlier version, and stays here when it goes to the recycle bin', async () => {
  const { addStudio } = await openTeam()
  const a = await addStudio({ workspace: aDrama() })
  const b = await addStudio()
  const cloudProjectId = await shareWork(a, [b])
  for (const studio of [a, b]) await studio.call('startWorkspaceCloudRealtime', { projectId: 'p1' })
  const names = (studio: Studio) => studio.query('SELECT name FROM characters ORDER BY sort_order')

  await openPanel(a, '雾港来信', '角色图鉴')
  await openRecord(a.page, '林晚')
  await field(a.page, '角色名称').fill('林夜')
  await save(a.page)
  await expect.poll(() => names(b)).toEqual([{ name: '林夜' }])

  const histories = await a.call('getWorkspaceCloudProjectHistories', { projectId: 'p1' })
  const historyId = histories.success ? histories.result.at(-1)!.id : ''
  const restored = await a.call('restoreWorkspaceCloudProjectHistory', { projectId: 'p1', historyId })
  expect(restored).toMatchObject({ success: true, result: { pull: { applied: 1 } } })
  await card(a.page, '林晚').waitFor()
  await expect.poll(() => names(b)).toEqual([{ name: '林晚' }])

  expect(await a.call('archiveWorkspaceCloudProject', { projectId: 'p1' })).toMatchObject({ success: true })
  const status = (studio: Studio) => studio.query('SELECT sync_status FROM cloud_sync_projects')
  await expect.poll(() => status(b)).toEqual([{ sync_status: 'archived' }])
  expect(names(b)).toEqual([{ name: '林晚' }])
  expect(await a.call('unarchiveWorkspaceCloudProject', { cloudProjectId })).toMatchObject({ success: true })
  await expect.poll(() => status(a)).toEqual([{ sync_status: 'synced' }])

  await a.call('pauseWorkspaceCloudSync', { projectId: 'p1' })
  expect(await a.call('resetWorkspaceCloudProject', { projectId: 'p1' })).toMatchObject({
    error: '该项目已暂停团队同步，请先恢复团队同步',
  })
})
