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

it('takes no new chapter for one that has a single common line so far', () => {
  const scene = '雨停的时候，林晚上了船，船夫没有抬头。\n江面上只剩一层薄薄的雾气。\n'
  const imported = ['第二天早上，她数了数铜钱，还差三文。', '门锁换过了，院子里没有人。\n未完待续'].map((end, at) =>
    aChapter({ id: `n${at}`, content: `${scene.replaceAll(/[雨船雾]/g, `${at}`).repeat(5)}${end}` }),
  )
  for (const content of ['第二天早上', '未完待续'])
    expect(findKnownChapters([{ id: 'begun', content }], imported).size).toBe(0)
})
