import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { temporaryDirectory } from '@main/support/testing'
import { expect, onTestFinished, test, vi } from 'vitest'
import { readInTime } from '../import-channels'
import { aZip, encodeGbk, epubFiles } from '../testing'
import { decodeText } from './decode-text'
import { extractDocxText } from './docx'
import { extractEpubText } from './epub'
import { htmlToText } from './html-text'
import { readReferenceNovelTextFromFile } from './read-text'
import { visibleSection } from './visible-text'

const chapterSection = visibleSection((line) => line.startsWith('第'))
const PROSE = '第一章 少年\n他在河上等了一夜，灯船没有来。'.repeat(5)
const BIG5 = 'b2c4a440b3b920a4d6a67e0aa54ca662aa65a457b5a5a446a440a95da141bf4fb2eea853a6b3a8d3a143'
const HONG_KONG_BIG5 =
  'b2c4a440b3b920aff9b04f0aca5c925d9df6abd7adb99df7b6baa1419df8a448b8dcca5cadf895daa143a54cacddfed3a54ca143'

test.each([
  ['UTF-8 with a damaged byte', Buffer.concat([Buffer.from(PROSE), Buffer.of(0xff)])],
  ['GBK', encodeGbk(PROSE)],
  ['UTF-16 with its mark', Buffer.from(`\ufeff${PROSE}`, 'utf16le')],
  ['big-endian UTF-16 without one', Buffer.from(PROSE, 'utf16le').swap16()],
  ['a download whose end never came', Buffer.concat([encodeGbk(PROSE), Buffer.alloc(9000)])],
])('%s is decoded', (_, bytes) => {
  expect(decodeText(bytes).slice(0, PROSE.length)).toBe(PROSE)
})

test.each([
  ['a download whose beginning never came', Buffer.concat([Buffer.alloc(99_000), encodeGbk(PROSE)]), PROSE],
  ['a Japanese book', Buffer.from('91e688ea8fcd0a8ce1947982cd944c82c582a082e98142', 'hex'), '第一章\n吾輩は猫である。'],
  ['an English book', Buffer.from('\x93It\x92s late,\x94 she said.', 'latin1'), '“It’s late,” she said.'],
  [
    'an English book in UTF-8 with a damaged byte',
    Buffer.concat([Buffer.from('“It’s late,” she said. “Go.”'), Buffer.of(0xff)]),
    '“It’s late,” she said. “Go.”\ufffd',
  ],
  ['a few words without any common one', Buffer.from('【分集结束】'), '【分集结束】'],
])('%s is decoded', (_, bytes, text) => {
  expect(decodeText(bytes).replace(/^\0+/, '')).toBe(text)
})

function readFileOf(type: string, content: string | Buffer) {
  const path = join(temporaryDirectory(), `a.${type}`)
  writeFileSync(path, content)
  return readReferenceNovelTextFromFile(path, 'novel')
}
const OLD_WORD = Buffer.from('d0cf11e0a1b11ae1', 'hex')
const NOISE = Buffer.from(Array.from({ length: 4000 }, (_, index) => (index * index * 7919) >> 5))

test.each<[string, string, string | Buffer, string]>([
  ['an old Word file', 'txt', OLD_WORD, '不是纯文本'],
  ['an old Word file', 'docx', OLD_WORD, '不是 DOCX，'],
  ['a PDF', 'docx', '%PDF-1.7', '不是 DOCX，'],
  ['a PDF', 'epub', '%PDF-1.7', '不是 EPUB，'],
  ['an RTF', 'md', '{\\rtf1', '不是纯文本'],
  ['a ZIP', 'txt', 'PK\x03\x04', '不是纯文本'],
  ['noise', 'txt', NOISE, '不是纯文本'],
  [
    'a DOCX with a password',
    'docx',
    Buffer.concat([OLD_WORD, Buffer.from('EncryptedPackage', 'utf16le')]),
    '有密码保护',
  ],
])('%s that is named .%s is refused', async (_, type, content, reason) => {
  await expect(readFileOf(type, content)).rejects.toThrow(reason)
})

test.each([
  ['what a note program keeps', '---\ntags:\n- 小说\n别名: [灯船]\n---\n# 第一章', '# 第一章'],
  ['a scene', '---\n林舟：走。\n---\n乙', '---\n林舟：走。\n---\n乙'],
  ['a chapter', '---\n# 第一章\n甲\n---\n乙', '---\n# 第一章\n甲\n---\n乙'],
])('a Markdown file that begins with %s between dashes', async (_, markdown, text) => {
  expect((await readFileOf('md', `\ufeff${markdown}`)).text).toBe(text)
})

test.each([
  ['Taiwan', BIG5, '第一章 少年\n他在河上等了一夜，燈船沒有來。'],
  ['Hong Kong', HONG_KONG_BIG5, '第一章 茶記\n佢哋喺度食咗飯，啲人話佢唔啱。他看着他。'],
])('a text from %s is decoded', (_, bytes, text) => {
  expect(decodeText(Buffer.from(bytes, 'hex'))).toBe(text)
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
  const { text, extraction } = await extractEpubText(bytes, chapterSection)
  expect(text).toBe('甲\n\n丁')
  expect(extraction).toMatchObject({ totalDocuments: 4, extractedDocuments: 2, partial: true })
  expect(extraction.failedDocuments).toEqual([expect.stringContaining('a%201'), expect.stringContaining('a%202')])
})

test('without a spine the pages are read by name; a title stands in for a missing chapter heading', async () => {
  const files = epubFiles(['<p>甲</p>', '<h1>第2章</h1><p>乙</p>'], '第1章')
  const bytes = await aZip({ ...files, 'OEBPS/book.opf': files['OEBPS/book.opf']!.replace(/<spine.*/, '') })
  expect(await extractEpubText(bytes, chapterSection)).toMatchObject({
    text: '第1章\n甲\n\n第2章\n乙',
    extraction: { partial: true },
  })
})

test('without a spine the tenth page follows the ninth', async () => {
  const files = epubFiles([...'零一二三四五六七八九十'].map((number) => `<p>${number}</p>`))
  const bytes = await aZip({ ...files, 'OEBPS/book.opf': files['OEBPS/book.opf']!.replace(/<spine.*/, '') })
  const { text } = await extractEpubText(bytes, (html) => /<p>(.)<\/p>/.exec(html)?.[1] ?? '')
  expect(text.replace(/\s/g, '')).toBe('零一二三四五六七八九十')
})

test.each([
  [{ ...epubFiles(['甲']), 'META-INF/rights.xml': '' }, '暂不支持带 DRM'],
  [{ mimetype: '' }, 'EPUB 缺少 META-INF/container.xml。'],
  [{ 'META-INF/container.xml': '<a/>' }, 'EPUB 找不到 OPF package 文档。'],
  [{ 'META-INF/container.xml': '<rootfile full-path="a.opf"/>' }, 'EPUB 缺少 OPF：a.opf'],
  [epubFiles([''], ''), 'EPUB 没有可读取的正文'],
])('an EPUB is refused: %#', async (files, reason) => {
  await expect(extractEpubText(await aZip(files), chapterSection)).rejects.toThrow(reason)
})

const link = (text: string) => `<a href="a.xhtml">${text}</a>`

test.each([
  [
    'named characters',
    '<p>&emsp;&ldquo;走&hellip;&rdquo;&amp;lt;&LT;b&gt;&无;&nosuch;</p>',
    '“走…”&lt;<b>&无;&nosuch;',
  ],
  ['a heading in two lines', '<h2>\n<span>第1章</span><br/>\n<b>少年</b></h2><p>甲</p>', '第1章 少年\n甲'],
  [
    'wrapped source lines',
    '<p>他走\n  了。New\nYork<br/>\n又来</p><pre>一\n二</pre>',
    '他走了。New York\n又来\n一\n二',
  ],
  [
    'wrapped lines of a Western book',
    '<p>Le café\nétait “fermé”\n— déjà.</p><p>Он\nушёл.</p>',
    'Le café était “fermé” — déjà.\nОн ушёл.',
  ],
  ['a chapter in one paragraph', '<p>第1章\n\u3000甲。\n乙</p>', '第1章\n\u3000甲。\n乙'],
  ['one with other marks', '<p>他說：『走。』\n「我⋯⋯\n‘好。’\n乙</p>', '他說：『走。』\n「我⋯⋯\n‘好。’\n乙'],
  ['readings and comments', '<p><ruby>砚<rp>(</rp><rt>yàn</rt><rp>)</rp></ruby>舟<!-- a > b --></p>', '砚舟'],
  ['a table', '<table><tr><td>力</td><td>9</td></tr><tr><td>敏</td><td>7</td></tr></table>', '力 9 \n敏 7'],
  [
    'contents',
    `<h1>目录</h1><ul><li>卷一<ul><li>${link('第1章 少年')}</li><li>${link('第2章 出山')}</li></ul></li></ul>`,
    '',
  ],
  ['a heading that links back', `<h1>${link('第1章')}</h1><p>甲</p>`, '第1章\n甲'],
])('an imported page with %s', (_, html, text) => {
  expect(visibleSection((line) => line.startsWith('第'))(html)).toBe(text)
})

const run = (text: string) => `<w:r><w:t xml:space="preserve">${text}</w:t></w:r>`
const styled = (id: string, own = '') => `<w:pPr><w:pStyle w:val="${id}"/>${own}</w:pPr>`
const inList = (id: number, level = 0) =>
  `<w:numPr>${level ? `<w:ilvl w:val="${level}"/>` : ''}<w:numId w:val="${id}"/></w:numPr>`
const deletedMark = (kind: string) => `<w:pPr><w:rPr><w:${kind} w:id="1"/></w:rPr></w:pPr>`
const note = '<w:r><w:footnoteReference w:id="2"/></w:r>'
const textBox = (text: string) => `<w:r><w:pict><w:txbxContent><w:p>${run(text)}</w:p></w:txbxContent></w:pict></w:r>`
const inTwoForms = (newer: string, older: string) =>
  `<mc:AlternateContent><mc:Choice Requires="x">${newer}</mc:Choice><mc:Fallback>${older}</mc:Fallback></mc:AlternateContent>`
const emoji = `<w:r><w:rPr>${inTwoForms('', '<w:rFonts w:ascii="a"/>')}</w:rPr>${inTwoForms('<x:symEx x:char="1F60A"/>', '<w:t>😊</w:t>')}</w:r>`
const boxWithEmoji = textBox(`甲</w:t></w:r>${emoji}<w:r><w:t>乙`)
const formula = (...parts: string[]) =>
  `<w:fldChar w:fldCharType="begin"/>${parts.map((part) => `<w:r><w:instrText>${part}</w:instrText></w:r>`).join('')}<w:fldChar w:fldCharType="end"/>`
const hidden = (text: string) => `<w:r><w:rPr><w:vanish/></w:rPr><w:t>${text}</w:t></w:r>`
const ruled = '<w:pPr><w:pBdr><w:bottom w:val="single" w:sz="6"/></w:pBdr></w:pPr>'
const initial = '<w:pPr><w:framePr w:dropCap="drop" w:lines="3"/></w:pPr>'
const DOCX_PARTS = {
  'word/footnotes.xml': `<w:footnote w:id="2"><w:p><w:r><w:footnoteRef/></w:r>${run(' 船上的钟。')}</w:p></w:footnote>`,
  'word/styles.xml': `<w:style w:styleId="10"><w:name w:val="toc 1"/></w:style>
    <w:style w:styleId="13"><w:name w:val="手动目录 1"/></w:style>
    <w:style w:styleId="1"><w:name w:val="heading 1"/><w:pPr>${inList(1)}</w:pPr></w:style>
    <w:style w:styleId="a5"><w:name w:val="章标题"/><w:basedOn w:val="1"/></w:style>
    <w:style w:styleId="TOC"><w:name w:val="TOC Heading"/><w:basedOn w:val="1"/></w:style>`,
  'word/numbering.xml': `<w:abstractNum w:abstractNumId="0"><w:styleLink w:val="L"/><w:lvl w:ilvl="0"><w:start w:val="10"/>
    <w:numFmt w:val="chineseCountingThousand"/><w:lvlText w:val="第%1章"/></w:lvl></w:abstractNum>
    <w:abstractNum w:abstractNumId="3"><w:numStyleLink w:val="L"/></w:abstractNum>
    <w:abstractNum w:abstractNumId="4"><w:lvl w:ilvl="0"><w:numFmt w:val="decimal"/><w:lvlText w:val="%1、"/></w:lvl>
    <w:lvl w:ilvl="1"><w:numFmt w:val="lowerLetter"/><w:lvlText w:val="%1.%2)"/></w:lvl>
    <w:lvl w:ilvl="2"><w:numFmt w:val="bullet"/><w:lvlText w:val="\uf0b7"/></w:lvl></w:abstractNum>
    <w:abstractNum w:abstractNumId="5"><w:lvl w:ilvl="0"><w:numFmt w:val="decimalEnclosedCircle"/><w:lvlText w:val="%1"/></w:lvl></w:abstractNum>
    <w:num w:numId="1"><w:abstractNumId w:val="0"/></w:num><w:num w:numId="2"><w:abstractNumId w:val="3"/></w:num>
    <w:num w:numId="4"><w:abstractNumId w:val="4"/></w:num><w:num w:numId="5"><w:abstractNumId w:val="5"/></w:num>`,
}

test.each([
  [
    'split runs',
    [`${run('第')}<w:proofErr w:type="spellStart"/>${run('一章 ')}${run('&lt;<![CDATA[少年]]>')}`],
    '第一章 <少年\n',
  ],
  ['tracked changes', [`<w:moveFrom w:id="1">${run('旧')}</w:moveFrom><w:ins>${run('新')}</w:ins>`], '新\n'],
  [
    'paragraphs that tracked changes join or remove',
    [`${deletedMark('del')}<w:del>${run('旧')}</w:del>`, deletedMark('moveFrom') + run('他走了，'), run('又来。')],
    '他走了，又来。\n',
  ],
  ['notes', [`${run('铜')}${note}${run('铃')}${note}`, run('响了。')], '铜铃\n注：船上的钟。\n响了。\n'],
  ['readings', [`<w:ruby><w:rt>${run('yàn')}</w:rt><w:rubyBase>${run('砚')}</w:rubyBase></w:ruby>`], '砚\n'],
  ['fields and breaks', [`<w:fldSimple w:instr="x">${run('甲')}</w:fldSimple><w:cr/>${run('乙')}`], '甲\n乙\n'],
  ['a line break in a heading', [`${run('第三章')}<w:br/>${run('归航')}`], '第三章 归航\n'],
  [
    'a table of contents',
    [styled('10') + run('第一章 少年 1'), styled('13') + run('第一章 少年 1'), run('前言')],
    '前言\n',
  ],
  [
    'headings that it numbers by itself',
    [styled('1', inList(0)) + run('楔子'), styled('1') + run('少年'), styled('1') + run('出山')],
    '楔子\n第十章 少年\n第十一章 出山\n',
  ],
  [
    'headings whose style takes the numbers over from another, or from a list style, below the heading of its contents',
    [
      styled('TOC') + run('目录'),
      styled('TOC') + run('前言'),
      styled('a5') + run('少年'),
      styled('', inList(2)) + run('出山'),
    ],
    '前言\n第十章 少年\n第十一章 出山\n',
  ],
  [
    'lists that it numbers by itself, but for their bullets and the numbers of headings',
    [
      ...['不要回头', '', '第1章 夜航', '楔子', '不要应声'].map((text) => styled('', inList(4)) + run(text)),
      styled('', inList(4, 1)) + run('天亮前'),
      styled('', inList(4, 2)) + run('天亮后'),
      styled('', inList(5)) + run('灯灭了'),
    ],
    '1、不要回头\n\n第1章 夜航\n楔子\n5、不要应声\n5.a) 天亮前\n天亮后\n① 灯灭了\n',
  ],
  [
    'a text box in a sentence',
    [run('他把灯') + textBox('题图') + run('放下。'), run('走了。')],
    '他把灯放下。\n题图\n走了。\n',
  ],
  [
    'an emoji, and one in either copy of a text box',
    [run('他发来') + emoji, inTwoForms(boxWithEmoji, boxWithEmoji) + run('走了。')],
    '他发来😊\n走了。\n甲😊乙\n',
  ],
  [
    'a character below its reading, and one in a circle',
    [
      run('沈') + formula('EQ \\* jc2 \\o\\ad(\\s\\up 9(hè),翯)') + run('和'),
      formula('eq \\o\\ac(', '○', ',', '囍)') + formula('PAGE'),
    ],
    '沈翯和\n囍\n',
  ],
  [
    'a line that parts scenes, below the last paragraph that has it',
    [ruled + run('天黑了。'), ruled + run('灯灭了。'), run('天亮了。')],
    '天黑了。\n灯灭了。\n\n天亮了。\n',
  ],
  ['a large initial letter', [initial + run('夜'), run('色沉沉。')], '夜色沉沉。\n'],
])('a DOCX with %s', async (_, paragraphs, text) => {
  const body = `<w:body>${paragraphs.map((xml) => `<w:p>${xml}</w:p>`).join('')}</w:body>`
  expect((await extractDocxText(await aZip({ ...DOCX_PARTS, 'word/document.xml': body }))).text).toBe(text)
})

test('a table of a DOCX has a line for each cell, or for each row where an outline is read', async () => {
  const cell = (...lines: string[]) =>
    `<w:tc><w:tcPr/>${lines.map((line) => `<w:p>${run(line)}</w:p>`).join('')}</w:tc>`
  const rows = [
    cell('第1集') + cell('退婚') + cell('她走了。', '雨停。'),
    cell('第2集') + cell('') + cell('她回来了。'),
  ]
  const fileOf = (...rows: string[]) => {
    const table = `<w:tbl>${rows.map((row) => `<w:tr>${row}</w:tr>`).join('')}</w:tbl>`
    return aZip({
      'word/document.xml': `<w:body><w:p>${initial}${run('序')}</w:p>${table}<w:p>${run('完')}</w:p></w:body>`,
    })
  }
  const file = await fileOf(...rows)
  expect((await extractDocxText(file)).text).toBe('序\n第1集\n退婚\n她走了。\n雨停。\n第2集\n\n她回来了。\n完\n')
  expect((await extractDocxText(file, true)).text).toBe(
    '序\n第1集\t退婚\t她走了。<br>雨停。\n第2集\t\t她回来了。\n完\n',
  )
  // The names of the columns stand above no episode.
  const headed = await fileOf(cell('集数') + cell('场景') + cell('画面'), ...rows)
  expect((await extractDocxText(headed)).text).toBe('序\n第1集\n退婚\n她走了。\n雨停。\n第2集\n她回来了。\n完\n')
})

test('a bad byte in the styles of a DOCX spoils neither its text nor the other styles', async () => {
  const body = `<w:body><w:p>${styled('1')}${run('少年')}</w:p></w:body>`
  const bytes = await aZip({ ...DOCX_PARTS, 'word/document.xml': body })
  bytes.write('x', bytes.indexOf('toc 1'))
  expect((await extractDocxText(bytes)).text).toBe('第十章 少年\n')
})

test('remarks in the margin of a DOCX, and what is hidden or deleted in it, stay out of its text and are told', async () => {
  const remark = `<w:comment w:id="1"><w:p>${run('太平')}</w:p></w:comment>`
  const files = {
    'word/document.xml': `<w:body><w:p><w:pPr><w:rPr><w:vanish/></w:rPr></w:pPr>${hidden('凶手')}</w:p><w:p>${run('甲')}<w:del w:id="1"><w:r><w:delText>乙</w:delText></w:r></w:del></w:p></w:body>`,
    'word/comments.xml': remark.repeat(2),
  }
  expect(await extractDocxText(await aZip(files))).toEqual({
    text: '甲\n',
    commentCount: 2,
    hasHiddenText: true,
    hasDeletedText: true,
  })
})

// Read again for every opening, each of these would outlast the test's time limit many times over.
test.each(['<w:del>', '<w:pPr>', '<![CDATA[', '<w:t ', '<w:txbxContent>'])(
  'a DOCX with 400,000 unclosed %s is read',
  async (opening) => {
    const body = `<w:body><w:p>${run('甲')}</w:p>${opening.repeat(400_000)}</w:body>`
    expect((await extractDocxText(await aZip({ 'word/document.xml': body }))).text).toBe('甲\n')
  },
)

test('a DOCX whose text is a page within it is refused, and its author told what to do', async () => {
  const file = aZip({ 'word/document.xml': '<w:body><w:altChunk r:id="a"/></w:body>' })
  await expect(extractDocxText(await file)).rejects.toThrow('另存为 DOCX')
})

test('a file that would unpack to gigabytes is refused before it is unpacked', async () => {
  const bytes = await aZip({ 'word/document.xml': '<w:body/>' })
  const directory = bytes.indexOf('PK\x01\x02')
  bytes.writeUInt16LE(8, directory + 10)
  bytes.writeUInt32LE(1_500_000_000, directory + 24)
  await expect(extractDocxText(bytes)).rejects.toThrow('解压后超过 256 MB')
})

test('a page that an EPUB names again and again is read once', async () => {
  const files = epubFiles(['<p>甲</p>'], '')
  const opf = files['OEBPS/book.opf']!.replace(/<itemref[^>]*>/, (page) => page.repeat(3000))
  const bytes = await aZip({ ...files, 'OEBPS/book.opf': opf })
  expect((await extractEpubText(bytes, chapterSection)).text).toBe('甲')
})

test('a worker that does not finish a file is ended', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const worker = { stop: vi.fn(async () => {}) }
  const refused = expect(readInTime(worker, 4096, new Promise(() => {}))).rejects.toThrow('用时过长')
  await vi.runAllTimersAsync()
  await refused
  expect(worker.stop).toHaveBeenCalled()
})
