// The collector on a made-up site, with a real browser for its login and its real worker.
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { createChromiumServices } from '@desktop/chromium/services'
import { createMemoryCredentials } from '@desktop/memory/memory-desktop'
import { IP_MONITOR_DATABASE } from '@main/backups/regenerable'
import { collectIpList } from '@main/ip-monitor/collector/collect'
import { builtPath } from '@main/support/installation'
import { openDatabase, type SqliteDatabase } from '@main/support/sqlite'
import { temporaryDirectory } from '@main/support/testing'
import { chinaMonth, shiftMonth } from '@shared/ip-monitor/calendar'
import { expect, test } from 'vitest'
import { ensureBrowser } from '../scripts/browser.mjs'
import { startIpSite } from './harness/ip-site'

/** One machine with a keyring, and a folder for the collector. */
async function aCollector(siteOrigin: string) {
  const folder = temporaryDirectory()
  const root = join(folder, 'collector')
  const credentials = createMemoryCredentials()
  const executable = await ensureBrowser()
  const pageScript = await readFile(builtPath('page', 'desktop.js'), 'utf8')
  const months = ['--month', chinaMonth(), '--from-month', shiftMonth(chinaMonth(), -1)]

  async function run(...args: string[]) {
    const lines: string[] = []
    const note = (line: string) => void lines.push(line)
    const failure = await collectIpList(['--root', root, ...months, ...args], {
      sources: { siteOrigin },
      userDataDir: join(folder, 'studio'),
      openDesktop: async (dataDir) =>
        createChromiumServices({
          executable,
          partitionsDir: join(dataDir, 'Partitions'),
          renderingDir: join(dataDir, 'rendering'),
          headless: true,
          pageScript,
          credentials,
        }),
      print: note,
      warn: note,
    }).catch((error: Error) => error.message)
    return { lines, failure }
  }

  function inDatabase<T>(work: (db: SqliteDatabase) => T): T {
    const db = openDatabase(join(root, 'data', IP_MONITOR_DATABASE))
    try {
      return work(db)
    } finally {
      db.close()
    }
  }
  return { root, run, inDatabase, authFile: join(root, '.ip-monitor-auth-v1.enc') }
}

test('a collector logs in once, and stores the whole list, later only what is new', async () => {
  const month = chinaMonth()
  const site = await startIpSite(25_000)
  for (const [index, work] of site.list.works.entries()) {
    work.first_online_month = index < 100 ? shiftMonth(month, -1) : month
  }
  const { root, run, inDatabase, authFile } = await aCollector(site.origin)

  const loggedOut = '采集端红果授权失效，请使用相同 --root 和 --login 重新登录；云端旧版保留'
  expect(await run()).toEqual({ lines: [], failure: loggedOut })
  site.signsInAtOnce = true
  expect(await run('--login', '--verify-auth-only')).toEqual({ lines: ['红果授权已验证并安全缓存'] })
  expect(readFileSync(authFile, 'latin1')).not.toMatch(/sessionid|member/)

  writeFileSync(authFile, 'rubbish')
  expect((await run()).failure).toBe('专用红果授权缓存无法验证；采集已停止')
  expect((await run('--login', '--verify-auth-only')).lines).toEqual([
    '红果授权缓存无法恢复；继续验证当前会话，并允许通过 --login 修复',
    '红果授权已验证并安全缓存',
  ])

  const database = join(root, 'data', IP_MONITOR_DATABASE)
  const first = await run()
  expect(first.failure).toBeUndefined()
  expect(first.lines.at(-1)).toBe(`采集已保存（全量 25000 条）：${database}；请使用 ip-monitor:publish 发布该数据库`)
  expect(new Set(first.lines).size).toBe(first.lines.length)
  const reports = () =>
    inDatabase((db) => db.prepare('SELECT count(DISTINCT id) AS works FROM snapshots GROUP BY day ORDER BY day').all())
  expect(reports()).toEqual([{ works: 25_000 }])

  // A day goes by.
  inDatabase((db) =>
    db.exec(`
      UPDATE snapshots SET day = date(day, '-1 day');
      UPDATE reports SET day = date(day, '-1 day');
      UPDATE config SET value = date(value, '-1 day') WHERE key LIKE 'last-full-scan:%'`),
  )
  site.list.works = site.list.works.slice(0, 300)
  expect((await run()).lines.at(-1)).toContain('增量扫描 200 条，合计 300 条')

  expect((await run('--scan-mode', 'weekly')).failure).toBe('--scan-mode 仅支持 auto、full 或 incremental')
  site.beforePage = () => void site.list.works.splice(0, 1)
  const before = reports()
  expect((await run('--scan-mode', 'full')).failure).toMatch(/历史日报保持不变/)
  expect(reports()).toEqual(before)

  site.session = undefined
  expect((await run()).failure).toBe(loggedOut)
  expect(existsSync(authFile)).toBe(false)
})
