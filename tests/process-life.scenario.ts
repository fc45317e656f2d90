import { execFileSync, fork } from 'node:child_process'
import { once } from 'node:events'
import { chmodSync, cpSync, mkdirSync, readFileSync, statfsSync, statSync, writeFileSync } from 'node:fs'
import { readdir, readFile, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { acquireInstanceLock } from '@desktop/system/single-instance'
import { builtPath } from '@main/support/installation'
import { temporaryDirectory } from '@main/support/testing'
import { aChapter, aPayload, aProject } from '@shared/testing/builders'
import { expect, onTestFinished, test } from 'vitest'
import { ROOT } from '../scripts/project.mjs'
import { applySettingsFile } from '../scripts/settings-file.mjs'
import { openStudio } from './harness'
import { desktopBox } from './harness/driver'
import { APP_STORE } from './harness/interface'

test('one window opens; a second start leaves it at that; closing it ends the program', async () => {
  const env = (userDataDir: string) => ({ PLOTVANE_USER_DATA_DIR: `  ${userDataDir} ` })
  const studio = await openStudio({ signIn: false, display: 'xvfb', env })
  const { page, userDataDir } = studio
  expect(await page.title()).toMatch(/^砚舟写作 v\d/)
  await page.getByRole('button', { name: '登录' }).waitFor()
  expect(await readdir(join(userDataDir, 'data'))).toContain('workspace.db')
  const startupLog = await readFile(join(dirname(userDataDir), 'plotvane-startup.log'), 'utf8')
  expect(startupLog).toContain(`] selected userData: ${userDataDir}\n`)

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

test('the start script brings a local cloud, which ends with it; a start during a quit waits its turn', async () => {
  const script = 'scripts/start.mjs'
  const studio = await openStudio({ signIn: false, script, env: { PLOTVANE_CLOUD_URL: '' } })
  const { page } = studio
  const cloudAnswers = () =>
    fetch(studio.output.match(/http:\/\/127\.0\.0\.1:\d+/g)?.at(-1) ?? '').then(
      () => true,
      () => false,
    )
  expect(await studio.spawnAnother(script).exited()).toBe(0)
  expect(await cloudAnswers()).toBe(true)
  await page.getByText('本地云：首次登录会用这个账号和密码创建账号。').waitFor()

  // A save that fails keeps the quit waiting for the author's answer.
  await page.evaluate(`void Object.assign(${APP_STORE}, { flushBeforeClose: async () => ({ success: false }) })`)
  const quitting = studio.quit()
  await desktopBox(page).waitFor()
  const next = studio.spawnAnother(script)
  onTestFinished(() => void next.child.kill('SIGKILL'))
  await expect.poll(() => studio.output).toContain('正在退出')
  await studio.pressInBox('仍然关闭')
  await quitting
  await next.started()
  expect(await cloudAnswers()).toBe(true)

  next.child.kill('SIGTERM')
  await next.exited()
  await expect.poll(cloudAnswers).toBe(false)
})

test('a local cloud whose studio has ended before it was up does not stay', async () => {
  const cloud = fork(builtPath('host', 'local-cloud.js'), ['--data-dir', temporaryDirectory()], { silent: true })
  onTestFinished(() => void cloud.kill('SIGKILL'))
  cloud.disconnect()
  await once(cloud, 'exit')
})

test.skipIf(process.platform === 'win32')('a start closes the file with the keys of the models to other users', () => {
  const file = join(temporaryDirectory(), '.env')
  const settings: NodeJS.ProcessEnv = {}
  writeFileSync(file, 'PLOTVANE_MODEL_KEY=k')
  chmodSync(file, 0o644)
  applySettingsFile(file, settings)
  expect([settings.PLOTVANE_MODEL_KEY, statSync(file).mode & 0o777]).toEqual(['k', 0o600])
})

test('the books open though the local cloud cannot start', async () => {
  const script = 'scripts/start.mjs'
  const workspace = aPayload({}, { projects: [aProject({ title: '渡口' })] })
  const studio = await openStudio({ workspace, script, signIn: false, env: { PLOTVANE_CLOUD_URL: '' } })
  await studio.signIn()
  await studio.quit()
  const folder = join(studio.userDataDir, 'local-cloud')
  for (const name of ['state.json', 'state.json.copy']) await writeFile(join(folder, name), '{')

  await studio.start(script)
  expect(studio.output).toContain('作品照常打开')
  await studio.page.getByText('渡口').first().waitFor()
})

test.skipIf(process.platform !== 'linux' || process.getuid?.() !== 0)(
  'on a full disk an author finds the books',
  async () => {
    const script = 'scripts/start.mjs'
    const content = '<p>雨停了。</p>'
    const workspace = aPayload({ chapters: [aChapter({ content })] }, { projects: [aProject({ title: '渡口' })] })
    const mount = (folder: string) => void execFileSync('mount', ['-t', 'tmpfs', '-o', 'size=512m', 'tmpfs', folder])
    let disk = ''
    const env = (userDataDir: string) => {
      mkdirSync(userDataDir, { recursive: true })
      mount((disk = userDataDir))
      return { PLOTVANE_CLOUD_URL: '' }
    }
    const studio = await openStudio({ workspace, script, signIn: false, env })
    onTestFinished(() => void execFileSync('umount', ['--lazy', disk]))
    await studio.signIn()
    await studio.quit()
    const { bavail, bsize } = statfsSync(disk)
    writeFileSync(join(disk, 'films'), Buffer.alloc(bavail * bsize))

    await studio.start(script)
    await studio.page.getByText('渡口').first().waitFor()
    const chapter = await studio.call('readChapterFromDb', { projectId: 'p1', chapterId: 'c1' })
    expect(chapter).toMatchObject({ success: true, result: { content } })
    const exported = studio.call('exportText', { projectId: 'p1' })
    const file = join(studio.filesDir, '渡口.txt')
    await studio.choosePath(file)
    expect(await exported).toMatchObject({ success: true })
    expect(await readFile(file, 'utf8')).toContain('雨停了。')
  },
)

test('a program that runs keeps its files; the next start after it builds the update', async () => {
  const root = temporaryDirectory()
  const write = (name: string, text: string) => {
    mkdirSync(dirname(join(root, name)), { recursive: true })
    writeFileSync(join(root, name), text)
  }
  cpSync(join(ROOT, 'scripts'), join(root, 'scripts'), { recursive: true })
  for (const name of ['package-lock.json', 'node_modules/.package-lock.json']) write(name, '{"packages":{}}')
  write(
    'node_modules/vite/bin/vite.js',
    `const fs = require('fs')
    for (const part of ['ui', 'host', 'page', 'canvas']) fs.mkdirSync('dist/' + part, { recursive: true })
    fs.copyFileSync('shared/version', 'dist/version')`,
  )
  write(
    'start.mjs',
    `import { ensureProgram } from './scripts/ensure-program.mjs'
    await ensureProgram()
    process.on('message', () => {}).send('started')`,
  )
  const [data, locks] = [temporaryDirectory(), temporaryDirectory()]
  const env = { ...process.env, PLOTVANE_USER_DATA_DIR: data, PLOTVANE_PRIVATE_DIR: locks }
  async function start(version: string) {
    write('shared/version', version)
    const child = fork(join(root, 'start.mjs'), { silent: true, env })
    onTestFinished(() => void child.kill('SIGKILL'))
    await once(child, 'message')
    return { child, built: readFileSync(join(root, 'dist', 'version'), 'utf8') }
  }

  const first = await start('first')
  const second = await start('second')
  expect([first.built, second.built]).toEqual(['first', 'first'])
  // Nor does a build by hand or for tests take them away.
  const build = fork(join(root, 'scripts', 'build.mjs'), { silent: true, env })
  expect(await once(build, 'exit')).toEqual([1, null])
  for (const { child } of [first, second]) {
    child.kill('SIGKILL')
    await once(child, 'exit')
  }
  // An older studio has left no other sign than the lock of its data.
  const hooks = { isQuitting: () => false, onSecondStart: () => {}, onWaiting: () => {} }
  const lock = await acquireInstanceLock(data, locks, hooks)
  const third = await start('third')
  expect(third.built).toBe('first')
  third.child.kill('SIGKILL')
  await once(third.child, 'exit')
  await lock?.release()
  expect((await start('fourth')).built).toBe('fourth')
})
