import { deferred } from '@shared/async/waits'
import { aChapter, aCharacter, aPayload } from '@shared/testing/builders'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openChapter } from './harness/chapter-studio'
import { button, createBlankProject, shown } from './harness/home'
import { APP_STORE } from './harness/interface'
import { aDrama } from './harness/review'
import { publishEpisodes, shareWork, TEAM_MEMBERS } from './harness/team'
import { callWeb, openWebOnCloudProcess } from './harness/web'
import { card, choosePanel, openPanel } from './harness/workbench'

const manuscript = '.manuscript[contenteditable="true"]'

async function typeAtEnd(page: Page, text: string): Promise<void> {
  await page.locator(manuscript).click()
  await page.keyboard.press('Control+End')
  await page.keyboard.type(text)
}

const untilSaved = (page: Page) => page.locator('footer').getByText('已保存').waitFor()
const expectText = (page: Page, text: string) => expect.poll(() => page.locator(manuscript).textContent()).toBe(text)

/** Answers the chapter of an address. */
function chapterAt(address: string) {
  const [, projectId = '', chapterId = ''] = /projects\/([^/]+)\/chapters\/([^/]+)/.exec(address) ?? []
  return { projectId, chapterId }
}

/** Takes this tab's connection from its saves, or from their answers. */
const cutSaves = (page: Page, { arrive }: { arrive: boolean }) =>
  page.evaluate((arrives) => {
    const send = window.fetch
    window.fetch = async (address, init) => {
      if (init?.method !== 'POST' || !String(address).includes('/vq-web/workspace')) return send(address, init)
      if (arrives) await send(address, init)
      throw new TypeError('offline')
    }
  }, arrive)

/** The texts that this browser keeps. */
const draftsIn = (page: Page) =>
  page.evaluate(
    () =>
      new Promise<string[]>((resolve, reject) => {
        const opening = indexedDB.open('vq_vessa_web_drafts_v1')
        opening.onerror = () => reject(opening.error)
        opening.onsuccess = () => {
          const drafts = opening.result.transaction('chapterDrafts').objectStore('chapterDrafts').getAll()
          drafts.onsuccess = () => {
            opening.result.close()
            resolve(drafts.result.map(({ content }) => content))
          }
        }
      }),
  )

test('what is typed outlives its tab, hides no newer text, and needs no draft to be saved', async () => {
  const { openBrowser } = await openWebOnCloudProcess()
  const here = await openBrowser()
  const elsewhere = await (await openBrowser()).openTab()
  let page = await here.openTab()
  await createBlankProject(page, '长夜')
  await button(page, '继续创作').click()
  await typeAtEnd(page, '一')
  await untilSaved(page)
  const address = new URL(page.url()).pathname
  const chapter = chapterAt(address)

  async function storedText(): Promise<string> {
    const answer = await callWeb(elsewhere, 'readChapterFromDb', chapter)
    return answer.success ? answer.result.content : ''
  }
  async function rewriteElsewhere(newContent: string) {
    const edit = { ...chapter, oldContent: await storedText(), newContent }
    expect(await callWeb(elsewhere, 'commitChapterEdit', edit)).toMatchObject({ success: true })
  }
  async function typeAndKillTab(text: string, options: { arrive: boolean }) {
    await cutSaves(page, options)
    await typeAtEnd(page, text)
    if (options.arrive) await expect.poll(storedText).toContain(text)
    else {
      await expect.poll(() => draftsIn(page)).toHaveLength(1)
      const asked = page.waitForEvent('dialog')
      await page.close({ runBeforeUnload: true })
      const question = await asked
      expect(question.type()).toBe('beforeunload')
      await question.dismiss()
    }
    await page.close()
  }
  const reopen = async () => (page = await here.openTab(address))

  const outdated = { ...chapter, oldContent: '<p>零</p>', newContent: '<p>提案</p>' }
  expect(await callWeb(page, 'commitChapterEdit', outdated)).toMatchObject({ success: false })
  await expect.poll(() => draftsIn(page)).toHaveLength(0)

  await typeAndKillTab('二', { arrive: false })
  expect(await storedText()).toBe('<p>一</p>')
  await reopen()
  await expectText(page, '一二')
  await expect.poll(storedText).toBe('<p>一二</p>')
  await expect.poll(() => draftsIn(page)).toHaveLength(0)

  await typeAndKillTab('三', { arrive: false })
  await rewriteElsewhere('<p>另一处</p>')
  await reopen()
  await expectText(page, '一二三')
  await expect.poll(storedText).toBe('<p>一二三</p>')
  const listed = await callWeb(elsewhere, 'listChapterVersions', { projectId: chapter.projectId })
  const versions = listed.success ? listed.versions : undefined
  expect(versions?.map(({ content }) => content).sort()).toEqual(['<p>一二</p>', '<p>另一处</p>'])
  // Whoever brings one back renames the chapter to it.
  expect(versions?.map(({ title }) => title)).toEqual(['第1章：开篇', '第1章：开篇'])

  await typeAndKillTab('四', { arrive: true })
  expect(await storedText()).toBe('<p>一二三四</p>')
  await rewriteElsewhere('<p>又一处</p>')
  await reopen()
  await expectText(page, '又一处')
  await expect.poll(() => draftsIn(page)).toHaveLength(0)

  await cutSaves(page, { arrive: false })
  await page.evaluate(`${APP_STORE}.createChapter()`)
  await page.evaluate(`${APP_STORE}.updateChapterTitle('没有存上的一章')`)
  await page.evaluate(`${APP_STORE}.createCharacter({ name: '没有存上的人' })`)
  await expectText(page, '')
  await typeAtEnd(page, '没有存上的正文')
  await expect.poll(() => draftsIn(page)).toHaveLength(1)
  await expect.poll(() => page.evaluate('JSON.stringify(localStorage)')).toContain('没有存上的人')
  await page.close()
  await reopen()
  expect(await page.evaluate(`${APP_STORE}.characters.map(({ name }) => name)`)).toEqual(['没有存上的人'])
  await page.getByText('没有存上的一章').first().click()
  await expectText(page, '没有存上的正文')
  await expect.poll(() => draftsIn(page)).toHaveLength(0)
  await page.close()

  await here.context.addInitScript(() => {
    IDBObjectStore.prototype.put = () => {
      throw new DOMException('full', 'QuotaExceededError')
    }
  })
  await reopen()
  await typeAtEnd(page, '五')
  await untilSaved(page)
  expect(await storedText()).toBe('<p>又一处五</p>')
  expect(here.errors).toEqual([])
})

test('any number of tabs work side by side, and hear of each other again when what listens for them has died', async () => {
  const { openBrowser } = await openWebOnCloudProcess()
  const { context, openTab, errors } = await openBrowser()
  const writing = await openTab()
  await createBlankProject(writing, '长夜')
  await button(writing, '继续创作').click()
  await writing.locator(manuscript).waitFor()
  const others: Page[] = []
  // A browser opens six connections to an address.
  while (others.length < 7) others.push(await openTab(new URL(writing.url()).pathname))
  const expectEverywhere = (text: string) => Promise.all(others.map((page) => expectText(page, text)))

  await typeAtEnd(writing, '一')
  await expectEverywhere('一')
  // It can end with the tab that has started it.
  const debugging = await context.browser()!.newBrowserCDPSession()
  const { targetInfos } = await debugging.send('Target.getTargets')
  const [listener] = targetInfos.filter(({ type }) => type === 'shared_worker')
  await debugging.send('Target.closeTarget', { targetId: listener!.targetId })
  await typeAtEnd(writing, '二')
  await expectEverywhere('一二')
  expect(errors).toEqual([])
})

test('what two tabs type into one chapter stands in it or in its versions', async () => {
  const { openBrowser } = await openWebOnCloudProcess()
  const { openTab, errors } = await openBrowser()
  const first = await openTab()
  await createBlankProject(first, '长夜')
  await button(first, '继续创作').click()
  await typeAtEnd(first, '开头')
  await untilSaved(first)
  const address = new URL(first.url()).pathname
  const { projectId } = chapterAt(address)
  const second = await openTab(address)
  await expectText(second, '开头')

  const sentences = ['甲说话', '乙说话', '丙说话', '丁说话']
  for (const [index, sentence] of sentences.entries()) {
    const [typing, saving] = index % 2 ? [first, second] : [second, first]
    await typeAtEnd(saving, sentence)
    // No pause, so nothing is reported before the other tab's save arrives.
    const isSaved = untilSaved(saving)
    await typing.locator(manuscript).click()
    await typing.keyboard.type('一二三四五六七八九十', { delay: 150 })
    await isSaved
    await untilSaved(typing)
  }

  // Neither can save, and the browser keeps one draft of the chapter.
  for (const [tab, sentence] of [
    [first, '戊没有连接'],
    [second, '己也没有'],
  ] as const) {
    await cutSaves(tab, { arrive: false })
    await tab.locator(manuscript).click()
    await typeAtEnd(tab, sentence)
    await expect.poll(() => draftsIn(tab)).toEqual([expect.stringContaining(sentence)])
    sentences.push(sentence)
  }
  for (const tab of [first, second]) await tab.close()

  const third = await openTab(address)
  await expect.poll(() => third.locator(manuscript).textContent()).toContain('己也没有')
  await untilSaved(third)
  const answer = await callWeb(third, 'loadWorkspaceWithBodies', undefined)
  const { chapters = [], chapterVersions = [] } = (answer.success && answer.payload.workspaces[projectId]) || {}
  const texts = [...chapters, ...chapterVersions].map(({ content }) => content).join('\n')
  expect(sentences.filter((sentence) => !texts.includes(sentence))).toEqual([])
  expect(errors).toEqual([])
})

test('two tabs that change different paragraphs at once both have their way, and else hear of each other', async () => {
  const { openBrowser } = await openWebOnCloudProcess()
  const { context, openTab, errors } = await openBrowser()
  const first = await openTab()
  await createBlankProject(first, '长夜')
  await button(first, '继续创作').click()
  await typeAtEnd(first, '雪落在灯上。')
  for (const text of ['船从雾里出来。', '她数到第七下。']) {
    await first.keyboard.press('Enter')
    await first.keyboard.type(text)
  }
  await untilSaved(first)
  const second = await openTab(new URL(first.url()).pathname)
  const paragraphs = (page: Page) => page.locator(`${manuscript} p`).allTextContents()
  const expectParagraphs = async (expected: string[]) => {
    for (const page of [first, second]) await expect.poll(() => paragraphs(page)).toEqual(expected)
  }
  await expectParagraphs(['雪落在灯上。', '船从雾里出来。', '她数到第七下。'])

  // Moved from the first tab to the second, before either has heard of the other.
  for (const page of [first, second]) await page.locator(manuscript).click()
  await first.keyboard.press('Control+Home')
  await first.keyboard.press('Shift+ArrowDown')
  await second.keyboard.press('Control+End')
  await second.keyboard.press('Enter')
  await Promise.all([first.keyboard.press('Control+x'), second.keyboard.insertText('雪落在灯上。')])
  await expectParagraphs(['船从雾里出来。', '她数到第七下。', '雪落在灯上。'])

  // One types on while the other saves, too.
  await first.keyboard.press('Control+End')
  await second.keyboard.press('Control+Home')
  const words = Array.from({ length: 18 }, (_, at) => `第${at}盏灯灭了。`).join('')
  await Promise.all([
    first.keyboard.type(words, { delay: 40 }),
    second.keyboard.type('远处高处明处暗处，', { delay: 600 }),
  ])
  await expectParagraphs(['远处高处明处暗处，船从雾里出来。', '她数到第七下。', `雪落在灯上。${words}`])

  for (const page of [first, second]) await page.keyboard.press('Control+End')
  // Nothing is saved before both have typed.
  const typed = deferred()
  await context.route('**/vq-web/workspace', (route) => typed.promise.then(() => route.continue()))
  await Promise.all([first.keyboard.insertText('甲'), second.keyboard.insertText('乙')])
  typed.resolve()
  await context.unrouteAll({ behavior: 'wait' })
  for (const page of [first, second]) await page.getByText('先保存的在“历史版本”里').first().waitFor()
  expect(errors).toEqual([])
})

test('two tabs never undo each other, also when the host of their account ends in between', async () => {
  const { cloud, openBrowser } = await openWebOnCloudProcess()
  const { openTab } = await openBrowser()
  const first = await openTab()
  await createBlankProject(first, '长夜')
  await button(first, '继续创作').waitFor()
  const second = await openTab(new URL(first.url()).pathname)
  const tabs = [first, second]
  const save = (page: Page) => page.evaluate(`${APP_STORE}.persistWorkspace()`)
  const names = async () => {
    const answer = await callWeb(first, 'loadWorkspace', { partial: true })
    const [workspace] = answer.success ? Object.values(answer.payload.workspaces) : []
    return {
      characters: workspace?.characters.map(({ name }) => name).sort(),
      worldview: workspace?.worldviewEntries.map(({ title }) => title).sort(),
    }
  }

  await first.evaluate(`${APP_STORE}.createCharacter({ name: '林晚' })`)
  await save(first)
  await second.evaluate(`${APP_STORE}.createWorldviewEntry({ title: '雾港' })`)
  await save(second)
  expect(await names()).toEqual({ characters: ['林晚'], worldview: ['雾港'] })

  await first.evaluate(`${APP_STORE}.createCharacter({ name: '沈舟' })`)
  await second.evaluate(`${APP_STORE}.createWorldviewEntry({ title: '灯塔' })`)
  cloud.killWebHosts()
  for (const page of tabs) {
    await expect.poll(() => save(page)).toMatchObject({ success: true })
  }
  expect(await names()).toEqual({ characters: ['林晚', '沈舟'], worldview: ['灯塔', '雾港'] })
})

test('a studio and a browser work on one drama of their team', async () => {
  const { addStudio, openBrowser } = await openWebOnCloudProcess()
  const studio = await addStudio({
    workspace: aPayload(
      {
        chapters: [aChapter({ id: 'c1', title: '第1集：雾起', content: '<p>雾</p>' })],
        characters: [aCharacter({ id: 'hero' })],
      },
      { projects: [aDrama()] },
    ),
  })
  await shareWork(studio, [])
  await studio.reload()
  const { openTab, errors } = await openBrowser(TEAM_MEMBERS[1])
  const tab = await openTab()
  await button(tab, '打开').click()
  await choosePanel(tab, '角色图鉴')
  await card(tab, '林晚').waitFor()
  await openPanel(studio, '雾港来信', '角色图鉴')

  const rename = (page: Page, name: string) =>
    page.evaluate(`${APP_STORE}.updateCharacter('hero', { name: '${name}' })`)
  await rename(studio.page, '林夜')
  await card(tab, '林夜').waitFor()
  await rename(tab, '林霜')
  await card(studio.page, '林霜').waitFor()

  await openChapter(studio, 'c1')
  await tab.goto(new URL('/projects/p1/chapters/c1', tab.url()).href)
  await typeAtEnd(tab, '起')
  await untilSaved(tab)
  await publishEpisodes(tab)
  await expectText(studio.page, '雾起')
  await typeAtEnd(studio.page, '时')
  await untilSaved(studio.page)
  await publishEpisodes(studio.page)
  await expectText(tab, '雾起时')
  expect([...errors, ...studio.pageErrors]).toEqual([])
})

test('a browser follows a work from the moment that its author shares it', async () => {
  const { addStudio, openBrowser } = await openWebOnCloudProcess()
  const { openTab, errors } = await openBrowser(TEAM_MEMBERS[1])
  const tab = await openTab()
  await createBlankProject(tab, '长夜')
  await shown(tab, '作品概览')
  const projectId = await tab.evaluate<string>(`${APP_STORE}.selectedProjectId`)
  await tab.evaluate(`${APP_STORE}.persistWorkspace()`)
  const joined = await callWeb(tab, 'importLocalCloudProject', { projectId, userConfirmed: true, ownerType: 'team' })
  const { cloudProjectId = '' } = joined.success ? joined.result.import : {}
  const studio = await addStudio()
  await studio.call('pullWorkspaceCloudProject', { cloudProjectId, ownerType: 'team' })
  await studio.reload()
  await openPanel(studio, '长夜', '角色图鉴')
  await studio.page.evaluate(`${APP_STORE}.createCharacter({ name: '沈舟' })`)
  await choosePanel(tab, '角色图鉴')
  await card(tab, '沈舟').waitFor()
  expect([...errors, ...studio.pageErrors]).toEqual([])
})
