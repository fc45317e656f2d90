import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { APP_STORE } from './harness/interface'
import { callWeb, openWebOnCloudProcess, type WebBrowser } from './harness/web'

const inStore = <T>(page: Page, statements: string) =>
  page.evaluate<T>(`(async (store) => { ${statements} })(${APP_STORE})`)

const save = (page: Page) =>
  expect.poll(() => inStore(page, 'return store.flushBeforeClose()')).toMatchObject({ success: true })
const open = (page: Page, id: string) => inStore(page, `await store.openProject('${id}')`)
const heldBooks = (page: Page) => inStore<string[]>(page, 'return Object.keys(store.projectWorkspaces)')

/** Three novels, each with one character, that nobody has opened. */
async function makeWorks({ openTab }: WebBrowser) {
  const page = await openTab()
  const ids: string[] = []
  for (const title of ['长夜', '雾港', '灯塔']) {
    const work = { project: { title }, chapters: [{ title: '第一章', content: `<p>${title}</p>` }] }
    ids.push(await inStore<string>(page, `return store.importProjectData(${JSON.stringify(work)})`))
    await inStore(page, `store.createCharacter({ id: '${title}的人', name: '林晚' })`)
    // They are listed in the order in which they were stored.
    await save(page)
  }
  await page.close()
  return ids as [string, string, string]
}

/** `reader` is a tab of its own: to the host, whatever it loads is what its page holds. */
async function stored(reader: Page) {
  const answer = await callWeb(reader, 'loadWorkspaceWithBodies', undefined)
  if (!answer.success) throw new Error(answer.error)
  const { projects, workspaces } = answer.payload
  return projects.map(({ id, title }) => ({
    title,
    text: workspaces[id]?.chapters.map(({ title, content }) => `${title} ${content}`),
    characters: workspaces[id]?.characters.map(({ name, role }) => `${name} ${role}`),
  }))
}

test('each tab holds the works that it has opened, and undoes nothing that another does in any', async () => {
  const { cloud, openBrowser } = await openWebOnCloudProcess()
  const browser = await openBrowser()
  const [night, harbour, tower] = await makeWorks(browser)
  const first = await browser.openTab(`/projects/${night}/workbench/overview`)
  const second = await browser.openTab(`/projects/${harbour}/workbench/overview`)
  await expect.poll(() => heldBooks(first)).toContain(night)
  await expect.poll(() => heldBooks(second)).toContain(harbour)
  expect(await heldBooks(first)).not.toContain(harbour)

  const rename = (page: Page, title: string, fields: object) =>
    inStore(page, `store.updateCharacter('${title}的人', ${JSON.stringify(fields)})`)
  await open(second, night)
  await Promise.all([rename(first, '长夜', { name: '林夜' }), rename(second, '长夜', { role: '反派' })])
  await inStore(first, `store.updateProject('${harbour}', { title: '雾中港' })`)
  await Promise.all([save(first), save(second)])

  // It comes with what others are writing at this moment.
  await open(second, harbour)
  const opening = open(first, harbour)
  await rename(second, '雾港', { name: '沈舟' })
  await Promise.all([opening, save(second)])
  await rename(first, '雾港', { role: '主角' })
  await save(first)

  await rename(first, '雾港', { name: '沈船' })
  cloud.killWebHosts()
  await rename(second, '雾港', { role: '配角' })
  await open(second, tower)
  await Promise.all([save(second), save(first)])
  cloud.killWebHosts()
  await open(first, tower)
  expect(await heldBooks(first)).toContain(tower)
  await inStore(second, `await store.deleteProject('${night}')`)
  await rename(first, '灯塔', { name: '守塔人' })
  await Promise.all([save(first), save(second)])
  for (const page of [first, second]) {
    await expect.poll(() => inStore(page, 'return store.projects.length')).toBe(2)
  }
  expect(await stored(await browser.openTab())).toEqual([
    { title: '雾中港', text: ['第一章 <p>雾港</p>'], characters: ['沈船 配角'] },
    { title: '灯塔', text: ['第一章 <p>灯塔</p>'], characters: ['守塔人 待设定'] },
  ])
  expect(browser.errors).toEqual([])
})

test('what could not be saved waits for the work that it is in', async () => {
  const { openBrowser } = await openWebOnCloudProcess()
  const browser = await openBrowser()
  const [night, harbour, tower] = await makeWorks(browser)
  const page = await browser.openTab(`/projects/${harbour}/workbench/overview`)
  await expect.poll(() => heldBooks(page)).toContain(harbour)
  await page.evaluate(() => {
    const send = window.fetch
    window.fetch = async (address, init) => {
      if (init?.method === 'POST') throw new TypeError('offline')
      return send(address, init)
    }
  })
  await inStore(page, `store.updateCharacter('雾港的人', { name: '没有存上' })`)
  await inStore(page, `store.updateChapterContent('<p>没有存上的正文</p>')`)
  await inStore(page, 'await store.flushBeforeClose()')
  await page.close()

  // The author goes on elsewhere, and comes back to that work later.
  const next = await browser.openTab(`/projects/${night}/workbench/overview`)
  await open(next, tower)
  await open(next, harbour)
  expect(await inStore(next, 'return [store.characters[0].name, store.selectedChapter.content]')).toEqual([
    '没有存上',
    '<p>没有存上的正文</p>',
  ])
  const reader = await browser.openTab()
  await expect
    .poll(() => stored(reader))
    .toContainEqual({
      title: '雾港',
      text: ['第一章 <p>没有存上的正文</p>'],
      characters: ['没有存上 待设定'],
    })

  await next.evaluate(() => {
    const send = window.fetch
    window.fetch = (address, init) => (init?.method === 'POST' ? new Promise(() => {}) : send(address, init))
  })
  await inStore(next, `store.createCharacter({ name: '刚建就离开' })`)
  next.on('dialog', (question) => question.accept())
  await next.reload()
  await expect.poll(() => inStore(next, 'return store.characters.map(({ name }) => name)')).toContain('刚建就离开')
  expect(browser.errors).toEqual([])
})
