import { aChapter } from '@shared/testing/builders'
import { expect, it } from 'vitest'
import { findKnownChapters } from './known-chapters'

it('knows a chapter by its words, also when it was renamed or touched up, and takes no empty one for it', () => {
  const book = ['雨停的时候，林晚上了船。\n船夫没有抬头。\n嗯。', ''].map((content, at) => ({ id: `${at}`, content }))
  const texts = {
    same: '　　雨停的时候，林晚上了船。\n\n　　船夫没有抬头。\n嗯。',
    touchedUp: '雨停的时候，林晚上了船。\n船夫抬起头。',
    new: '天亮了，渡口没有人。\n嗯。',
    empty: '',
  }
  const imported = Object.entries(texts).map(([id, content]) => aChapter({ id, title: '第1章', content }))
  expect([...findKnownChapters(book, imported)]).toEqual(['same', 'touchedUp'])
})
