import { expect, it } from 'vitest'
import type { ChapterReviewFinding } from './review-anchors'
import { chapterDocument, openEditor } from './testing'

function aFinding(members: Partial<ChapterReviewFinding> = {}): ChapterReviewFinding {
  const texts = { sourceText: '灯', replacementText: '火', prefixText: '', suffixText: '' }
  return { id: 'f', kind: 'replace', status: 'pending', ...texts, ...members }
}

it.each([
  ['<p>旧灯亮</p>', { prefixText: '新' }, 'resolved', 2],
  ['<p>灯和灯</p>', {}, 'ambiguous', undefined],
  ['<p>灯和灯</p>', { prefixText: '上一段\n灯和' }, 'resolved', 3],
  ['<p>灯亮</p><ul><li><p>灯灭</p></li></ul>', { suffixText: '灭了' }, 'resolved', 7],
  ['<p>甲</p><p>灯</p><p>乙</p><p>灯</p>', { prefixText: '灯\n\n乙\n' }, 'resolved', 10],
  ['<p>灯&nbsp;亮</p>', { sourceText: '灯 亮' }, 'resolved', 1],
])('anchors a finding in %s with %j', (body, members, status, from) => {
  const [resolution] = openEditor(body).setReviewFindings([aFinding(members)])
  expect([resolution?.status, resolution?.range?.from]).toEqual([status, from])
})

it('draws a suggestion as text, keeps typing outside it, and drops it with its source', () => {
  const { editor, edit, setReviewFindings } = openEditor('<p>旧灯亮</p>')
  const drawn = () => [...editor.view.dom.querySelectorAll('[data-review-finding-id]')].map((mark) => mark.textContent)
  setReviewFindings([aFinding({ replacementText: '<img>' })])
  edit('还', 3)
  edit('的', 2)
  expect(drawn()).toEqual(['灯', '<img>'])
  edit('', 3, 4)
  expect(drawn()).toEqual([])
})

it.each([
  ['', '<p>旧亮</p>'],
  ['火\n光', '<p>旧火<br>光亮</p>'],
])('accepts %j and rolls it back after other edits', (replacementText, accepted) => {
  const review = openEditor('<p>旧灯亮</p>')
  review.setReviewFindings([aFinding({ replacementText })])
  expect([review.applyReviewReplacement('f'), review.html()]).toEqual([{ success: true }, accepted])
  expect(review.applyReviewReplacement('f')).toEqual({ success: false, error: '该建议当前不能采纳' })
  review.edit('那盏', 1)
  expect([review.rollbackReviewReplacement('f'), review.html()]).toEqual([true, '<p>那盏旧灯亮</p>'])
})

it.each([
  ['<p>灯</p>', { status: 'stale' }, { status: 'pending' }],
  ['<p>船</p>', {}, { status: 'stale', staleReason: '正文中已找不到完全一致的原文' }],
  [
    '<ul><li><p>灯</p></li><li><p>船</p></li></ul>',
    { sourceText: '灯\n船' },
    { status: 'stale', staleReason: '原文跨了几行，不能直接采纳或换写，请对照卡片在正文中修改' },
  ],
  ['<p>灯</p>', { status: 'accepted' }, { status: 'pending' }],
  ['<p>船</p>', { status: 'accepted' }, { status: 'stale', staleReason: '已采纳文本又被改成了其他内容' }],
  ['<p>油灯</p>', { status: 'accepted', replacementText: '油灯' }, undefined],
  // A corrected file has another line further up.
  [
    '<p>乙</p><p>林晚推开门，屋里没有人。</p><p>旧灯亮</p>',
    { status: 'accepted', sourceText: '旧灯亮', replacementText: '灯亮', prefixText: '甲\n林晚推开门，屋里没有人。\n' },
    { status: 'pending' },
  ],
  // An accepted addition was worded anew by hand.
  [
    '<p>新灯火</p>',
    { status: 'accepted', replacementText: '灯光', prefixText: '新' },
    { status: 'stale', staleReason: '已采纳文本又被改成了其他内容' },
  ],
  ['<p>灯。</p><p>亮</p>', { status: 'accepted', sourceText: '灯。亮', replacementText: '灯。\n亮' }, undefined],
  [
    '<p>甲</p><p>船</p><p>灯</p>',
    { status: 'accepted', prefixText: '甲\n' },
    { status: 'stale', staleReason: '已采纳文本又被改成了其他内容' },
  ],
  ['<p>船</p>', { status: 'ignored' }, undefined],
] as const)('revalidates in %s a finding with %j', (body, members, update) => {
  const review = openEditor(body)
  review.setReviewFindings([aFinding(members)])
  expect(review.revalidateReviewFindings()).toEqual(update ? [{ id: 'f', ...update }] : [])
})

const LETTER = '△林晚捡起一封信。'
const SCRIPT = `<p>△雨停了。</p><p>林晚：快走！</p><p>${LETTER}</p><p>沈砚：快走！</p>`

const deletion = { id: 'delete', sourceText: LETTER, replacementText: '', prefixText: '快走！\n', suffixText: '\n沈砚' }
const movedUp = { id: 'move', sourceText: '△雨停了。', replacementText: `△雨停了。${LETTER}` }
const firstCall = { id: 'call', sourceText: '快走！', replacementText: '跟紧我！', prefixText: '林晚：' }
const sameWords = { id: 'same', sourceText: '快走！', replacementText: '雨停了。', prefixText: '林晚：' }
const neighbour = { id: 'neighbour', sourceText: '林晚：', replacementText: '林晚（急）：' }

it.each([
  ['a deleted line that another card puts further up', [deletion, movedUp], undefined],
  ['one of two equal calls', [firstCall], undefined],
  ['replaced words that are typed elsewhere later', [deletion], LETTER],
  ['a replacement that also stands elsewhere, beside an accepted neighbour', [sameWords, neighbour], undefined],
])('leaves %s accepted, until an undo brings the old text back', (_, cards, typed) => {
  const review = openEditor(SCRIPT)
  const findings = cards.map(aFinding)
  review.setReviewFindings(findings)
  for (const { id } of findings) expect(review.applyReviewReplacement(id)).toEqual({ success: true })
  const accepted = findings.map((finding) => ({ ...finding, status: 'accepted' as const }))
  review.setReviewFindings(accepted)
  if (typed) review.edit(typed, 1)
  expect(review.revalidateReviewFindings()).toEqual([])

  const { html } = review
  const reopened = openEditor(html())
  reopened.setReviewFindings(accepted)
  expect(reopened.revalidateReviewFindings()).toEqual([])

  while (review.editor.commands.undo());
  expect(html()).toBe(SCRIPT)
  expect(review.revalidateReviewFindings()).toEqual(findings.map(({ id }) => ({ id, status: 'pending' })))
})

it.each([
  ['an addition', movedUp],
  ['a replacement', firstCall],
  [
    'a deletion whose words also stand elsewhere',
    { ...deletion, sourceText: '沈砚：快走！', prefixText: `${LETTER}\n`, suffixText: '' },
  ],
])('follows %s that is accepted, undone and redone, and never puts it in twice', (_, card) => {
  const review = openEditor(`${SCRIPT}<p>林晚：沈砚：快走！</p>`)
  const finding = aFinding(card)
  const follow = () => {
    for (const { status } of review.revalidateReviewFindings()) review.setReviewFindings([{ ...finding, status }])
  }
  review.setReviewFindings([finding])
  review.applyReviewReplacement(card.id)
  const accepted = review.html()
  review.editor.commands.undo()
  follow()
  review.editor.commands.redo()
  // Quicker than the editor's report.
  expect([review.applyReviewReplacement(card.id), review.html()]).toEqual([{ success: true }, accepted])
  review.setReviewFindings([finding])
  expect(review.revalidateReviewFindings()).toEqual([{ id: card.id, status: 'accepted' }])
})

it('offers a deletion again that was undone together with the text', () => {
  const review = openEditor('')
  review.editor.commands.setContent(SCRIPT)
  const finding = aFinding(deletion)
  review.setReviewFindings([finding])
  review.applyReviewReplacement(finding.id)
  while (review.editor.commands.undo());
  review.editor.commands.redo()
  expect(review.revalidateReviewFindings()).toEqual([{ id: finding.id, status: 'pending' }])
  review.setReviewFindings([finding])
  expect([review.html(), review.revalidateReviewFindings()]).toEqual([SCRIPT, []])
})

it.each([LETTER, '沈砚：快走！'])(
  'takes the line "%s" out of the text, after an undo too, and puts it back',
  (line) => {
    const review = openEditor(SCRIPT)
    for (const isUndone of [true, false]) {
      review.setReviewFindings([aFinding({ sourceText: line, replacementText: '' })])
      expect(review.applyReviewReplacement('f')).toEqual({ success: true })
      expect(review.html()).toBe(SCRIPT.replace(`<p>${line}</p>`, ''))
      if (isUndone) review.editor.commands.undo()
    }
    expect([review.rollbackReviewReplacement('f'), review.html()]).toEqual([true, SCRIPT])
  },
)

it.each([
  [
    '△雨停了。\n林晚：快走！',
    '△雨还在下。\n△林晚推门。\n林晚：走。',
    '<p>△雨还在下。</p><p>△林晚推门。</p><p>林晚：走。</p>',
  ],
  ['停了。\n林晚：', '停了，', '<p>△雨停了，快走！</p>'],
  ['△雨停了。\n林晚：快走！', '', ''],
])('replaces "%s" in two lines by "%s", and puts it back', (sourceText, replacementText, lines) => {
  const review = openEditor(SCRIPT)
  const finding = aFinding({ sourceText, replacementText, suffixText: '' })
  review.setReviewFindings([finding])
  expect(review.applyReviewReplacement('f')).toEqual({ success: true })
  expect(review.html()).toBe(SCRIPT.replace('<p>△雨停了。</p><p>林晚：快走！</p>', lines))
  review.setReviewFindings([{ ...finding, status: 'accepted' }])
  expect(review.revalidateReviewFindings()).toEqual([])
  expect([review.rollbackReviewReplacement('f'), review.html()]).toEqual([true, SCRIPT])
})

it('takes an accepted text for accepted again when its rewriting is undone', () => {
  const review = openEditor('<p>旧灯亮</p>')
  review.setReviewFindings([aFinding()])
  review.applyReviewReplacement('f')
  review.edit('水', 2, 3)
  review.setReviewFindings([aFinding({ status: 'accepted' })])
  const [rewritten] = review.revalidateReviewFindings()
  expect(rewritten?.status).toBe('stale')
  review.setReviewFindings([aFinding(rewritten)])
  review.edit('火', 2, 3)
  expect(review.revalidateReviewFindings()).toEqual([{ id: 'f', status: 'accepted' }])
})

it('adds no second time what another window has added already', () => {
  const review = openEditor('<p>旧灯亮</p>')
  const added = aFinding({ replacementText: '灯火', prefixText: '旧', suffixText: '亮' })
  review.setReviewFindings([added])
  review.show(chapterDocument('a', '<p>旧灯火亮</p>'))
  expect([review.applyReviewReplacement('f'), review.html()]).toEqual([{ success: true }, '<p>旧灯火亮</p>'])
  review.setReviewFindings([{ ...added, status: 'accepted' }])
  expect(review.revalidateReviewFindings()).toEqual([])
  review.edit('', 3, 4)
  expect(review.revalidateReviewFindings()).toEqual([{ id: 'f', status: 'pending' }])
  // Nor beside what the author has put in its place.
  review.setReviewFindings([added])
  review.edit('光', 3)
  expect(review.revalidateReviewFindings()).toMatchObject([{ id: 'f', status: 'stale' }])
})

it('marks evidence that runs over several lines', () => {
  const { editor, locateReviewEvidence } = openEditor(SCRIPT)
  const evidence = { id: 'e', chapterId: 'a', evidence: `快走！\n${LETTER}`, prefixText: '', suffixText: '' }
  expect(locateReviewEvidence(evidence)).toBe('resolved')
  const marked = [...editor.view.dom.querySelectorAll('[data-review-evidence-id]')].map((mark) => mark.textContent)
  expect(marked).toEqual(['快走！', LETTER])
})

it('refuses beside the formal text, and draws again when that returns', () => {
  const review = openEditor('<p>灯</p>')
  const evidence = { id: 'e', chapterId: 'a', evidence: '灯', prefixText: '', suffixText: '' }
  review.setReviewFindings([aFinding()])
  review.show({ ...chapterDocument('a', '<p>灯</p>'), key: 'parallel:d' })
  expect(review.applyReviewReplacement('f')).toMatchObject({ error: '当前打开的是拆分稿，请先切回正文剧本再采纳' })
  expect([review.locateReviewEvidence(evidence), review.editor.view.dom.textContent]).toEqual(['inactive', '灯'])
  review.show(chapterDocument('a', '<p>灯</p>'))
  expect([review.locateReviewEvidence(evidence), review.editor.view.dom.textContent]).toEqual(['resolved', '灯火'])
})
