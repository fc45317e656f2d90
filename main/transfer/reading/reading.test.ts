import { expect, test } from 'vitest'
import { aZip, encodeGbk, epubFiles } from '../testing'
import { decodeText } from './decode-text'
import { extractEpubText, visibleSection } from './epub'
import { htmlToText } from './html-text'

const PROSE = '第一章 少年\n他在河上等了一夜，灯船没有来。'.repeat(5)

test.each([
  ['UTF-8 with a damaged byte', Buffer.concat([Buffer.from(PROSE), Buffer.of(0xff)])],
  ['GBK', encodeGbk(PROSE)],
  ['UTF-16 with its mark', Buffer.from(`\ufeff${PROSE}`, 'utf16le')],
  ['big-endian UTF-16 without one', Buffer.from(PROSE, 'utf16le').swap16()],
])('%s is decoded', (_, bytes) => {
  expect(decodeText(bytes).slice(0, PROSE.length)).toBe(PROSE)
})

test.each([
  ['<p>a</p>\t<p>b<br/>c</p><script>x</script>', 'a\nb\nc'],
  ['&amp;lt; &#x4E2D;&#1114112;&copy;', '&lt; 中&copy;'],
  ['<script src="a.js"/><p>甲</p><script>x</script>', '甲'],
])('the text of %s', (html, text) => expect(htmlToText(html)).toBe(text))

test('an EPUB is read in the order of its spine, and tells which documents it lost', async () => {
  const files = epubFiles(['<p>甲</p>', '<p>乙</p>', '<p>丙</p>', '<p>丁</p>'])
  delete files['OEBPS/正文/a 1&.xhtml']
  const bytes = await aZip(files)
  bytes.write('戊', bytes.indexOf('丙'))
  const { text, extraction } = await extractEpubText(bytes)
  expect(text).toBe('灯船\n灯船\n甲\n\n灯船\n灯船\n丁')
  expect(extraction).toMatchObject({ totalDocuments: 4, extractedDocuments: 2, partial: true })
  expect(extraction.failedDocuments).toEqual([expect.stringContaining('a%201'), expect.stringContaining('a%202')])
})

test('without a spine the pages are read by name; a title stands in for a missing chapter heading', async () => {
  const files = epubFiles(['<p>甲</p>', '<h1>第2章</h1><p>乙</p>'], '第1章')
  const bytes = await aZip({ ...files, 'OEBPS/book.opf': files['OEBPS/book.opf']!.replace(/<spine.*/, '') })
  const section = visibleSection((line) => line.startsWith('第'))
  expect(await extractEpubText(bytes, section)).toMatchObject({
    text: '第1章\n甲\n\n第2章\n乙',
    extraction: { partial: true },
  })
})

test.each([
  [{ ...epubFiles(['甲']), 'META-INF/rights.xml': '' }, '暂不支持带 DRM'],
  [{ mimetype: '' }, 'EPUB 缺少 META-INF/container.xml。'],
  [{ 'META-INF/container.xml': '<a/>' }, 'EPUB 找不到 OPF package 文档。'],
  [{ 'META-INF/container.xml': '<rootfile full-path="a.opf"/>' }, 'EPUB 缺少 OPF：a.opf'],
  [epubFiles([''], ''), 'EPUB 没有可读取的正文'],
])('an EPUB is refused: %#', async (files, reason) => {
  await expect(extractEpubText(await aZip(files))).rejects.toThrow(reason)
})
