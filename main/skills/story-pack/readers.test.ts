import { join } from 'node:path'
import { temporaryDirectory } from '@main/support/testing'
import { expect, it } from 'vitest'
import { writeFiles } from '../testing'
import { loadScript } from './testing'

const load = (name: string) => loadScript(`story-long-scan/scripts/${name}.js`)
const fanqie = load('fanqie-rank-scraper')
const jjwxc = load('jjwxc-rank-scraper')

it('reads what the command line printed, in both of its forms', () => {
  const outputs = ['"[1]"', '[1]', '"abc"', 'ERR', 'null', 'undefined', '']
  expect(outputs.map(load('lib/agent-browser').readValue)).toEqual([[1], [1], 'abc', null, null, null, null])
})

it('finds what an npm launcher of Windows would start', () => {
  const folder = writeFiles(temporaryDirectory(), {
    'script/agent-browser.cmd': 'IF EXIST "%dp0%\\node.exe" ()\r\n"%_prog%"  "%dp0%\\..\\pkg\\cli.js" %*\r\n',
    'native/agent-browser.cmd': '@ECHO off\r\n"%~dp0pkg\\cli.exe" %*\r\n',
  })
  const { windowsCommand } = load('lib/agent-browser')
  expect(windowsCommand(`${folder};${folder}/script`)).toEqual([process.execPath, join(folder, 'pkg/cli.js')])
  expect(windowsCommand(`${folder}/native`)).toEqual([join(folder, 'native/pkg/cli.exe')])
})

it.each([
  ['fmtReads', [9999, 10_000, '11500', '0', 'x'], ['9999', '1.0万', '1.2万', '未知', '未知']],
  ['fmtWords', ['0', 0], ['0', '未知']],
  ['fmtStatus', [1, '0', 2, '断更', null], ['连载中', '已完结', '已完结', '断更', '未知']],
  [
    'cleanDesc',
    [
      '\\u96e8\\n停。番茄小说提供完整版阅读。好。番茄小说免费阅读',
      '长'.repeat(100),
      '长'.repeat(101),
      `短。${'长'.repeat(99)}`,
    ],
    ['雨 停。好。', '长'.repeat(100), `${'长'.repeat(100)}...`, '短。...'],
  ],
])('formats by %s', (name, values, expected) => {
  expect(values.map((value) => fanqie[name](value))).toEqual(expected)
})

it('falls back on the head of a Fanqie book page without data', () => {
  const html = `<title>夜渡完整版在线阅读_番茄小说</title><meta property="og:novel:author" content="O'林">
    <meta name="description" content="[甲+乙 丙/丁,戊、己+庚]简介"><meta property='og:novel:category' content='悬疑'>`
  expect(fanqie.parseBookPage(html)).toMatchObject({
    title: '夜渡',
    author: "O'林",
    category: '悬疑',
    tags: '甲、乙、丙、丁、戊、己',
  })
})

it('keeps titles and authors of JJWXC in step across books without a link, and takes no footer for a book', () => {
  const text = '首页\n古代言情\n登录\n古代言情\n1\n甲\n作者甲\n无链\n作者乙\n新频道\n丙\t丙\n关于\n联系'
  const links = ['甲', '丙'].map((title, n) => ({ text: title, href: `onebook.php?novelid=${n}` }))
  const channels = jjwxc.parseChannels(text, links)
  expect(channels).toEqual([
    {
      name: '古代言情',
      books: [
        { title: '甲', author: '作者甲', novelid: '0' },
        { title: '无链', author: '作者乙' },
      ],
    },
    { name: '新频道', books: [{ title: '丙', author: '丙', novelid: '1' }] },
  ])
  expect(jjwxc.pickDetailIds(channels, { top: Number.NaN, limit: 1 })).toEqual(['0'])
})

it('takes no heading of Ciweimao for the metric of a first place', () => {
  const sections = load('ciweimao-rank-scraper').parseSections(
    '点击榜\nNO.1\n甲\n作者\n收藏榜\n2[玄幻]乙\n3[都市]丙\n9',
  )
  expect(sections).toMatchObject([
    {
      name: '收藏榜',
      entries: [
        { title: '乙', metric: '' },
        { title: '丙', metric: '9' },
      ],
    },
  ])
})

it('knows the figures of a new book of Qimao, which are below 万', () => {
  const text =
    '日榜\n1\n夜渡\n林晚\n都市\n异能\n8523字\n过江。\n9832热度\n2\n盐路\n周叔\n都市\n异能\n1.2万字\n1.5万热度'
  expect(load('qimao-rank-scraper').extractBooksFromText(text)).toMatchObject([
    { words: '8523字', heat: '9832', desc: '过江。' },
    { words: '1.2万字', heat: '1.5万', desc: '' },
  ])
})
