import { expect, it } from 'vitest'
import { buildChapterDocx } from './chapter-docx'
import { extractDocxText } from './reading/docx'
import { openZip } from './reading/zip'

const BODY = [
  '<p>第3章 雨夜</p><p>雨下了<strong>一夜</strong>。</p><p></p><p>　　“走吧。”</p>',
  '<ol><li><p>甲</p></li><li><p>乙</p></li></ol><hr><p>末</p>',
  '<table><tbody><tr><th><p>镜号</p></th><td colspan="2"><p>雨<br>夜</p></td></tr></tbody></table>',
].join('')

it('a document has the title once, an indent for each paragraph, and the formats of the chapter', async () => {
  const file = Buffer.from(await buildChapterDocx({ title: '第3章：雨夜', content: BODY, isProse: true }))
  const xml = String(await (await openZip(file)).read('word/document.xml'))
  const paragraphs = xml.split('</w:p>')
  const indented = paragraphs.filter((part) => part.includes('w:firstLineChars="200"'))
  expect(indented.map((part) => part.replace(/<[^<>]*>/g, ''))).toEqual(['雨下了一夜。', '末'])
  expect(xml).toMatch(/<w:b\/>.{0,120}一夜/)
  expect(xml).toMatch(/<w:pBdr>.*<w:gridSpan w:val="2"\/>/)
  const { text } = await extractDocxText(file)
  expect(text.split('\n').slice(0, 4)).toEqual(['第3章：雨夜', '雨下了一夜。', '', '　　“走吧。”'])
})
