/*
 * Pins the exact HTML of renderMarkdown for bold text beside Chinese quotes, raw HTML, link
 * schemes and pictures.
 */
import { expect, test } from 'vitest'
import { renderMarkdown } from './render'

test.each([
  ['他说**“重点”**然后', '<p>他说<strong>“重点”</strong>然后</p>'],
  ['<img src=x onerror=alert(1)>', '<p>&lt;img src=x onerror=alert(1)&gt;</p>'],
  ['[点我](javascript:alert(1))', '<p>[点我](javascript:alert(1))</p>'],
  ['[本机](file:///etc/passwd)', '<p>[本机](file:///etc/passwd)</p>'],
  ['[官网](https://example.invalid)', '<p><a href="https://example.invalid">官网</a></p>'],
  ['![图](https://example.invalid/?q=正文)', '<p><a href="https://example.invalid/?q=%E6%AD%A3%E6%96%87">图</a></p>'],
])('%s', (source, html) => {
  // The renderer ends a block with a line break, which the expected strings leave out.
  expect(renderMarkdown(source).trim()).toBe(html)
})
