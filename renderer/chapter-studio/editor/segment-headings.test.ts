import { expect, it } from 'vitest'
import { openEditor } from './testing'

it.each([
  ['parallel:a', '## 视频编号 03｜后半', '<h2>视频编号 03｜后半</h2>'],
  ['parallel:a', '视频编号 03｜后半', '<h2>视频编号 03｜后半</h2>'],
  ['parallel:a', '### 镜头01', '<h3>镜头01</h3>'],
  ['parallel:a', '同视频编号 03｜', '<p>同视频编号 03｜</p>'],
  ['main:a', '## 视频编号 03｜', '<p>## 视频编号 03｜</p>'],
] as const)('in %s an author who types %s gets %s', (key, text, expected) => {
  const { editor, show, type, html } = openEditor('')
  show({ key, chapterId: 'a', html: '<p>林晚上船</p><p></p>', readOnly: false })
  editor.commands.setTextSelection(editor.state.doc.content.size - 1)
  type(text)
  expect(html()).toBe(`<p>林晚上船</p>${expected}`)
})
