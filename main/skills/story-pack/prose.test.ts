import { lstatSync, readdirSync, readFileSync, statSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { temporaryDirectory } from '@main/support/testing'
import { expect, it } from 'vitest'
import { writeFiles } from '../testing'
import { loadScript, PACK, startScript } from './testing'

const SCRIPTS = 'story-deslop/scripts'
const { normalizeDocument } = loadScript(`${SCRIPTS}/normalize-punctuation.js`)
const run = (script: string, cwd: string, ...args: string[]) =>
  startScript(join(PACK, SCRIPTS, script), args, { cwd }).ended

function scan(script: string, text: string): string {
  const findings: Record<string, string>[] = loadScript(`${SCRIPTS}/${script}`).scanDocument(text)
  return findings
    .map(({ line, column, severity, type }) => `${line}:${column} ${type}${severity === 'advisory' ? '?' : ''}`)
    .join(', ')
}

it.each([
  ['他不是怕，是恨，不是哭而是笑。', '1:2 not-is-comparison, 1:9 not-is-comparison'],
  ['好。\n不是恐惧。\n\n是愤怒。', '2:1 not-is-comparison'],
  ['不是风是雨', '1:1 not-is-comparison'],
  ['是不是他，是我。\n不是风就是雨。\n不是风也不是雨。', ''],
  ['不是他，但是很像。\n你不是走了，是吗？\n“不是我”他是这样说的。\n我不是说了吗，是他。', ''],
  ['你不是走了，是不是？你不是說不來嗎？是誰帶你來的？你不是走了，是嗎？', ''],
  ['他不是不知道她是谁。不是说过这是陷阱，还是我来。不是不想说，是不敢说。', '1:25 not-is-comparison'],
  [`不是${'远'.repeat(41)}而是近`, ''],
  ['不是恐惧。\n```\n——\n```\n是愤怒。', ''],
  ['````\n```\n——\n````\n走———走-走--', '5:2 em-dash, 5:4 em-dash, 5:8 em-dash'],
  ['她笑了──很輕。\n──────', '1:4 em-dash'],
  ['---\ntitle: 甲——乙\n---\n# 甲——乙\n|--|--|\n---', ''],
  ['---\n书名: 甲——乙\n---\n乙——', '4:2 em-dash'],
  ['---\n甲——乙\n---', '2:2 em-dash'],
  [`${'长'.repeat(200)}\n——${'长'.repeat(199)}`, '2:1 em-dash, 2:1 long-paragraph?'],
  ['他起身。他开门。\n\n风很大。“走。”天黑了。\n没有人。他走了。', '1:1 period-stutter?'],
  ['他起身。他开门。风很大。\n“走。”\n天黑了。没有人。他走了。', ''],
])('finds the patterns of %j', (text, expected) => {
  expect(scan('check-ai-patterns.js', text)).toBe(expected)
})

const LONG = '渡口只剩下最后一条没有点灯的船。'

it.each([
  ['他推开了那扇门。\n\n他推开了那扇门。\n“我不会走的，绝不。”\n“我不会走的，绝不。”', '3:1 verbatim-repeat'],
  [`雨停了。\n${LONG}风起。${LONG}\n天亮了。${LONG}`, '2:1 verbatim-repeat'],
  ['  门开了，\n\n---\n~~~\nTODO\n~~~', '1:4 truncated'],
  ['抱歉，我不能写。\n“抱歉，我不能去。”\n“此处省略。”', '1:1 placeholder-leak, 3:2 placeholder-leak'],
  ['第十二章 细纲\n本章的爽点到了。\n“细纲呢？”\n见第3章。', '2:4 meta-leak, 3:2 meta-leak?, 4:2 meta-leak?'],
  ['作為AI，我無法繼續。\n待補充。\n細綱寫好了。', '1:1 placeholder-leak, 2:1 placeholder-leak, 3:1 meta-leak'],
  ['他刚要开口，\n\n（全文完）', '1:6 truncated'],
  ['我无法继续装下去。\n——许棠\nPS：明天加更\n本章完', ''],
  ...['“”', '‘’', '「」', '『』', '〝〞', '﹁﹂', '﹃﹄', '｢｣', '""', '＂＂', "''"].map(([open, close]) => [
    ['我不会走的，绝不。', '我不会走的，绝不。', '抱歉，我不能走。']
      .map((words) => `${open}${words}${close}`)
      .join('\n'),
    '',
  ]),
  ...['他走了⋯⋯', '*他走了。*', '他走了~', "It's over."].map((text) => [text, '']),
  ['', ''],
])('finds the degeneration of %j', (text, expected) => {
  expect(scan('check-degeneration.js', text)).toBe(expected)
})

it('tells advice, blocking findings and unreadable files apart by the exit code', async () => {
  const folder = writeFiles(temporaryDirectory(), { 'advice.md': '见上一章。', 'cut.md': '\uFEFF门开了，' })
  const check = (...files: string[]) => run('check-degeneration.js', folder, ...files)
  expect(await check('advice.md')).toMatchObject({ code: 0, stdout: expect.stringContaining('advisory meta-leak') })
  expect(await check('missing.md', 'cut.md')).toEqual({
    code: 2,
    stdout: expect.stringMatching(/^cut\.md:1:4: blocking truncated: 疑似截断.* 「门开了，」\n$/),
    stderr: expect.stringContaining('missing.md: unable to read (ENOENT'),
  })
})

it.each([
  ['好。……\n「……你来了——」\n——走', 'keep', '好。\n「你来了。」\n走'],
  ['走——走..走...，1 — 3', 'keep', '走，走..走，1 到 3'],
  ['他懂了—— 原来如此\n', 'keep', '他懂了： 原来如此\n'],
  ['“……”「⋯⋯」他说："——"（……）', 'keep', '“……”「⋯⋯」他说："——"（……）'],
  ['"……你来了。"他说……"走"\n【……警告……】*走——*', 'keep', '"你来了。"他说"走"\n【警告】*走。*'],
  ['走———走——……走\n——————\n1———3', 'keep', '走，走，走\n\n1到3'],
  ['他笑了──很輕⋯⋯\n他懂了──原來如此。真正的問題―錢', 'keep', '他笑了，很輕。\n他懂了：原來如此。真正的問題：錢'],
  ['“谁？”——他说了句“算了……”，就数：3……2……1', 'keep', '“谁？”他说了句“算了”，就数：3，2，1'],
  ['甲\n ---\n----\r\n```\n——\n```\n~~~\n乙——', 'keep', '甲\r\n\r\n```\r\n——\r\n```\r\n~~~\r\n乙。'],
  ['「甲『乙』」“丙‘丁’”', 'ascii', '"甲"乙"""丙‘丁’"'],
  ['"你好"”「甲」"开\n合"', 'yan', '「你好」」「甲」「开\n合」'],
  ['“一段\n　　“二段”\n"三段\n"四段。"他说，＂走＂', 'yan', '「一段\n　　「二段」\n「三段\n「四段。」他说，「走」'],
])('normalizes %j with quotes as %s', (text, mode, expected) => {
  expect(normalizeDocument(text, mode).text).toBe(expected)
})

it('rewrites the marks of a manuscript and nothing else of it, and leaves one in another encoding alone', async () => {
  const folder = temporaryDirectory()
  const file = join(folder, 'real.md')
  const head = '\uFEFF---\r\ntitle: 甲--乙...\r\n---\r\n'
  const foreign = Buffer.from('bac32e2e2e', 'hex')
  writeFileSync(file, `${head}好……\r\n1--3\r\n真正的原因——他累了\r\n`, { mode: 0o600 })
  writeFileSync(join(folder, 'gb.txt'), foreign)
  symlinkSync(file, join(folder, 'a.md'))
  const normalize = (...args: string[]) => run('normalize-punctuation.js', folder, ...args)

  expect(await normalize('a.md', '--check')).toMatchObject({
    code: 1,
    stdout:
      'a.md:4:2: ellipsis: 替换为「。」。\na.md:5:2: double-hyphen: 替换为「到」。\na.md:6:6: em-dash: 替换为「：」。\n',
  })
  expect(await normalize('a.md')).toMatchObject({
    code: 0,
    stdout: 'a.md: normalized (3 issues)\nDone. Changed files: 1\n',
  })
  expect(readFileSync(file, 'utf8')).toBe(`${head}好。\r\n1到3\r\n真正的原因：他累了\r\n`)
  expect([statSync(file).mode & 0o777, lstatSync(join(folder, 'a.md')).isSymbolicLink()]).toEqual([0o600, true])
  expect(await normalize('--check', 'a.md')).toMatchObject({ code: 0, stdout: '' })

  expect(await normalize('gb.txt', 'a.md')).toEqual({
    code: 2,
    stdout: '',
    stderr: expect.stringContaining('gb.txt: unable to read ('),
  })
  expect(readFileSync(join(folder, 'gb.txt'))).toEqual(foreign)
  expect(readdirSync(folder).sort()).toEqual(['a.md', 'gb.txt', 'real.md'])
  expect(await normalize('--quote-mode=x', 'a.md')).toMatchObject({
    code: 2,
    stderr: expect.stringMatching(/^Invalid --quote-mode: x\nUsage/),
  })
})
