import { expect, test } from 'vitest'
import type { CardReference } from './card'
import { newCard } from './new-card'
import { withAnswer, withReferences } from './reference-marks'

const reference = (id: string, label: string, kind: CardReference['kind'] = 'image') => ({ kind, url: id, label })
const lin = reference('lin', '角色 · 林舟')
const winter = reference('winter', '角色外观 · 林舟 · 冬装')
const xu = reference('xu', '角色 · 许知意')
const dock = reference('dock', '场景 · 渡口')
const clip = reference('clip', '试拍', 'video')

test('a number in a prompt goes on meaning the same one, whatever becomes of the references', () => {
  const cases: [prompt: string, before: CardReference[], after: CardReference[], expected: string][] = [
    ['@图片1 把灯递给 @图片2', [lin, xu], [xu], '林舟 把灯递给 @图片1'],
    ['@图片1 把灯递给 @图片2', [lin, xu], [xu, winter], '@图片2 把灯递给 @图片1'],
    ['@图2 和图片3，第 @图片10 号船', [lin, xu, dock], [xu, dock], '@图1 和图片2，第 @图片10 号船'],
    ['@图片1：角色 · 林舟，@图片2：角色 · 许知意', [lin, xu], [xu], '角色 · 林舟，@图片1：角色 · 许知意'],
    ['按 @视频1 运镜\n衔接至视频1', [clip, lin], [lin], '按 试拍 运镜\n衔接至视频1'],
  ]
  for (const [prompt, references, after, expected] of cases) {
    const card = newCard('video', { prompt, references, promptBefore: prompt })
    expect(withReferences(card, after)).toMatchObject({ prompt: expected, promptBefore: expected, references: after })
  }
})

test('an improved prompt that comes late speaks of the references that the card has by then', () => {
  const prompt = '@图片1 递灯给 @图片2'
  const references = [lin, xu]
  const asked = newCard('video', { prompt, references, promptSent: prompt, promptOrder: { prompt, references } })
  const later = withReferences(asked, [xu])
  expect(later.promptSent).toBe(later.prompt)
  const answered = withAnswer(later, '雨夜，@图片1 把灯递给 @图片2。', [])
  expect(answered).toMatchObject({ prompt: '雨夜，林舟 把灯递给 @图片1。', promptBefore: '林舟 递灯给 @图片1' })
  expect(answered.promptOrder).toBeUndefined()
})
