import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { chmodSync, existsSync, readdirSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { PACK, startScript } from '@main/skills/story-pack/testing'
import { writeFiles } from '@main/skills/testing'
import { temporaryDirectory } from '@main/support/testing'
import { expect, onTestFinished, test } from 'vitest'
import { ensureBrowser } from '../scripts/browser.mjs'
import { CHROMIUM_FLAGS, endProcess, freePort, readIfThere } from './story-pack/machine'

const PROFILE = { 'data/Default/Cookies': 'a', 'data/Default/Network/Cookies': 'b', 'data/Default/Web Data': 'c' }
/** An ended process that nobody has collected yet still has its entry. */
const isAlive = (pid: number) => /\) [^Z]/.test(readIfThere(`/proc/${pid}/stat`))

/** A home folder whose Chrome is this shell script, and a process that stands for the author's own browser. */
async function makeMachine(chrome: string) {
  const home = writeFiles(temporaryDirectory(), { ...PROFILE, chrome: `#!/bin/sh\ncd "$(dirname "$0")"\n${chrome}\n` })
  chmodSync(join(home, 'chrome'), 0o755)
  const pidIn = (name: string) => Number(readIfThere(join(home, name)))
  const own = spawn('sleep', ['600'])
  onTestFinished(() => {
    own.kill()
    endProcess(-pidIn('started'))
  })
  const port = await freePort()
  const env = {
    ...process.env,
    SETUP_SCRIPT: join(PACK, 'browser-cdp/scripts/setup-cdp-chrome.js'),
    SETUP_HOME: home,
    SETUP_WAIT_MS: '0',
  }
  const setUp = (args: string[], more = {}) =>
    startScript(join(import.meta.dirname, 'story-pack/run-setup.cjs'), [port, ...args], { env: { ...env, ...more } })
      .ended
  return { home, debugDir: join(home, 'chrome-debug-profile'), own, port, pidIn, setUp }
}

test('the running browser is stopped only with consent, and the one that is started is used again', async () => {
  const flags = CHROMIUM_FLAGS.map((flag) => `'${flag}'`).join(' ')
  const { home, debugDir, own, port, setUp } = await makeMachine(
    `echo $$ > started\nexec '${await ensureBrowser()}' ${flags} "$@"`,
  )
  writeFiles(home, { running: String(own.pid) })

  expect((await setUp(['--detect-only'])).stdout).toBe(
    'CDP_STATUS=needs-setup\nCHROME_RUNNING=yes\nCHROME_PID_COUNT=1\n',
  )
  expect((await setUp(['--dry-run', '-y'])).stdout).toContain('2. （已同意）杀死 1 个 Chrome 进程')
  expect(await setUp([])).toMatchObject({
    code: 3,
    stderr: expect.stringContaining('NEEDS_CONSENT: 1 running Chrome process(es) will be killed.'),
  })
  expect(await setUp(['--yes', '--profile', '../..'])).toMatchObject({
    code: 1,
    stderr: expect.stringContaining('未找到 Chrome profile: '),
  })
  expect([isAlive(own.pid!), existsSync(debugDir)]).toEqual([true, false])

  const stopped = once(own, 'exit')
  expect(await setUp(['--yes'], { SETUP_WAIT_MS: '2000' })).toMatchObject({
    code: 0,
    stdout: expect.stringContaining(`✅ Chrome 已成功以 CDP 模式启动（端口 ${port}）`),
  })
  await stopped
  expect(statSync(debugDir).mode & 0o777).toBe(0o700)
  expect((await setUp([])).stdout).toContain('CDP 已就绪，复用现有 Chrome。')
  expect((await setUp(['--detect-only'])).stdout).toMatch(/^CDP_STATUS=ready\nCDP_URL=.*\/json\/version\nBROWSER=.+\n$/)
})

test('a copy that was cut off is made anew, and a start that fails ends only what it started', async () => {
  // The author opens a browser of their own while the setup waits.
  const { home, debugDir, own, pidIn, setUp } = await makeMachine(
    'cp opened running\nsleep 600 &\necho $! > child\necho $$ > started\nwait',
  )
  writeFiles(home, { opened: String(own.pid) })
  const copy = join(debugDir, 'Default')
  expect((await setUp([], { SETUP_DIES_AT_COPY: '2' })).code).toBeNull()

  expect(await setUp([])).toMatchObject({
    code: 1,
    stderr: expect.stringContaining('30 秒内未能启动 Chrome CDP 环境。'),
  })
  expect(readdirSync(debugDir)).toEqual(['Default'])
  expect(readdirSync(copy, { recursive: true }).sort()).toEqual(['Cookies', 'Network', 'Network/Cookies', 'Web Data'])
  await expect.poll(() => [pidIn('started'), pidIn('child'), own.pid!].map(isAlive)).toEqual([false, false, true])

  writeFiles(home, { chrome: '#!/bin/sh\n', 'data/Default/Cookies': 'new', 'data/Default/Web Data-journal': 'j' })
  writeFiles(copy, { 'Cookies-journal': 'old' })
  expect((await setUp(['--yes'])).stdout).toContain('已刷新 4 个登录态文件')
  expect([readIfThere(join(copy, 'Cookies')), existsSync(join(copy, 'Cookies-journal'))]).toEqual(['new', false])
})
