// A copy of the pack, the real agent-browser and one Chromium, against made-up sites.
import { spawn } from 'node:child_process'
import { chmodSync, cpSync, existsSync, mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { delimiter, join, resolve } from 'node:path'
import { PACK, startScript } from '@main/skills/story-pack/testing'
import { writeFiles } from '@main/skills/testing'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { ensureBrowser } from '../scripts/browser.mjs'
import { CHROMIUM_FLAGS, endProcess, freePort, readIfThere } from './story-pack/machine'
import { HOSTILE_ID, heiyanRows, html, json, type Switch, startSites, TOKEN } from './story-pack/sites'
import { waitUntil } from './waits'

const SCRIPTS = {
  qidian: 'story-long-scan/scripts/qidian-rank-scraper.js',
  fanqie: 'story-long-scan/scripts/fanqie-rank-scraper.js',
  jjwxc: 'story-long-scan/scripts/jjwxc-rank-scraper.js',
  ciweimao: 'story-long-scan/scripts/ciweimao-rank-scraper.js',
  qimao: 'story-long-scan/scripts/qimao-rank-scraper.js',
  dz: 'story-short-scan/scripts/dz-browse-scraper.js',
  heiyan: 'story-short-scan/scripts/heiyan-booklist-scraper.js',
}

const folder = mkdtempSync(join(tmpdir(), 'plotvane-pack-'))
const callLog = join(folder, 'calls')
const sites = await startSites()
const env = {
  PATH: join(folder, 'bin') + delimiter + process.env.PATH,
  HOME: folder,
  AGENT_BROWSER_SESSION: 'test',
  AGENT_BROWSER_SOCKET_DIR: folder,
}
let port = ''
let browserPid = 0

beforeAll(async () => {
  cpSync(PACK, join(folder, 'pack'), { recursive: true })
  writeFiles(folder, {
    'pack/sites.json': JSON.stringify(sites.settings),
    // A wait only moves the clock.
    'pack/story-long-scan/scripts/lib/clock.js':
      'let time = 0; module.exports = { sleep: (ms) => (time += ms), now: () => time }',
    'bin/agent-browser': `#!/bin/sh\nprintf '%s\\n' "$*" >> '${callLog}'\nexec '${resolve('node_modules/.bin/agent-browser')}' "$@"\n`,
  })
  chmodSync(join(folder, 'bin/agent-browser'), 0o755)
  const flags = [...CHROMIUM_FLAGS, '--remote-debugging-port=0', `--user-data-dir=${folder}/profile`, 'about:blank']
  browserPid = spawn(await ensureBrowser(), flags, { detached: true, stdio: 'ignore' }).pid!
  port = await waitUntil(() => /^(\d+)\n/.exec(readIfThere(join(folder, 'profile/DevToolsActivePort')))?.[1] ?? '')
})

afterAll(() => {
  for (const name of readdirSync(folder).filter((file) => file.endsWith('.pid')))
    endProcess(Number(readIfThere(join(folder, name))))
  endProcess(-browserPid)
  sites.close()
  rmSync(folder, { recursive: true, maxRetries: 10 })
})

function start(site: keyof typeof SCRIPTS, args: string[], instead?: Switch) {
  Object.assign(sites, { instead, requests: [] })
  rmSync(callLog, { force: true })
  const outdir = join(mkdtempSync(join(folder, 'out-')), 'reports')
  const { child, ended } = startScript(
    join(folder, 'pack', SCRIPTS[site]),
    [...args, '--port', port, '--outdir', outdir],
    { env },
  )
  const result = ended.then((run) => {
    const files = existsSync(outdir) ? readdirSync(outdir).sort() : []
    const reports = files.map((name) =>
      readFileSync(join(outdir, name), 'utf8').replace(/\d{4}-\d\d-\d\dT[\d:.]{12}Z/, '<time>'),
    )
    const names = files.map((name) => name.replace(/_\d{8}\.md$/, ''))
    return { ...run, names, reports, report: reports[0], calls: readIfThere(callLog) }
  })
  return { child, result }
}

const scrape = (...args: Parameters<typeof start>) => start(...args).result
const containing = (text: string) => expect.stringContaining(text)

test('Qimao is read although its tab comes late, and nothing is written without the browser or the site', async () => {
  const origin = sites.origin('qimao')
  expect(await scrape('qimao', [])).toMatchObject({
    code: 0,
    stdout: containing('  ✓ 切换到男生频\n  ✓ 切换到大热榜\n  ✓ 提取 2 本（链接 1/2，热度 1/2）\n  ✓ 已保存: '),
    names: ['七猫男频大热榜'],
    report: `# 七猫 · 男频 · 大热榜

- 作品页链接：1 / 2
- 热度命中：1 / 2
- 来源：${origin}/paihang
- 抓取时间：<time>
- 条目数：2

---

### #1 夜渡
*林晚 · 都市 · 异能 · 连载中 · 80万字 · 12.5万热度*
**最新更新：** 第9章 启程
[作品页](${origin}/shuku/7/)

**简介**

过江。

---

### #2 盐路

---
`,
  })

  const elsewhere = new URL(sites.origin('login'))
  const redirect: Switch = ({ site }) =>
    site === 'qimao' ? { status: 302, headers: { location: elsewhere.href } } : undefined
  expect(await scrape('qimao', [], redirect)).toMatchObject({
    code: 0,
    stderr: `  ✗ 当前页面非七猫（host=${elsewhere.host}），可能被重定向，已跳过。\n`,
    names: [],
  })
  const deadPort = await freePort()
  expect(await scrape('qimao', ['--port', deadPort])).toMatchObject({
    code: 0,
    stderr: `  ✗ CDP 无响应。请确认已用 browser-cdp 启动 Chrome（端口 ${deadPort}），且 agent-browser 可用。\n`,
    names: [],
  })
})

test('Qidian is read from its mobile page, else through the browser and past a security check', async () => {
  const mobile = await scrape('qidian', ['--type', 'collect'])
  expect(mobile).toMatchObject({ names: ['起点收藏榜'], calls: '' })
  expect(mobile.report).toContain(
    '- 抓取方式：mobile-ssr\n- 抓取时间：<time>\n- 条目数：2\n- 移动端实际榜单：书友榜（移动端替代）',
  )
  expect(mobile.report).toMatch(/## #1 夜渡\n\*林晚 · 玄幻·东方玄幻 · 80万字 · 榜单值 3万\*.*## #3 盐路/s)

  const checkedOnce: Switch = ({ site }) => {
    if (site !== 'qidian') return { status: 503 }
    return sites.requests.length === 2 ? html('请完成安全验证') : undefined
  }
  const pc = await scrape('qidian', ['--detail', 'yes'], checkedOnce)
  expect(pc.stdout).toMatch(
    /HTTP 503\n {2}→ 回退到 CDP\/PC 页面采集.*安全拦截 \(验证\)，第 1\/3 次重试...\n {2}✓ 提取 1 本/s,
  )
  expect(pc.report).toContain('- 抓取方式：cdp-pc')
  expect(pc.report).toContain(
    '## #2 夜渡\n*林晚 · 玄幻·东方玄幻 · 连载*\n**最新更新：** 第9章 启程\n**标签：** 重生、权谋',
  )

  const byHand = await scrape('qidian', ['--mode', 'cdp'], () =>
    sites.requests.length <= 4 ? html('空的') : undefined,
  )
  expect(byHand.stdout).toMatch(/第 3\/3 次重试.*等待中... \(8s\)\r {2}✓ 验证码已解除.*已保存/s)
  const circling = await scrape('qidian', ['--mode', 'mobile'], () => ({
    status: 302,
    headers: { location: '/again' },
  }))
  expect([circling.stdout, circling.names, sites.requests.length]).toEqual([containing('采集失败: HTTP 302'), [], 4])
  expect(await scrape('qidian', ['--mode', 'x'])).toMatchObject({
    code: 1,
    stderr: '起点采集失败: 未知 --mode: x（可选 auto/mobile/cdp）\n',
  })
})

test('a scraper that is killed leaves the reports written so far, each whole', async () => {
  const { child, result } = start('qidian', ['--type', 'all'], () => (sites.requests.length > 2 ? 'hang' : undefined))
  await waitUntil(() => sites.requests.length > 2)
  child.kill('SIGKILL')
  const whole = expect.stringMatching(/^# 起点.*盐路.*\n---\n$/s)
  expect(await result).toMatchObject({ names: ['起点月票榜', '起点畅销榜'], reports: [whole, whole] })
})

test('Fanqie takes its titles from the book pages, and says so when it cannot', async () => {
  const { names, report } = await scrape('fanqie', [])
  expect(names).toEqual(['番茄男频阅读榜_全题材'])
  expect(report).toContain('- 每题材上限 ≈ 20\n- 标题解析：成功 20 / 共 20\n- 数据质量：[OK]\n\n---\n\n## 都市 — 20 本')
  expect(report).toContain('### #20 真名20\n*林晚 · 都市脑洞 · 连载中 · 1.3万 在读 · 9000字*\n**标签：** 重生、经商')
  expect(report).toMatch(/---\n\n## 历史 — 0 本\n\n---\n$/)
  const paths = sites.requests.map(({ url }) => decodeURIComponent(url.pathname))
  expect(paths).toContain(`/page/${HOSTILE_ID}`)
  expect(paths).not.toContain('/ran')

  const failing: Switch = ({ url }) =>
    url.pathname.startsWith('/page/') ? { status: 503, body: '<title>出错了</title>' } : undefined
  const failed = await scrape('fanqie', ['--top', '2'], failing)
  expect(failed.report).toMatch(/- 数据质量：\[标题解析异常\].*### #1 （标题待解析）\n\*未知 · 连载中/s)
  expect(failed.stderr).toContain('2 本全部标题解析失败')
})

test('JJWXC, Ciweimao and 点众 give their lists', async () => {
  const jjwxc = await scrape('jjwxc', ['--channel', '../x', '--top', '1'])
  expect(jjwxc.names).toEqual(['晋江收入金榜_频道.._x'])
  expect(jjwxc.report).toContain(
    '&t=..%2Fx\n- 抓取时间：<time>\n- 频道数：2\n- 总条目数：3\n- 详情采集：2 / 2（每频道前 1，上限 100）',
  )
  expect(jjwxc.report).toMatch(
    /## 古代言情 — 2 本\n\n### #1 春山1\n\*作者1 · 收藏 1.2万 · 字数 9000字 · 连载\*.*\*作者2\*/s,
  )

  const ciweimao = await scrape('ciweimao', [])
  expect(ciweimao).toMatchObject({ names: ['刺猬猫点击榜'], stdout: containing('✓ 提取 1 个榜单，2 个书籍链接') })
  expect(ciweimao.report).toMatch(/作品页链接：2 \/ 2.*#1 夜 渡\n\*林晚 · 9.9万\*.*#2 盐路\n\*玄幻 · 3.1万\*/s)
  expect(await scrape('ciweimao', [], () => html('点击榜'))).toMatchObject({
    code: 0,
    names: [],
    stderr: containing('未解析到榜单'),
  })

  const dz = await scrape('dz', [])
  expect(dz.report).toContain('- 书名解析：4 / 10\n- 数据质量：[书名解析异常]')
  expect(dz.report).toMatch(
    /### #1 归期1\n\*林晚 · 虐恋 · 完本 · 9000字 · 9.2分\*.*> .{150}\.\.\.\n.*#5 （书名待解析）/s,
  )
  expect(await startScript(join(PACK, SCRIPTS.dz), [], { env: {} }).ended).toMatchObject({
    code: 1,
    stderr: '点众采集失败: 请先在 sites.json 中填写站点地址\n',
  })
})

test('the token of Heiyan goes to its API and nowhere else', async () => {
  const run = await scrape('heiyan', ['--channel', 'female', '--detail'])
  const asked = sites.requests.filter(({ site }) => site === 'api')
  expect(asked.map(({ url, body, message }) => [url.pathname, body, message.headers.authorization])).toEqual([
    ['/manage/book/list', 'pageNum=1&pageSize=20&language=zh_TW', `Bearer ${TOKEN}`],
    ['/manage/book/list', 'pageNum=2&pageSize=20&language=zh_TW', `Bearer ${TOKEN}`],
    ['/manage/book/a%2F1', '', `Bearer ${TOKEN}`],
  ])
  expect(run.report).toMatch(
    /已采集：1 条（5 页）.*## 女频短篇 — 1 本\n\n### #1 短篇1\n\*林晚 · 女频\/虐恋 · 900字 · 未公开\*\n\*\*标签：\*\* 追妻、重生/s,
  )
  expect(run.calls).toContain('/manage/book/list')
  expect(JSON.stringify(run)).not.toContain(TOKEN)

  const answering =
    (answer: () => unknown): Switch =>
    ({ site }) =>
      site === 'api' ? json(answer()) : undefined
  const named = [19, 0]
  const refusals: Array<[Switch, string]> = [
    [answering(() => ({ data: { rows: heiyanRows(named.shift() ?? 0) } })), '40 条里仅 19 条有书名'],
    [answering(() => ({ code: 401 })), '第1页认证失败（401）'],
    [answering(() => ({ code: 500, msg: `bad ${TOKEN}` })), 'code=500 bad ***，已停止。'],
    [
      () => ({ headers: { 'set-cookie': 'Admin-Token=; Path=/; Max-Age=0' } }),
      '✗ 未检测到 Admin-Token（CDP 已连，但当前未登录）',
    ],
  ]
  for (const [instead, message] of refusals) {
    const { code, names, stdout, stderr } = await scrape('heiyan', ['--pages', '2'], instead)
    expect([code, names, stdout + stderr]).toEqual([0, [], containing(message)])
  }
})
