import { aCharacter, aPayload, aProject } from '@shared/testing/builders'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openStudio } from './harness'
import { button, field } from './harness/home'
import { setLook } from './harness/interface'
import { card, openPanel, pressOnCard, save, shows } from './harness/workbench'

const WRITING = '/api/desktop/writing/llm'
/** The graph is drawn on a canvas, so the library is asked what it shows. */
const GRAPH = `document.querySelector('[aria-label^="关系图："] > div')?._cyreg?.cy`

const tab = (page: Page, name: string) => page.getByRole('radio', { name, exact: true }).click()
const drawn = (page: Page, selector: string) => () =>
  page.evaluate(`${GRAPH}?.elements('${selector}').map((element) => element.data('label'))`)

test('characters, relationships and organizations are made by hand and by the AI', async () => {
  const workspace = aPayload(
    {
      worldviewEntries: [{ id: 'w1', type: '势力', title: '青岚宗', content: '藏在旧城区的宗门。' }],
      characters: [aCharacter({ id: 'a', name: '林晚', description: '送信人。' })],
      organizations: ['灯船会', '盐运司'].map((name) => ({ id: name, name })),
      organizationMemberships: ['灯船会', '盐运司'].map((id) => ({ id, characterId: 'a', organizationId: id })),
    },
    { projects: [aProject({ title: '都市来信' })] },
  )
  const studio = await openStudio({ workspace, hasMotion: true })
  const { cloud } = studio
  let { page } = studio
  await openPanel(studio, '都市来信', '关系')

  await button(page, '新建关系').click()
  await button(page, '保存').click()
  await shows(page, '关系双方不能是同一角色')
  const tie = page.getByRole('dialog', { name: '新建关系' })
  await button(tie, '新建角色').click()
  await field(page, '角色名称').fill('沈砚')
  await field(page, '角色简介').fill('守灯人。')
  const person = page.getByRole('dialog', { name: '新建角色' })
  await button(person, '保存').click()
  await person.waitFor({ state: 'hidden' })
  await tie.getByText('沈砚').waitFor()
  await save(page, '取消')

  const appearance = '青年男性，黑色长发束冠，身着靛青交领长衫。'
  const stored = () => studio.query(`SELECT appearance_description AS text FROM characters WHERE name = '沈砚'`)
  for (const way of ['取消', '保存']) {
    await page.getByRole('option', { name: '沈砚' }).press('Enter')
    expect(await field(page, '外型描述').inputValue()).toBe('')
    cloud.queueReply('character-appearance', { json: { appearanceDescription: appearance } })
    await button(page, 'AI 生成外型').click()
    await expect.poll(() => field(page, '外型描述').inputValue()).toContain('靛青交领长衫')
    await save(page, way)
  }
  expect((await cloud.waitForRequest(WRITING)).prompt).toContain('世界观/时代设定资料')
  await expect.poll(stored).toEqual([{ text: expect.stringContaining('靛青交领长衫') }])

  await tab(page, '角色关系')
  cloud.queueReply('relation-enhance', { json: { 关系类型: '宿敌', description: '夺位之仇', 关系强度: '150' } })
  await button(page, 'AI 生成关系').click()
  const rivalry = page.getByRole('article').filter({ hasText: '宿敌' })
  expect(await rivalry.locator('footer').textContent()).toMatch(/张力强度\s*100/)
  await rivalry.click()
  cloud.queueReply('relation-enhance', { json: { type: '宿敌', description: '夺位之仇', intensity: 72.6 } })
  await button(page, 'AI 补充').click()
  await page.getByText('73', { exact: true }).waitFor()
  await button(page, '全部采纳').click()
  await button(page, '全部采纳').waitFor({ state: 'hidden' })
  await save(page)
  await rivalry.getByText('73').waitFor()

  await tab(page, '组织')
  await pressOnCard(page, '灯船会', '删除')
  await save(page, '确认删除')
  await shows(page, '组织已删除')
  await studio.restart()
  page = studio.page
  await openPanel(studio, '都市来信', '关系')
  await tab(page, '成员归属')
  await card(page, '林晚 - 盐运司').waitFor()
  expect([await page.getByRole('article').count(), studio.pageErrors]).toEqual([1, []])
})

test('the graph is searched, thinned out and focused on a camp, in both themes', async () => {
  const people = ['林晚', '沈砚', '何鼎', '阿潮']
  const tie = (from: string, to: string, type: string, intensity: number) => ({
    id: type,
    fromCharacterId: from,
    toCharacterId: to,
    type,
    intensity,
  })
  const workspace = aPayload({
    characters: people.map((name) => aCharacter({ id: name, name })),
    characterRelationships: [tie('林晚', '沈砚', '师徒', 70), tie('沈砚', '何鼎', '宿敌', 69)],
    organizations: [{ id: 'o1', name: '灯船会' }],
    organizationMemberships: ['林晚', '沈砚'].map((id) => ({ id, characterId: id, organizationId: 'o1' })),
  })
  const studio = await openStudio({ workspace, hasMotion: true })
  const { page } = studio
  await openPanel(studio, '雾港来信', '关系')

  for (const theme of ['light', 'dark'] as const) {
    await setLook(page, { theme })
    await field(page, '搜索关系图').fill('宿敌')
    await expect.poll(drawn(page, '*')).toEqual(['沈砚', '何鼎', '宿敌'])
    await field(page, '搜索关系图').fill('')
    await page.getByRole('checkbox', { name: '只看强关系' }).click()
    await expect.poll(drawn(page, '*')).toEqual([...people, '师徒'])
    await page.getByRole('checkbox', { name: '只看强关系' }).click()
  }

  await page.getByLabel('聚焦阵营').click()
  await page.getByText('灯船会').click()
  await expect.poll(drawn(page, '.member-node, .internal-edge')).toEqual(['林晚', '沈砚', '师徒'])
  await expect.poll(drawn(page, '.muted-node, .muted-edge')).toEqual(['何鼎', '阿潮', '宿敌'])

  await expect.poll(() => page.evaluate(`${GRAPH}.animated() || ${GRAPH}.nodes(':animated').length > 0`)).toBe(false)
  const position = await page.evaluate<{ x: number; y: number }>(
    `${GRAPH}.nodes('[label = "何鼎"]').renderedPosition()`,
  )
  await page.getByRole('img', { name: '关系图' }).dblclick({ position })
  expect(await field(page, '角色名称').inputValue()).toBe('何鼎')
  expect(studio.pageErrors).toEqual([])
})
