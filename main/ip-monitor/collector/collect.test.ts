import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { createMemoryDesktop } from '@desktop/memory/memory-desktop'
import { temporaryDirectory } from '@main/support/testing'
import { deferred } from '@shared/async/waits'
import { chinaMonth, shiftMonth } from '@shared/ip-monitor/calendar'
import { expect, test } from 'vitest'
import { type CollectorSurroundings, collectIpList } from './collect'

const NOW = chinaMonth()

function setUp() {
  const folder = temporaryDirectory()
  const root = join(folder, 'a', 'collector')
  const around: CollectorSurroundings = {
    sources: { siteOrigin: 'http://127.0.0.1:1' },
    userDataDir: join(folder, 'studio'),
    openDesktop: () => Promise.reject(new Error('opened')),
    print: () => {},
    warn: () => {},
  }
  const run = (args: string[], changes: Partial<CollectorSurroundings> = {}) =>
    collectIpList(args, { ...around, ...changes })
  return { folder, root, around, run, valid: ['--root', root, '--month', NOW, '--from-month', NOW] }
}

test('wrong arguments are refused before anything is made', async () => {
  const { root, around, run, valid } = setUp()
  const months = (from: string, to = NOW) => ['--root', root, '--month', to, '--from-month', from]
  const MONTHS = '--month 必须为北京时间当前月份，--from-month 必须是有效起始月份'
  const cases: [args: string[], message: string][] = [
    [['--root', root, '--month', NOW], '用法：npm run ip-monitor:collect -- --root'],
    [['--month', NOW, '--from-month', NOW, '--root', '--login'], '用法：'],
    [months(shiftMonth(NOW, -1), shiftMonth(NOW, -1)), MONTHS],
    [months(shiftMonth(NOW, 1)), MONTHS],
    [months('2026-13'), MONTHS],
    [months(shiftMonth(NOW, -12)), '采集起始月最多回溯 12 个自然月'],
    [[...valid.slice(2), '--root', around.userDataDir], '采集端必须使用独立目录'],
  ]
  for (const [args, message] of cases) await expect(run(args), args.join(' ')).rejects.toThrow(message)
  await expect(run(valid, { sources: {} })).rejects.toThrow('红果站点地址未配置，请参阅 README')
  expect([existsSync(root), existsSync(around.userDataDir)]).toEqual([false, false])
  await expect(run(months(shiftMonth(NOW, -11)))).rejects.toThrow('opened')
})

test('a folder that is not a collector’s is left untouched', async () => {
  const { root, run, valid } = setUp()
  mkdirSync(root, { recursive: true })
  const refusal = '采集目录必须是新目录或已有的专用采集目录'
  await expect(run(valid)).rejects.toThrow(refusal)
  expect(readdirSync(root)).toEqual([])
  writeFileSync(join(root, '.ip-monitor-collector'), 'ip-monitor-collector-v2\n')
  await expect(run(valid)).rejects.toThrow(refusal)
  expect(readFileSync(join(root, '.ip-monitor-collector'), 'utf8')).toBe('ip-monitor-collector-v2\n')
})

test('one run at a time works in a folder', async () => {
  const { run, valid } = setUp()
  const opened = deferred()
  const goOn = deferred()
  const desktop = createMemoryDesktop()
  const first = run(valid, {
    async openDesktop() {
      opened.resolve()
      await goOn.promise
      throw new Error('first')
    },
  })
  await opened.promise
  await expect(run(valid)).rejects.toThrow('同一采集目录已有任务运行；请等待已有采集或登录完成')
  goOn.resolve()
  await expect(first).rejects.toThrow('first')
  await expect(run(valid, { openDesktop: async () => desktop })).rejects.toThrow('连接红果失败')
})
