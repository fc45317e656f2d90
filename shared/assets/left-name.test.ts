import { aChapter, anOutlineItem, aParallelDocument } from '@shared/testing/builders'
import { expect, it } from 'vitest'
import { nameLeftInText } from './left-name'

const quoting = (snippet: string) => [{ chapterTitle: '夜渡', snippet }]
const held = { id: 'zhang', name: '老张', evidence: quoting('老 张撑开了船。') }

const HAND_MADE = { id: 'zhang', name: '沈舟', evidence: [] }
const book = {
  chapters: [aChapter({ content: '<p>沈舟（冷笑）：渡口要拆了。</p><p>林晚秋上了船。</p>' })],
  outlineItems: [anOutlineItem({ summary: '陆沉拦住邮车。' })],
  chapterParallelDocuments: [aParallelDocument({ content: '<p>人物：沈老板</p>' })],
}

it.each([
  ['a name that the text uses', held, '张建国', '老张'],
  ['a name that only a chapter has', HAND_MADE, '陆沉', '沈舟'],
  ['a name that only the outline has', { ...HAND_MADE, name: '陆沉' }, '沈舟', '陆沉'],
  ['a name that is only part of the new one', { ...HAND_MADE, name: '林晚' }, '林晚秋', ''],
  ['a name that no quote has', { ...held, evidence: quoting('船家撑开了船。') }, '张建国', ''],
  ['a name that somebody else bears', { ...held, name: '船工', evidence: quoting('船工走了。') }, '张建国', ''],
  ['a name that only a storyboard has', { ...held, name: '沈老板' }, '张建国', '沈老板'],
  ['a single character', { ...held, name: '张' }, '张建国', ''],
  ['the same name', held, ' 老张 ', ''],
])('%s', (_, asset, newName, expected) => {
  const others = [
    { id: 'zhang', name: asset.name },
    { id: 'li', name: '船工' },
  ]
  expect(nameLeftInText(asset, newName, others, book)).toBe(expected)
})
