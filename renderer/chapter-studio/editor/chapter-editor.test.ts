import { describe, expect, it, onTestFinished, vi } from 'vitest'
import { EMIT_DEBOUNCE_MS, LONGEST_HOLD_MS } from './content-reports'
import { parseHtml, toHtml } from './schema'
import { findPassage, searchStateOf } from './search'
import { describeSelection } from './selection'
import { chapterDocument, openEditor } from './testing'

describe('reports', () => {
  it('waits for a pause, and takes its own report back without losing the undo history', () => {
    vi.useFakeTimers()
    onTestFinished(() => void vi.useRealTimers())
    const { edit, reports, show, editor, html } = openEditor('<p>雨</p>')
    edit('停', 2)
    vi.advanceTimersByTime(EMIT_DEBOUNCE_MS - 1)
    edit('了', 3)
    vi.advanceTimersByTime(EMIT_DEBOUNCE_MS)
    expect(reports).toEqual([['main:a', '<p>雨停了</p>']])
    edit('。', 4)
    show(chapterDocument('a', '<p>雨停了</p>'))
    expect(html()).toBe('<p>雨停了。</p>')
    expect(editor.can().undo()).toBe(true)
  })

  it('does not wait for a pause for ever', () => {
    vi.useFakeTimers()
    onTestFinished(() => void vi.useRealTimers())
    const { edit, reports } = openEditor('<p></p>')
    for (let passed = 0; passed < LONGEST_HOLD_MS; passed += 100) {
      edit('雨', 1)
      vi.advanceTimersByTime(100)
    }
    expect(reports).toEqual([['main:a', `<p>${'雨'.repeat(LONGEST_HOLD_MS / 100)}</p>`]])
  })

  it('gives typed text to the document it was typed in, and keeps the undo histories apart', () => {
    const { edit, reports, show, editor, html, flushEditorContent } = openEditor('<p>甲</p>')
    edit('一', 2)
    show(chapterDocument('b', '<p>乙</p>'))
    editor.commands.undo()
    flushEditorContent()
    expect([reports, html()]).toEqual([[['main:a', '<p>甲一</p>']], '<p>乙</p>'])
    show(chapterDocument('a', '<p>甲一</p>'))
    editor.commands.undo()
    expect(html()).toBe('<p>甲</p>')
  })

  it('takes over a text from outside without reporting it or the edit that it replaces', () => {
    const { edit, reports, show, html, flushEditorContent } = openEditor('<p>旧</p>')
    edit('稿', 2)
    show(chapterDocument('a', '初稿\n第二段'))
    flushEditorContent()
    expect([reports, html()]).toEqual([[], '<p>初稿</p><p>第二段</p>'])
  })

  it('keeps the cursor and the selected words in place when a text comes from outside', () => {
    const { editor, selections, show } = openEditor('<p>甲乙</p><p>丙丁</p>')
    editor.commands.setTextSelection({ from: 5, to: 7 })
    show(chapterDocument('a', '<p>甲一二乙</p><p>丙丁</p>'))
    expect([selections.at(-1)?.prefixText, selections.at(-1)?.text]).toEqual(['甲一二乙\n', '丙丁'])
    show(chapterDocument('a', '<p>甲一二乙</p>'))
    expect([selections.at(-1), editor.state.selection.from]).toEqual([null, 5])
    show(chapterDocument('a', '<p>甲</p><p>乙丙</p><p>丁</p>'))
    editor.commands.setTextSelection(5)
    show(chapterDocument('a', '<p>甲一</p><p>乙丙</p><p>丁一</p>'))
    expect(editor.state.selection.from).toBe(6)
  })

  it('comes back to a text with a caret, and writes over nothing that was selected there', () => {
    const { editor, show, type, html } = openEditor('<p>甲</p><p>乙</p>')
    editor.commands.selectAll()
    show(chapterDocument('b', '<p>丙</p>'))
    show(chapterDocument('a', '<p>甲</p><p>乙</p>'))
    type('丁')
    expect(html()).toBe('<p>甲</p><p>乙丁</p>')
  })

  it('takes back one sentence at a time, however fast it was typed', () => {
    const { edit, editor, html } = openEditor('<p></p>')
    for (const character of '“雨停了。”灯亮') edit(character, editor.state.selection.from)
    editor.commands.undo()
    expect(html()).toBe('<p>“雨停了。”</p>')
    editor.commands.undo()
    expect(html()).toBe('<p></p>')
  })

  it('leads back from a text that the author has waited for, and over none that came from elsewhere', () => {
    const { edit, editor, show, html, flushEditorContent } = openEditor('<p>雨</p>')
    edit('停了', 2)
    flushEditorContent()
    show(chapterDocument('a', '<p>雨停了</p>', true))
    show(chapterDocument('a', '<p>雨还在下</p>'))
    edit('着', 5)
    editor.commands.undo()
    expect(html()).toBe('<p>雨还在下</p>')
    editor.commands.undo()
    expect(html()).toBe('<p>雨停了</p>')
    editor.commands.undo()
    expect(html()).toBe('<p>雨</p>')
    show(chapterDocument('a', '<p>队友写的</p>'))
    expect(editor.can().undo()).toBe(false)
  })

  it('forgets nothing when a heading follows its renamed chapter, and no undo leads back to the old one', () => {
    const { edit, editor, show, html, flushEditorContent } = openEditor('<p>第3章 夜渡</p><p>雨</p>')
    edit('停', 10)
    flushEditorContent()
    show(chapterDocument('a', '<p>归来</p><p>雨停</p>'))
    editor.commands.undo()
    expect([html(), editor.can().undo()]).toEqual(['<p>归来</p><p>雨</p>', false])
  })

  it('an undo leads back over the new numbers of scenes to what was done between them', () => {
    const { edit, editor, show, html, flushEditorContent } = openEditor(
      '<p>3-1 夜 内 渡口</p><p>雨</p><p>3-2 日 外 桥</p>',
    )
    edit('停', 14)
    flushEditorContent()
    expect(html()).toBe('<p>3-1 夜 内 渡口</p><p>雨停</p><p>3-2 日 外 桥</p>')
    show(chapterDocument('a', '<p>12-1 夜 内 渡口</p><p>雨停</p><p>12-2 日 外 桥</p>'))
    editor.commands.undo()
    expect(html()).toBe('<p>12-1 夜 内 渡口</p><p>雨</p><p>12-2 日 外 桥</p>')
    editor.commands.redo()
    expect(html()).toBe('<p>12-1 夜 内 渡口</p><p>雨停</p><p>12-2 日 外 桥</p>')
  })

  it.each(['historyUndo', 'historyRedo'])(
    'leaves no %s to the history of the browser, which would change other words',
    (inputType) => {
      const { editor, html } = openEditor('<p>雨</p>')
      const event = new InputEvent('beforeinput', { inputType, cancelable: true })
      editor.view.dom.dispatchEvent(event)
      expect([event.defaultPrevented, html()]).toEqual([true, '<p>雨</p>'])
    },
  )

  it('can undo a rewrite of a text that keeps no versions', () => {
    const { edit, editor, reports, show, html, flushEditorContent } = openEditor('')
    const rewritten = (text: string) => ({ key: 'parallel:s', chapterId: 'a', html: text, readOnly: false }) as const
    show(rewritten('<p>甲甲</p><p>乙</p>'))
    edit('稿', 2)
    flushEditorContent()
    show(rewritten('<p>甲</p><p>乙</p>'))
    expect([html(), reports.length]).toEqual(['<p>甲</p><p>乙</p>', 1])
    editor.commands.undo()
    expect(html()).toBe('<p>甲稿甲</p><p>乙</p>')
  })

  it('holds exactly the new storyboard, however its tables differ from those before, and an undo leads back', () => {
    const { editor, show, html } = openEditor('')
    const table = (rows: string[][]) =>
      `<table>${rows.map((row) => `<tr>${row.map((text) => `<td>${text}</td>`).join('')}</tr>`).join('')}</table>`
    function storyboard(scenes: string): string {
      const outline = table([...scenes].map((scene, at) => [`0${at + 1}`, scene]))
      const segments = [...scenes].map((scene) => `<h2>${scene}</h2>${table(['1', '2'].map((shot) => [shot, scene]))}`)
      return toHtml(parseHtml(editor.schema, outline + segments.join('')))
    }
    const plans = ['雨夜渡口', '雨夜渡', '渡口', '口', '夜雨渡口', '雨夜渡口雨'].map(storyboard)
    const pairs = plans.flatMap((before) => plans.map((after) => [before, after] as const))
    for (const [index, [before, after]] of pairs.entries()) {
      for (const text of [before, after]) {
        show({ key: `parallel:${index}`, chapterId: 'a', html: text, readOnly: false })
        expect(html()).toBe(text)
      }
      editor.commands.undo()
      expect(html()).toBe(before)
    }
  })

  it('keeps the blanks and the structure of a stored body', () => {
    const body = '<h2>场</h2><p>　　甲  <strong>乙</strong><br>&lt;系统&gt; </p><p></p><ul><li><p>丙</p></li></ul>'
    expect(openEditor(body).html()).toBe(body)
  })
})

describe('insertions', () => {
  it.each([
    ['append', '<p>甲乙丙&lt;b&gt;</p><p>尾</p>'],
    ['cursor', '<p>&lt;b&gt;</p><p>尾甲乙丙</p>'],
  ] as const)('inserts plain text by the mode %s', (mode, expected) => {
    const { editor, insert, reports, consumed } = openEditor('<p>甲乙丙</p>')
    editor.commands.setTextSelection(1)
    insert({ id: 'i', chapterId: 'a', mode, content: '<b>\n尾' })
    expect([reports.at(-1), consumed]).toEqual([['main:a', expected], ['i']])
  })

  it('replaces what was marked, and a suggestion by the next one, also after more was written elsewhere', () => {
    const { editor, edit, insert, reselect, html, selections } = openEditor('<p>甲乙丙</p><p>丁乙</p>')
    editor.commands.setTextSelection({ from: 2, to: 3 })
    const marked = selections.at(-1)!
    editor.commands.setTextSelection(1)
    edit('写', 7)
    expect(reselect({ text: '乙' })).toBe(false)
    for (const content of ['灯亮了。\n\n雨停了。', '天亮了。']) {
      expect(reselect(content === '天亮了。' ? selections.at(-1)! : marked)).toBe(true)
      insert({ id: content, chapterId: 'a', mode: 'replace-selection', content })
    }
    expect(html()).toBe('<p>甲天亮了。丙</p><p>丁写乙</p>')
    expect(selections.at(-1)).toMatchObject({ prefixText: '甲', text: '天亮了。', suffixText: '丙\n丁写乙' })
  })

  it('leaves finished paragraphs apart from what is inserted beside them', () => {
    const { editor, insert, html } = openEditor('<p>甲。</p>')
    const insertAt = (place: number, content: string) => {
      editor.commands.setTextSelection(place)
      insert({ id: `${place}`, chapterId: 'a', mode: 'cursor', content })
    }
    insertAt(3, '乙。\n\n丙')
    insertAt(1, '序。')
    expect(html()).toBe('<p>序。</p><p>甲。</p><p>乙。</p><p>丙</p>')
  })

  it('consumes a request while read-only, and leaves one for another chapter alone', () => {
    const { show, insert, html, consumed } = openEditor('')
    show(chapterDocument('a', '<p>甲</p>', true))
    insert({ id: 'own', chapterId: 'a', mode: 'append', content: '乙' })
    insert({ id: 'other', chapterId: 'b', mode: 'append', content: '乙' })
    expect([html(), consumed]).toEqual(['<p>甲</p>', ['own']])
  })

  it('reports a selection whose three parts are the whole text', () => {
    const { editor } = openEditor('<p>甲</p><p>乙 丙 </p><p>丁</p>')
    editor.commands.setTextSelection({ from: 5, to: 8 })
    expect(describeSelection(editor.state, 'a')).toMatchObject({
      prefixText: '甲\n乙 ',
      text: '丙',
      suffixText: ' \n丁',
    })
  })
})

describe('search', () => {
  it.each([
    ['<p>哈哈哈</p>', '哈哈', false, [1]],
    ['<p>İİ Mia mia</p>', 'MIA', false, [4, 8]],
    ['<p>Mia mia</p>', 'mia', true, [5]],
    ["<p>I can’t. I can't. ‘好’</p>", "can't", true, [3, 12]],
    ['<p>林<br>晚</p><p>林</p><p>晚</p>', '林晚', false, []],
    ['<p>Mr.&nbsp;<em>L</em>in</p>', 'mr.\u00a0lin', false, [1]],
  ])('finds in %s the term %s', (body, term, caseSensitive, starts) => {
    const { editor } = openEditor(body)
    editor.commands.setSearchTerm(term, caseSensitive)
    expect(searchStateOf(editor.state).matches.map(({ from }) => from)).toEqual(starts)
  })

  it.each([
    ['<p>雨夜</p><p>是<strong>潜</strong>龙，也是潜龙</p>', '潜龙', '潜龙'],
    ['<p>Mr.&nbsp;<em>L</em>in</p>', 'mr. lin', 'Mr.\u00a0Lin'],
    ['<p>「<strong>潛</strong>龍」</p>', '“潜龙”', '「潛龍」'],
    ['<p>潜</p><p>龙</p>', '潜龙', undefined],
    ['<p>雨停了。</p><p></p><p>天亮了。</p>', '停了。 　　天亮', '停了。天亮'],
  ])('a hit of the project search leads in %s to its place', (body, text, found) => {
    const { doc } = openEditor(body).editor.state
    const place = findPassage(doc, text)
    expect(place && doc.textBetween(place.from, place.to)).toBe(found)
  })

  it('renames a hero also where only a part of the name is bold, in the formatting of its beginning', () => {
    const { editor, html } = openEditor('<p><strong>林</strong>晚和林<em>晚</em></p>')
    editor.commands.setSearchTerm('林晚')
    editor.commands.replaceAllMatches('沈砚')
    expect(html()).toBe('<p><strong>沈砚</strong>和沈砚</p>')
  })

  it('replaces in the formatting it finds, and goes on behind a replacement that holds the term', () => {
    const { editor, html, show } = openEditor('<p><strong>晚</strong>和晚</p>')
    editor.commands.setSearchTerm('晚')
    editor.commands.replaceCurrentMatch('林晚')
    editor.commands.replaceCurrentMatch('林晚')
    expect(html()).toBe('<p><strong>林晚</strong>和林晚</p>')
    show(chapterDocument('b', '<p>晚</p>', true))
    expect([searchStateOf(editor.state).matches.length, editor.commands.replaceAllMatches('')]).toEqual([1, false])
  })
})

it.each<[string, (opened: ReturnType<typeof openEditor>) => void]>([
  ['the author', ({ edit }) => edit('', 3, 5)],
  ['somebody else', ({ show }) => show(chapterDocument('a', '<p>王虎和雨王虎</p><p>王虎</p>'))],
])('goes on replacing where it was when %s has changed the text before', (_, change) => {
  const opened = openEditor('<p>王虎王虎和王虎</p><p>王虎</p>')
  const { editor, html } = opened
  editor.commands.setSearchTerm('王虎')
  editor.commands.resumeSearch(4)
  change(opened)
  editor.commands.replaceCurrentMatch('赵虎')
  expect(html()).toMatch(/^<p>王虎和雨?赵虎<\/p><p>王虎<\/p>$/)
})

it('takes neither a huge span nor more than the address of a link from what is pasted', () => {
  const { editor, html } = openEditor('<p>甲</p>')
  const pasted =
    '<p><a href="https://example.com/" class="n-modal-mask" title="x">链</a></p><table><td colspan=100000000>格'
  editor.view.pasteHTML(pasted, new Event('paste') as ClipboardEvent)
  expect(html()).toContain('colspan="50"')
  expect(html()).toContain('href="https://example.com/"')
  expect(html()).not.toMatch(/n-modal-mask|title=/)
})

it.each([
  ['lists in lists', `${'<ul><li>'.repeat(300)}深处`, '<p>深处</p>'],
  [
    'marks without an end',
    `<p>“走${'。'.repeat(1200)}</p>`,
    `<p>“走${'。'.repeat(500)}</p><p>${'。'.repeat(500)}</p><p>${'。'.repeat(200)}</p>`,
  ],
  ['a row without an end', `<table><tr>${'<td>格</td>'.repeat(300)}</tr></table>`, '<p>格</p>'.repeat(300)],
  [
    'a book in one paragraph',
    `<p>${'他走了。'.repeat(7500)}</p>`,
    `<p>${'他走了。'.repeat(5000)}</p><p>${'他走了。'.repeat(2500)}</p>`,
  ],
  [
    'a book in one quotation',
    `<blockquote><p>${'他走了。'.repeat(7500)}</p></blockquote>`,
    `<blockquote><p>${'他走了。'.repeat(5000)}</p><p>${'他走了。'.repeat(2500)}</p></blockquote>`,
  ],
])('keeps all text of %s, in a form that can be written on', (_, pasted, expected) => {
  const { editor, html } = openEditor('')
  editor.view.pasteHTML(pasted, new Event('paste') as ClipboardEvent)
  expect(html()).toBe(expected)
  // A teammate or an archive may have brought it.
  expect(openEditor(pasted).html()).toBe(expected)
})

it('opens an imported book of one paragraph in parts, and reports nothing by that', () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const { html, reports } = openEditor(`<p>${'他走了。'.repeat(7500)}</p>`)
  vi.runAllTimers()
  expect(html()).toBe(`<p>${'他走了。'.repeat(5000)}</p><p>${'他走了。'.repeat(2500)}</p>`)
  expect(reports).toEqual([])
})

it('copies paragraphs as lines, and pastes lines as paragraphs with the breaks between scenes', () => {
  const { editor, html } = openEditor('<p>甲</p><p>乙</p><p></p><p>丙</p>')
  editor.commands.selectAll()
  const { text } = editor.view.serializeForClipboard(editor.state.selection.content())
  expect(text).toBe('甲\n乙\n\n丙')
  for (const pasted of [text, '丁\r\n\r\n\u200b戊\v', '\u3000\u3000'])
    editor.view.pasteText(pasted, new Event('paste') as ClipboardEvent)
  expect(html()).toBe('<p>甲</p><p>乙</p><p></p><p>丙丁</p><p>戊</p><p>\u3000\u3000</p>')
})

it('copies prose with the indents and empty lines that other pages need, and takes it back as it was', () => {
  const chapter = '<p>天亮了。</p><p></p><p>\u3000他<strong>走</strong>了。</p><p>雨停了。</p>'
  const { editor, html } = openEditor(chapter, { isProse: true })
  const copied = () => editor.view.serializeForClipboard(editor.state.selection.content())
  editor.commands.selectAll()
  const { dom, text } = copied()
  expect(text).toBe('\u3000\u3000天亮了。\n\n\u3000他走了。\n\u3000\u3000雨停了。')
  expect(dom.innerHTML.replace(/ data-pm-slice="[^"]*"/, '')).toBe(
    '<p style="text-indent: 2em;">天亮了。</p><p><br></p><p>\u3000他<strong>走</strong>了。</p><p style="text-indent: 2em;">雨停了。</p>',
  )
  editor.view.pasteHTML(dom.innerHTML, new Event('paste') as ClipboardEvent)
  expect(html()).toBe(chapter)

  editor.commands.setTextSelection({ from: 2, to: 4 })
  expect(copied().text).toBe('亮了')
  editor.commands.setTextSelection({ from: 2, to: editor.state.doc.content.size })
  expect(copied().text).toMatch(/^亮了。\n\n/)
})

it('a double click that began on a dialog above the text selects no word of it', () => {
  const { editor } = openEditor('<p>他走了。</p>')
  const second = new MouseEvent('mousedown', { detail: 2, bubbles: true, cancelable: true })
  expect(editor.view.dom.dispatchEvent(second)).toBe(false)
})

it('copies a storyboard without what the studio has noted below it, and cuts it with that', () => {
  const { editor, show } = openEditor('')
  const html = '<p>B01</p><p>&gt; ✅ 结构终检完成，状态：待人工连续验收。</p>'
  show({ key: 'parallel:d', chapterId: 'a', html, readOnly: false })
  editor.commands.selectAll()
  const taken = (command: string) => {
    const event = new Event(command, { cancelable: true })
    event.preventDefault()
    editor.view.dom.dispatchEvent(event)
    return editor.view.serializeForClipboard(editor.state.selection.content()).text
  }
  expect([taken('copy'), taken('cut')]).toEqual(['B01', expect.stringContaining('✅')])
})

it.each([
  ['<div>\u3000\u3000甲<br/>\n<br>&nbsp;&nbsp;&nbsp;&nbsp;乙</div>', '<p>甲</p><p>乙</p>'],
  ['<span>甲</span><br style="x"><span><b>乙</b></span><br>', '<p>甲</p><p><strong>乙</strong></p>'],
  ['<p>甲<br>乙</p>', '<p>甲<br>乙</p>'],
  ['<p><span>\u3000\u3000甲<br>\r\n\u3000\u3000乙<a href="#_ftn1">[1]</a></span></p>', '<p>甲</p><p>乙[1]</p>'],
  [
    '<p>他<del cite="mailto:a" datetime="2026-01-01T12:00">慢慢</del><ins cite="mailto:a">飞快</ins>走了<span class=MsoCommentReference><a href="#_msocom_1">[作1]</a></span>。<span style="display:none">凶手</span></p><div><p class=MsoCommentText>太平</p></div>',
    '<p>他飞快走了。</p>',
  ],
  ['<p>沈<ruby>翯<rt>hè</rt></ruby>，林&ZeroWidthSpace;晚</p>', '<p>沈翯，林晚</p>'],
])('pastes %s in paragraphs', (pasted, expected) => {
  const { editor, html } = openEditor('')
  editor.view.pasteHTML(pasted, new Event('paste') as ClipboardEvent)
  expect(html()).toBe(expected)
})

it('takes pasted prose without the line breaks of its source and the indentation of its paragraphs', () => {
  const { editor, html } = openEditor('')
  const paste = new Event('paste') as ClipboardEvent
  editor.view.pasteHTML('<p>他说：\r\n“走。”雨\n停了，a\nb</p>\n<p><b>\u3000\u3000天亮</b></p>', paste)
  editor.view.pasteText('了。\n\u3000\u3000\u3000信', paste)
  expect(html()).toBe('<p>他说：“走。”雨停了，a b</p><p><strong>天亮了。</strong></p><p><strong>\u3000信</strong></p>')
})

it.each([
  ['its own paragraph', '<p data-pm-slice="1 1 []">\u3000\u3000雨</p>', '<p>\u3000\u3000雨</p>'],
  ['lines of a chat', '<p style="white-space: pre-wrap">天亮了。\n雨停了。</p>', '<p>天亮了。<br>雨停了。</p>'],
  [
    'code',
    '<pre>\u3000\u3000甲\n\u3000\u3000乙</pre><p>雨</p>',
    '<pre><code>\u3000\u3000甲\n\u3000\u3000乙</code></pre><p>雨</p>',
  ],
])('keeps the blanks and line breaks of %s', (_, pasted, expected) => {
  const { editor, html } = openEditor('')
  editor.view.pasteHTML(pasted, new Event('paste') as ClipboardEvent)
  expect(html()).toBe(expected)
})

it('copies the text of all selected cells, and a table among paragraphs row by row', () => {
  const { editor } = openEditor(
    '<p>表</p><table><tr><td>甲</td><td>乙</td></tr><tr><td>丙</td><td>丁</td></tr></table>',
    { isProse: true },
  )
  const cells: number[] = []
  editor.state.doc.descendants((node, at) => void (node.type.name === 'tableCell' && cells.push(at)))
  editor.commands.setCellSelection({ anchorCell: cells[0]!, headCell: cells[1] })
  const copied = () => editor.view.serializeForClipboard(editor.state.selection.content()).text
  expect(copied()).toBe('甲\t乙')
  editor.commands.selectAll()
  expect(copied()).toMatch(/^\u3000\u3000表\n甲\t乙\n丙\t丁/)
})

it.each([
  ['Backspace', '后', '前甲乙字后'],
  ['Delete', '前', '前字甲乙后'],
])('%s at the edge of a table leads into it, and the next key empties none of it', (key, beside, expected) => {
  const { editor, type } = openEditor('<p>前</p><table><tr><td>甲</td><td>乙</td></tr></table><p>后</p>')
  editor.commands.setTextSelection(beside === '前' ? 2 : editor.state.doc.content.size - 2)
  editor.view.someProp('handleKeyDown', (handle) => handle(editor.view, new KeyboardEvent('keydown', { key })))
  type('字')
  expect(editor.state.doc.textContent).toBe(expected)
})
