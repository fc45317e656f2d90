import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { openStudio } from './harness'

test('one window opens; a second start leaves it at that; closing it ends the program', async () => {
  const studio = await openStudio({ signIn: false, display: 'xvfb' })
  const { page } = studio
  expect(await page.title()).toMatch(/^砚舟写作 v\d/)
  await page.getByRole('button', { name: '登录' }).waitFor()

  expect(await studio.spawnAnother().exited()).toBe(0)
  expect(page.context().pages()).toHaveLength(1)
  expect(studio.pageErrors).toEqual([])

  await studio.closeWindow()
  if (process.platform === 'darwin') await studio.quit()
  else expect(await studio.ended()).toBe(0)
})

test('whichever of host and browser is killed takes the other along, and the next start works', async () => {
  const studio = await openStudio()
  await studio.killHost()

  await studio.start()
  studio.killBrowser()
  expect(await studio.ended()).toBe(0)
  const crashLog = await readFile(join(studio.userDataDir, 'logs', 'crash-events.jsonl'), 'utf8')
  expect(JSON.parse(crashLog)).toMatchObject({ event: 'browser-process-gone', reason: 'SIGKILL' })

  await studio.start()
  const session = await studio.call('getDuskmereSession', undefined)
  expect(session.success && session.result).toBeTruthy()
})

test('the start script brings a local cloud of its own, which ends with it', async () => {
  const studio = await openStudio({ signIn: false, env: { PLOTVANE_CLOUD_URL: '' } })
  await studio.quit()

  const first = studio.spawnAnother('scripts/start.mjs')
  onTestFinished(() => void first.child.kill('SIGKILL'))
  await first.started()
  const cloudUrl = /http:\/\/127\.0\.0\.1:\d+/.exec(studio.output)?.[0] ?? ''
  const cloudAnswers = () =>
    fetch(cloudUrl).then(
      () => true,
      () => false,
    )

  expect(await studio.spawnAnother('scripts/start.mjs').exited()).toBe(0)
  expect(await cloudAnswers()).toBe(true)
  first.child.kill('SIGTERM')
  await first.exited()
  await expect.poll(cloudAnswers).toBe(false)
})
