// The desktop layer by itself, in a real browser, with a page of its own.
import { readdir, readFile, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { startChromiumDesktop } from '@desktop/chromium/chromium-desktop'
import { parcelFolderOf } from '@desktop/chromium/parcels'
import { createMemoryCredentials } from '@desktop/memory/memory-desktop'
import type { WindowEvents } from '@desktop/types'
import type { PageHost } from '@desktop/wire'
import { builtPath } from '@main/support/installation'
import { temporaryDirectory } from '@main/support/testing'
import { expect, onTestFinished, test } from 'vitest'
import { ensureBrowser } from '../scripts/browser.mjs'
import { attachDriver, chooseFiles, DRIVER_ARG, desktopBox } from './harness/driver'

declare const host: PageHost

const SVG = 'http://www.w3.org/2000/svg'

async function openPage() {
  const folder = temporaryDirectory()
  const desktop = await startChromiumDesktop({
    executable: await ensureBrowser(),
    profileDir: folder,
    partitionsDir: join(folder, 'Partitions'),
    renderingDir: join(folder, 'rendering'),
    headless: true,
    extraArgs: [DRIVER_ARG],
    schemes: ['preview'],
    serve: async ({ url }) =>
      url.protocol === 'preview:'
        ? { headers: { 'content-type': 'image/svg+xml' }, body: `<svg xmlns="${SVG}" width="${url.hostname.length}"/>` }
        : { headers: { 'content-type': 'text/html' }, body: '<!doctype html><input>' },
    pageScript: await readFile(builtPath('page', 'desktop.js'), 'utf8'),
    credentials: createMemoryCredentials(),
    useSystemChoosers: false,
  })
  onTestFinished(() => desktop.stop())
  const window = await desktop.openWindow({
    path: '/',
    chords: ['C-j'],
    bridgeScript: 'globalThis.host = desktopHost',
    place: ({ left, top }) => ({ bounds: { left, top, width: 1200, height: 800 } }),
  })
  const heard: unknown[] = []
  desktop.handle('echo', (payload) => {
    heard.push(payload)
    return payload
  })
  const collect = <Name extends keyof WindowEvents>(name: Name) => {
    const payloads: WindowEvents[Name][] = []
    window.on(name, (payload) => payloads.push(payload))
    return payloads
  }
  return { desktop, window, folder, heard, collect, ...(await attachDriver(folder)) }
}

test('requests of any size travel whole, in both directions', async () => {
  const { page } = await openPage()
  const survived = await page.evaluate(async () => {
    const payloads = ['砚𠮷"\\'.repeat(700_000), JSON.parse('{"__proto__":{"a":1}}'), '\ud800', null]
    const answers = await Promise.all(payloads.map((payload) => host.invoke('echo', payload)))
    return answers.map((answer, index) => JSON.stringify(answer) === JSON.stringify(payloads[index]))
  })
  expect(survived).toEqual([true, true, true, true])
  await expect(page.evaluate(() => host.invoke('unknown'))).rejects.toThrow('No handler')
})

test('pictures come by a scheme of the application, and by no other', async () => {
  const { page } = await openPage()
  const widths = await page.evaluate(() =>
    Promise.all(
      ['preview://four/a', 'strange://four/a'].map(async (src) => {
        const picture = Object.assign(new Image(), { src })
        await picture.decode().catch(() => {})
        return picture.naturalWidth
      }),
    ),
  )
  expect(widths).toEqual([4, 0])
})

test('a long answer is not overtaken and leaves no file, and arrives also when none can be written', async () => {
  const { page, desktop, folder } = await openPage()
  desktop.handle('text', (length) => '砚\n'.repeat(Number(length)))
  const lengthsAsTheyArrive = () =>
    page.evaluate(async () => {
      const lengths: number[] = []
      const ask = async (length: number) => lengths.push(String(await host.invoke('text', length)).length / 2)
      await Promise.all([1_500_000, 1, 300_000, 2].map(ask))
      return lengths
    })
  const parcels = parcelFolderOf(folder)
  expect(await lengthsAsTheyArrive()).toEqual([1_500_000, 1, 300_000, 2])
  expect(await readdir(parcels)).toEqual([])

  await rm(parcels, { recursive: true })
  await writeFile(parcels, '')
  expect(await lengthsAsTheyArrive()).toEqual([1_500_000, 1, 300_000, 2])
})

test('frames, popups and other pages get no way to the host', async () => {
  const { page, browser, window, heard, collect } = await openPage()
  const refused = collect('navigation-refused')
  const driver = await page.context().newCDPSession(page)

  await page.evaluate(async () => {
    for (const src of ['/', 'about:blank', 'data:text/html,x']) {
      await new Promise((onload) =>
        document.body.append(Object.assign(document.createElement('iframe'), { src, onload })),
      )
    }
  })
  const frames = page.mainFrame().childFrames()
  expect(frames).toHaveLength(3)
  for (const frame of frames) {
    expect(await frame.evaluate('[typeof host, typeof __desktopSend]')).toEqual(['undefined', 'undefined'])
  }

  // Another world of the main frame still sees the binding, which lets us try a sender that is not the page.
  const { executionContextId } = await driver.send('Page.createIsolatedWorld', { frameId: window.id })
  const forged = `.${JSON.stringify({ kind: 'request', id: 1, channel: 'echo', payload: 'forged' })}`
  const expression = `__desktopSend(${JSON.stringify(forged)})`
  expect(await driver.send('Runtime.evaluate', { expression, contextId: executionContextId })).not.toHaveProperty(
    'exceptionDetails',
  )

  expect(await page.evaluate(() => open('https://popup.invalid/') === null)).toBe(true)
  for (const address of ['https://elsewhere.invalid/', 'https://app.invalid/picture.svg']) {
    await page.evaluate((target) => location.assign(target), address)
  }
  await expect
    .poll(() => refused)
    .toEqual(['https://popup.invalid/', 'https://elsewhere.invalid/', 'https://app.invalid/picture.svg'])

  await (await browser.newBrowserCDPSession())
    .send('Target.createTarget', { url: 'https://app.invalid/' })
    .catch(() => {})
  await expect.poll(() => page.context().pages().length).toBe(1)
  await page.evaluate(() => host.invoke('echo', 'own page'))
  expect(heard).toEqual(['own page'])
})

test('a close is held back while a reload passes; chords, zoom and theme reach the window', async () => {
  const { desktop, page, window, collect } = await openPage()
  const closes = collect('close-requested')
  const keys = collect('key')

  await page.reload()
  await Promise.all([page.waitForEvent('load'), page.evaluate(() => location.reload())])
  expect(closes).toHaveLength(0)
  await page.close({ runBeforeUnload: true })
  await expect.poll(() => closes).toHaveLength(1)

  await page.keyboard.press('ControlOrMeta+j')
  await expect.poll(() => keys).toEqual(['C-j'])

  const width = await page.evaluate(() => innerWidth)
  await window.setZoom(1.25)
  await expect.poll(() => page.evaluate(() => innerWidth)).toBe(Math.round(width / 1.25))
  desktop.setTheme('dark')
  await expect.poll(() => page.evaluate(() => matchMedia('(prefers-color-scheme: dark)').matches)).toBe(true)

  await window.destroy()
  expect(desktop.windows()).toEqual([])
})

test('a crashed page gets its box in a window of its own, and comes back with its bridge', async () => {
  const { desktop, page, window, heard, collect } = await openPage()
  const crashes = collect('crashed')
  const context = page.context()
  const driver = await context.newCDPSession(page)
  driver.send('Page.crash').catch(() => {})
  await expect.poll(() => crashes).toHaveLength(1)

  const boxPage = context.waitForEvent('page')
  const answer = desktop.dialogs.message({ title: '崩溃', message: '重新加载？', buttons: ['好', '稍后'] })
  // The window closes under the click.
  await desktopBox(await boxPage)
    .getByRole('button', { name: '好' })
    .click()
    .catch(() => {})
  expect(await answer).toBe(0)

  await window.reload()
  await expect
    .poll(async () => {
      await driver.send('Runtime.evaluate', { expression: 'host.invoke("echo", "back")' })
      return heard
    })
    .toContain('back')
})

test('dialogs answer real paths, and ask before a file is replaced', async () => {
  const { desktop, page, folder } = await openPage()
  const existing = join(folder, '第一章 v1.2.txt')
  await writeFile(existing, '')

  const opening = chooseFiles(page, [existing], () => desktop.dialogs.openFiles({ title: '打开' }))
  expect(await opening).toEqual([existing])

  const box = desktopBox(page)
  const enter = async (path: string) => {
    await box.getByRole('textbox').fill(path)
    await page.keyboard.press('Enter')
  }
  const filters = [{ name: '文本', extensions: ['txt'] }]
  const saving = desktop.dialogs.saveFile({ title: '导出', defaultPath: '全书.txt', filters })
  await enter(join(folder, 'missing', 'a.txt'))
  await box.getByText('不存在').waitFor()
  await enter(join(folder, '第一章 v1.2'))
  await box.getByRole('button', { name: '替换' }).click()
  expect(await saving).toBe(existing)

  const picking = desktop.dialogs.pickFolder({ title: '选择文件夹' })
  await box.waitFor()
  await page.keyboard.press('Escape')
  expect(await picking).toBeUndefined()
})

test('a dialog is carried by the window that it names, also by one on an outside site', async () => {
  const { desktop, page } = await openPage()
  const partition = desktop.partition('site')
  const site = await partition.openWindow({ address: 'data:text/html,', title: '画布', mayNavigate: () => true })
  const answer = desktop.dialogs.message({
    window: site,
    title: '画布关闭失败',
    message: '',
    buttons: ['返回', '强制关闭'],
  })
  const press = `(label) => {
    const buttons = document.querySelector('desktop-box')?.shadowRoot.querySelectorAll('button') ?? []
    const button = [...buttons].find(({ textContent }) => textContent === label)
    button?.click()
    return Boolean(button)
  }`
  await expect.poll(() => site.callFunction(press, '强制关闭')).toBe(true)
  expect(await answer).toBe(1)
  expect(await desktopBox(page).count()).toBe(0)
  expect(desktop.windows()).toHaveLength(1)
})
