import { openSeededWorkspace } from '@main/workspace/testing'
import type { PassagesAsked } from '@shared/ai/tasks/common'
import { aChapter, aCharacter, aPayload } from '@shared/testing/builders'
import { conflictCopyTitle } from '@shared/text/title-marks'
import { expect, test, vi } from 'vitest'
import { createContextEnrichment } from './enrichment'
import { passagesAbout } from './passages'

const TEXTS: [title: string, ...paragraphs: string[]][] = [
  ['空船', '七月的盐船进了港。', '没有人说话。'],
  ['秤匠', '沈砚抬起头。', '他瞎了左眼，少两根手指。', '七把秤递过去。'],
  [conflictCopyTitle('假死'), '沈砚死在江里。'],
  ['渡口', '老秤头换上官服，胸口有伤。', '远处，长歌没有回头。'],
  ['夜审', '沈砚少了一条腿。'],
]

async function start() {
  const chapters = TEXTS.map(([title, ...paragraphs], at) =>
    aChapter({ id: `c${at}`, title, content: paragraphs.map((text) => `<p>${text}</p>`).join('') }),
  )
  const characters = [
    aCharacter({ id: 'shen', name: '沈砚', tags: [{ id: 'a', label: '别名：老秤头' }] as never }),
    aCharacter({ id: 'seven', name: '七' }),
    aCharacter({ id: 'gu', name: '顾长歌' }),
  ]
  const { store } = await openSeededWorkspace(aPayload({ chapters, characters }))
  const db = await store.ensureWorkspaceDb()
  return (asked: PassagesAsked, quoted?: string) => passagesAbout(db, 'p1', asked, undefined, undefined, [], quoted)
}

test('passages tell of somebody by all his names, up to a place, and not what was deleted', async () => {
  const read = await start()
  const first = '【秤匠】沈砚抬起头。\n他瞎了左眼，少两根手指。\n七把秤递过去。'
  const second = `${first}\n【渡口】老秤头换上官服，胸口有伤。\n远处，长歌没有回头。`
  expect(read({ names: ['沈砚'] })).toBe(`${second}\n【夜审】沈砚少了一条腿。`)
  expect(read({ names: ['沈砚'], firstOnly: true })).toBe(second)
  expect(read({ names: ['沈砚'], until: 'c1' })).toBe(first)
  expect(read({ names: ['沈砚'], until: 'c1' }, '沈砚抬起头。 他瞎了左眼，少两根手指。')).toBe('【秤匠】七把秤递过去。')
  expect(read({ names: ['沈砚'], until: 'c0' })).toBe('')
  expect(read({ names: ['沈砚'], until: 'c1', chapterId: 'c1' })).toBe(first)
  expect(read({ names: [], chapterId: 'c0' })).toBe('【空船】七月的盐船进了港。\n没有人说话。')
  expect(read({ names: ['七'] })).toBe('【秤匠】七把秤递过去。')
  // What tells of both is told once.
  expect(read({ names: ['七', '沈砚'], until: 'c1' })).toBe(first)
  expect(read({ names: ['顾长歌'] })).toBe('【渡口】远处，长歌没有回头。')
  expect(read({ names: ['盐船', ' '] })).toBe('【空船】七月的盐船进了港。\n没有人说话。')
})

test('on a small line, too, a long paragraph that names somebody is told', async () => {
  const chapter = aChapter({ id: 'c', content: `<p>沈砚瞎了左眼。${'潮水漫过石阶。'.repeat(60)}</p>` })
  const { store } = await openSeededWorkspace(aPayload({ chapters: [chapter] }))
  const db = await store.ensureWorkspaceDb()
  expect(passagesAbout(db, 'p1', { names: ['沈砚'] }, 32_000)).toContain('瞎了左眼')
})

test('what the author tells his readers is no part of the story, though an epilogue is', async () => {
  const titles = ['第1章：空船', '第一卷完结感言', '第2章：夜审', '后记']
  const chapters = titles.map((title) => aChapter({ id: title, title, content: `<p>沈砚${title.slice(-2)}。</p>` }))
  const { store } = await openSeededWorkspace(aPayload({ chapters }))
  const db = await store.ensureWorkspaceDb()
  expect(passagesAbout(db, 'p1', { names: ['沈砚'] })).toBe(
    '【第1章：空船】沈砚空船。\n【第2章：夜审】沈砚夜审。\n【后记】沈砚后记。',
  )
})

const TOLD = '他瞎了左眼，少两根手指。“称几斤？”他抬起头。'
const NOTE = '（本作正文没有这句，与其他资料不符处不作数）'

test.each([
  [TOLD, '他瞎了左眼 少两根', ''],
  [TOLD, '他瞎了左眼……他抬起头。', ''],
  [TOLD, '他二十四岁，少两根手指。', NOTE],
  ['8-2 渡口 夜', '7-2 渡口 夜', ''],
  ['She wore a black coat. He was tired.', 'She wore a red coat.', NOTE],
])('of a book with %j, a request that quotes %j notes %j beside it', async (text, snippet, note) => {
  const { store } = await openSeededWorkspace(aPayload({ chapters: [aChapter({ content: `<p>${text}</p>` })] }))
  const quotes = [{ chapterTitle: '秤匠', snippet }]
  const context = { projectId: 'p1', characterSourceEvidence: quotes, evidence: quotes }
  await createContextEnrichment(store.ensureWorkspaceDb, vi.fn())(
    { task: 'character-appearance', context } as never,
    {} as never,
  )
  const told = [{ chapterTitle: '秤匠', snippet: `${snippet}${note}` }]
  expect(context).toMatchObject({ characterSourceEvidence: told, evidence: told })
})
