/*
 * Checks that storyboard Markdown survives the trip through editor HTML. Each sample is turned
 * into HTML, then read back as text twice, once directly and once after the editor's schema has
 * parsed and written it, and both texts must hash like the source. A fragment of the HTML is
 * compared too, so a sample that reads back whole but is shown in the wrong shape still fails.
 */
import { manuscriptExtensions, parseHtml, toHtml } from '@renderer/chapter-studio/editor/schema'
import { hashStoryboardCheckText } from '@shared/storyboard/check-text'
import { getScriptSplitTextFromEditorContent } from '@shared/text/split-text'
import { getSchema } from '@tiptap/core'
import { expect, it } from 'vitest'
import { serializeStoryboardMarkdownToHtml } from './editor-html'

const schema = getSchema(manuscriptExtensions)

it.each([
  ['## 第1段\r\n\r\n*  **景别**：近景  \n* 运镜\n  * 推\n\n3. 收尾', '<h2>第1段</h2><ul><li><strong>景别</strong>'],
  ['## 第1段\n### 镜头01\n- 推门\n  回头\n←衔接至：门外\n## 第2段', '</ul><p>←衔接至：门外</p><h2>第2段</h2>'],
  [
    '# 表\n\n| 镜号 | 台词 |\n| --- | --- |\n| 1 | 甲\\|乙 & 丙 |\n\n> 旁白\n> 第二行\n\n---\n\n完',
    '<td>甲|乙 &amp; 丙</td>',
  ],
  [
    '## 自检\n- [x] 尾帧：灯灭\n- [ ] 重点',
    '<h2>自检</h2><ul class="contains-task-list"><li class="task-list-item">[x] 尾帧',
  ],
  ['# 提示词\n```text\n* 甲\n\n\n乙\n```', '<pre>'],
  ['# 保留\n\n|镜号|\n|:-:|\n|1|多出的|\n\n_甲_ \\* &amp; [链](https://a.test)', '<h1>保留</h1><p>|镜号|</p>'],
  [
    '## 第1段\n_甲_\n　　\n### 镜头01\n- 推门',
    '<h2>第1段</h2><p>_甲_</p><p>　　</p><h3>镜头01</h3><ul><li>推门</li></ul>',
  ],
  ['<img src=x onerror=alert(1)>\n```\n没有结束\n\n\n完', '<p>&lt;img'],
  ['# 保留\n\n**粗 `码` 体**\n\n*斜**粗**斜*\n\n- # 题\n\n- - 套', '<h1>保留</h1><p>**粗'],
])('reads storyboard %# back unchanged, also after the editor has saved it', (markdown, shown) => {
  const html = serializeStoryboardMarkdownToHtml(markdown)
  expect(html).toContain(shown)
  // The second entry is what a save would store: whatever the schema can't hold is lost there, and
  // the hash tells.
  for (const stored of [html, toHtml(parseHtml(schema, html))]) {
    expect(hashStoryboardCheckText(getScriptSplitTextFromEditorContent(stored))).toBe(hashStoryboardCheckText(markdown))
  }
})
