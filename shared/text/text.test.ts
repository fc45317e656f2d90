import { createHash } from 'node:crypto'
import { describe, expect, it } from 'vitest'
import { ensureEditorHtmlContent, serializePlainTextToHtml, withoutParagraphGaps } from './editor-html'
import { fnv1aHex } from './fingerprint'
import { getChapterPreviewText, getPlainTextFromEditorContent } from './plain-text'
import { withScenesOf } from './scene-numbers'
import { excerptAround, normalizeQuery } from './search'
import { sha256Hex } from './sha256'
import { getScriptSplitTextFromEditorContent } from './split-text'
import {
  extractNumberedUnit,
  formatChineseNumber,
  normalizeNumberedUnitTitle,
  parseUnitNumberToken,
  readTypedNumber,
} from './unit-numbers'

describe('plain text', () => {
  it.each([
    [' 甲\r\n\n\n\n&amp; 1 < 2 ', '甲\r\n\n\n\n&amp; 1 < 2'],
    ['<p>甲</p><P>乙</P>', '甲\n乙'],
    ['<p>甲</p><p></p><p></p><br><BR /><h2>乙</h2>', '甲\n\n乙'],
    ['<ul><li>甲</li><li class="x">乙</li></ul>', '- 甲\n乙'],
    ['<p>&lt;b&gt; &amp;lt; &quot;&#39; &copy;</p>', '<b> &lt; "\' &copy;'],
    ['<p>&nbsp;</p>', ''],
    ['<p>1 < 2</p><p>乙</p>', '1 < 2\n乙'],
    ['<p><span title="a<b">甲</span></p>', '甲'],
    [
      '<p>表</p><table><tr><td><p>a|b</p><p>c</p></td></tr><tr></tr><tr><th>&amp;lt;</th><td>d</td></tr></table>',
      '表\n\n| a\\|b c |  |\n| --- | --- |\n| &lt; | d |',
    ],
    ['<p>甲</p><table><tr>空</tr></table>', '甲'],
    [undefined, ''],
  ])('reads %j', (content, text) => {
    expect(getPlainTextFromEditorContent(content)).toBe(text)
  })

  it('gets through a megabyte of unclosed markup', () => {
    expect(getPlainTextFromEditorContent(`${'<table><tr><td>'.repeat(70_000)}甲`)).toBe('甲')
    expect(getPlainTextFromEditorContent(`<table>${'<tr><td>'.repeat(100_000)}</table>甲`)).toBe('甲')
    expect(getPlainTextFromEditorContent(`<p>${'<a'.repeat(500_000)}`)).toHaveLength(1_000_000)
    expect(getPlainTextFromEditorContent(`<table><tr><td>甲<br${' '.repeat(500_000)}x></td></tr></table>`)).toBe(
      '| 甲 |\n| --- |',
    )
  })

  it('takes gaps for a habit where nearly every paragraph has one', () => {
    const letter = '甲\n\n乙\n\n丙\n\n丁\n\n戊\n己'
    expect(withoutParagraphGaps(letter)).toBe('甲\n乙\n丙\n丁\n戊\n己')
    expect(withoutParagraphGaps('甲\n乙\n\n丙\n丁')).toBe('甲\n乙\n\n丙\n丁')
  })

  it('carries plain text through the editor, tags and references included', () => {
    const text = '<System>\n　　他说 &lt; "好"\n\n完'
    const html = serializePlainTextToHtml(text.replaceAll('\n', '\r\n'))
    expect(getPlainTextFromEditorContent(html)).toBe(text)
    expect(getScriptSplitTextFromEditorContent(html)).toBe(text)
    expect(ensureEditorHtmlContent(html)).toBe(html)
    expect(ensureEditorHtmlContent(' ')).toBe('<p></p>')
    expect(getChapterPreviewText('<p></p>', '空')).toBe('空')
  })

  it('reads the lists and marks that the editor writes back as Markdown', () => {
    const html =
      '<h2>镜头</h2><ol start="2"><li><p><strong>近景</strong></p><ul><li><p>推</p></li></ul></li><li><p>远景</p></li></ol><p>完</p>'
    expect(getScriptSplitTextFromEditorContent(html)).toBe('## 镜头\n2. **近景**\n   - 推\n3. 远景\n\n完')
  })
})

it.each([
  ['8-3 天台 夜 外', '9-3 天台 夜 外'],
  ['<p>8-4 日料店/夜/内</p>', '<p>9-4 日料店/夜/内</p>'],
  ['8-10 天后，他在城外等她。', '8-10 天后，他在城外等她。'],
  ['8-10年过去了 \n林晚 回来。', '8-10年过去了 \n林晚 回来。'],
])('%j of the eighth episode is %j in the ninth', (text, expected) => expect(withScenesOf(text, 8, 9)).toBe(expected))

describe('hashes', () => {
  it('pads the hexadecimal form', () => {
    expect(fnv1aHex('')).toBe('811c9dc5')
    expect(Array.from({ length: 500 }, (_, index) => fnv1aHex(`${index}`)).join('')).toHaveLength(4000)
  })

  it("agrees with Node's SHA-256 across block boundaries", () => {
    for (const text of ['', '砚舟😀', ...[55, 56, 63, 64, 65, 10_000].map((length) => 'a'.repeat(length))]) {
      expect(sha256Hex(text)).toBe(createHash('sha256').update(text).digest('hex'))
    }
  })
})

it.each([
  ['“龙纹”玉佩', '他說：「龍紋」玉佩。', '…「龍紋」…'],
  ['ａ1', '在A1 号仓库', '…A1 号…'],
])('whoever looks for %s finds %s', (typed, text, found) => {
  expect(excerptAround(text, normalizeQuery(typed), 4, 0)).toBe(found)
})

describe('unit numbers', () => {
  it.each([
    ['第十二集', 12],
    ['前情：第 ３ 集，第4集', 3],
    ['第一百零五集', 105],
    ['第一〇五集', 105],
    ['第一二○集', 120],
    ['第两三集', 3],
    ['第一万两千集', 12_000],
    ['第零集 Episode 2', undefined],
    ['第1十集', undefined],
    ['EPISODE 7: Return', 7],
    ['Episode 17b', undefined],
    ['第3章', undefined],
    ['番外：第1集之后的庆功宴', undefined],
  ])('reads the episode of %s', (title, number) => {
    expect(extractNumberedUnit(title, '集')).toBe(number)
  })

  it('writes numerals that it reads back, and compacts only a leading number', () => {
    for (const number of [...Array.from({ length: 120 }, (_, at) => at + 1), 1001, 1010, 2300, 9999])
      expect(parseUnitNumberToken(formatChineseNumber(number))).toBe(number)
    expect([10, 11, 20, 21].map(formatChineseNumber)).toEqual(['十', '十一', '二十', '二十一'])
    expect(normalizeNumberedUnitTitle('第 十二 集 重逢', '集')).toBe('第12集 重逢')
    expect(normalizeNumberedUnitTitle('回顾第十二集', '集')).toBe('回顾第十二集')
  })

  it.each([
    [['１２', '十二', '第12集', '第十二章', ' 12 集'], 12],
    [['2万', '两万字', '20,000', '２０，０００'], 20_000],
    [['十', '第十集'], 10],
    [['一〇五', '一百零五'], 105],
    [['两千五', '2.5千'], 2500],
    [['０．８', '0.8。'], 0.8],
    [['−3', '－３'], -3],
    [['3-5', '3～5', '1,3,5', '1.2.3', '-', '全部'], undefined],
  ])('takes %j for one number', (typed, number) => {
    expect(typed.map(readTypedNumber)).toEqual(typed.map(() => number))
  })
})
