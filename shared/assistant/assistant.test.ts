import { MEANT_ALONE, NAMED_CAST } from '@shared/testing/named-cast'
import { describe, expect, test } from 'vitest'
import { findNamed } from './named-records'
import { normalizeGlobalAssistantProposal, takeInProposal, withoutRequest } from './proposals'
import { cloneGlobalAssistantSessions } from './sessions'

const messages = [
  { id: 'm1', role: 'assistant', content: '你好', toolCalls: [{ toolUseId: 't' }] },
  { id: 'm2', role: 'user', content: ' 帮我\n整理人物 ' },
]

describe('sessions', () => {
  test('the single chat of older data becomes the one active session', () => {
    const state = cloneGlobalAssistantSessions(undefined, messages, 'gone')
    expect(state.globalAssistantSessions).toMatchObject([
      { id: state.activeGlobalAssistantSessionId, title: '帮我 整理人物', modelPinned: false, proposal: null },
    ])
    expect(state.messages).toEqual(messages)
  })

  test('stored sessions come out in one shape, at every pass', () => {
    const stored = [
      { title: ' ', model: ' ', proposal: 'none', messages: 3 },
      null,
      {
        id: 's2',
        model: ' m ',
        messages,
        proposal: { summary: ' 摘要 ', notes: 1 },
        createdAt: '2026-01-02',
        extra: 1,
      },
      {},
    ]
    const once = cloneGlobalAssistantSessions(stored, [], 's2')
    const sessions = once.globalAssistantSessions
    expect(sessions).toMatchObject([
      { title: '新对话', modelPinned: false, proposal: null, messages: [] },
      {
        model: 'm',
        modelPinned: true,
        proposal: { summary: '摘要', notes: [], outlineUpdates: [] },
        updatedAt: '2026-01-02T00:00:00.000Z',
        extra: 1,
      },
      {},
    ])
    expect(sessions[0]).not.toHaveProperty('model')
    expect(new Set(sessions.map((session) => session.id)).size).toBe(3)
    expect(once.messages).toBe(sessions[1]?.messages)
    expect(JSON.stringify(cloneGlobalAssistantSessions(sessions, once.messages, 's2'))).toBe(JSON.stringify(once))
  })
})

describe('merging proposals', () => {
  test('a later word on an item stands, and an update of an outline replaces its creation', () => {
    const merged = takeInProposal(
      {
        summary: '旧',
        characterCreates: [{ name: 'Amy', description: '先' }, { name: '' }],
        outlineCreates: [{ title: '第十二集：重逢' }, { title: '第1集' }],
        notes: ['注意', ' '],
      },
      {
        characterCreates: [{ name: ' amy ', description: '后' }, {}],
        outlineCreates: [{ title: '第 １ 集：开端' }],
        outlineUpdates: [{ matchTitle: 'Episode 12' }],
        notes: ['注意'],
      },
    )
    expect(merged).toMatchObject({
      summary: '旧',
      characterCreates: [{ description: '后' }, { name: '' }, {}],
      outlineCreates: [{ title: '第 １ 集：开端' }],
      outlineUpdates: [{ matchTitle: 'Episode 12' }],
      notes: ['注意'],
    })
  })

  test('titles that merely share the number of an episode are items of their own', () => {
    const titled = (...titles: string[]) => ({ outlineCreates: titles.map((title) => ({ title })) })
    const merged = takeInProposal(
      titled('第1集：开端', '第2集（上）', '第2集：（下）重逢'),
      titled('番外：第1集之后的庆功宴', '回顾第1集', '【第2集】（上）：重写'),
    )
    expect(merged).toMatchObject(
      titled('第1集：开端', '【第2集】（上）：重写', '第2集：（下）重逢', '番外：第1集之后的庆功宴', '回顾第1集'),
    )
  })

  test('no model changes an outline that the user pasted, and a later paste does', () => {
    const pasted = {
      summary: '已按用户原文保留 2 条分集集纲',
      outlineCreates: [{ title: '第1集', summary: '原文' }, { title: '第1集下' }],
    }
    const produced = {
      outlineCreates: [{ title: '第1集', summary: '改写' }, { title: '第2集' }],
      outlineUpdates: [{ matchTitle: '第1集下' }],
      characterUpdates: [{ matchName: '林晚' }],
    }
    const waiting = takeInProposal(pasted, produced)
    expect(waiting).toMatchObject({
      outlineCreates: [...pasted.outlineCreates, { title: '第2集' }],
      outlineUpdates: [],
      characterUpdates: produced.characterUpdates,
    })
    const again = {
      outlineCreates: [
        { title: '第2集', summary: '二稿', isPasted: true, requestId: 'b' },
        { title: '第3集', isPasted: true, requestId: 'b' },
      ],
      outlineUpdates: [{ matchTitle: '第1集', summary: '二稿', isPasted: true, requestId: 'b' }],
    }
    expect(takeInProposal(waiting, again)).toMatchObject({
      outlineCreates: [{ title: '第1集下' }, { title: '第2集', summary: '二稿' }, { title: '第3集' }],
      outlineUpdates: [{ matchTitle: '第1集', summary: '二稿' }],
    })
  })

  test('two new entries of one title and different types stay two, and a later word corrects a type', () => {
    const entries = (...types: string[]) => ({
      worldviewCreates: types.map((type) => ({ title: '灯塔', type, content: `${type}的灯塔` })),
    })
    const both = takeInProposal(null, entries('地理', '组织'))
    expect(both).toMatchObject(entries('地理', '组织'))
    expect(takeInProposal(both, entries('组织'))).toMatchObject(entries('地理', '组织'))
    expect(takeInProposal(entries('地理'), entries('组织'))).toMatchObject(entries('组织'))
  })

  test('asking anew drops only what the same request has made', () => {
    const first = { worldviewCreates: [{ title: '潮汐', requestId: 'a' }], notes: ['甲'] }
    const second = { summary: '乙', characterCreates: [{ name: '林晚', requestId: 'b' }], omitted: ['沈舟', '林晚'] }
    const waiting = takeInProposal(first, second)!
    expect(waiting).toMatchObject({ ...first, ...second, omitted: ['沈舟'] })
    expect(withoutRequest(waiting, 'b')).toMatchObject({ ...first, characterCreates: [] })
    expect(withoutRequest(normalizeGlobalAssistantProposal(first)!, 'a')).toBeNull()
  })

  test('a later turn corrects what waits, and two calls for one record are one item', () => {
    const waiting = {
      characterUpdates: [
        { matchName: '林晚', description: '会水', role: '女主', known: { a: { description: '旧', role: '配角' } } },
        { matchName: '周衡', role: '反派' },
      ],
      constraintCreates: [{ title: '第3集前不露面', content: '甲', locked: true }],
    }
    const produced = {
      characterUpdates: [
        { matchName: '林晚', description: '不会水', known: { a: { description: '新' } } },
        { matchName: '船夫', role: '证人' },
        { matchName: '船夫', tags: ['哑'] },
      ],
      constraintCreates: [{ title: '第3集必须落水', content: '乙', locked: false }],
    }
    expect(takeInProposal(waiting, produced)).toMatchObject({
      characterUpdates: [
        {
          ...waiting.characterUpdates[0],
          description: '不会水',
          known: { a: { description: '新', role: '配角' } },
        },
        { matchName: '周衡', role: '反派' },
        { matchName: '船夫', role: '证人', tags: ['哑'] },
      ],
      constraintCreates: [...waiting.constraintCreates, ...produced.constraintCreates],
    })
    const pasted = { summary: '已按用户原文保留 1 条分集集纲', outlineCreates: [{ title: '第1集', summary: '原文' }] }
    expect(takeInProposal(pasted, { outlineCreates: [{ title: '第1集', summary: '改写' }] })).toMatchObject(pasted)
  })

  test('a new item that still waits can be renamed and corrected', () => {
    const waiting = {
      characterCreates: [{ name: '老秦', description: '守塔人' }],
      outlineCreates: [
        { title: '第4章：第二桌饭', summary: '多了一双筷子' },
        { title: '第5章：灯亮', volume: '第一卷', summary: '灯亮了一夜' },
      ],
    }
    const produced = {
      characterUpdates: [{ matchName: '老秦', description: '守塔人，右耳听不见', reason: '补充', known: {} }],
      outlineUpdates: [{ matchTitle: '第5章：灯亮', title: '第5章：海底的村子', reason: '改名', known: {} }],
    }
    expect(takeInProposal(waiting, produced)).toMatchObject({
      characterCreates: [{ name: '老秦', description: '守塔人，右耳听不见' }],
      characterUpdates: [],
      outlineCreates: [waiting.outlineCreates[0], { ...waiting.outlineCreates[1], title: '第5章：海底的村子' }],
      outlineUpdates: [],
    })
  })

  test('volumes may have items of one title, and an episode is one in the whole drama', () => {
    const epilogue = (volume: string) => ({ title: '尾声', volume, summary: volume })
    const waiting = {
      outlineCreates: [epilogue('第一卷')],
      outlineUpdates: [{ matchTitle: '尾声', summary: '灯灭了' }],
    }
    const produced = { outlineCreates: [epilogue('第二卷'), epilogue('第三卷')] }
    expect(takeInProposal(waiting, produced)).toMatchObject({
      outlineCreates: [...waiting.outlineCreates, ...produced.outlineCreates],
      outlineUpdates: waiting.outlineUpdates,
    })
    const corrected = takeInProposal(
      { outlineCreates: [epilogue('第2卷')] },
      { outlineCreates: [{ title: '尾声', summary: '改' }] },
    )
    expect(corrected?.outlineCreates).toEqual([{ ...epilogue('第2卷'), summary: '改' }])
    const episodes = ['第一组', '第二组'].map((volume) => ({ title: '第3集', volume }))
    expect(takeInProposal(null, { outlineCreates: episodes })?.outlineCreates).toEqual([episodes[1]])
  })

  test('a summary alone proposes nothing', () => {
    expect(takeInProposal(null, { summary: '好的' })).toBeNull()
  })
})

// It knows no looks.
test.each(MEANT_ALONE.filter(([, name]) => name !== '林晚-婚纱'))(
  'a proposal for the %s %s means %s',
  (kind, name, meant) => {
    const entries = NAMED_CAST[kind].map((asset) => ({
      ...asset,
      title: asset.name,
      aliases: kind === 'character' ? ('aliases' in asset ? asset.aliases : []) : undefined,
    }))
    expect(findNamed(entries, name).map(({ id }) => id)).toEqual(meant ? [meant] : [])
  },
)

test.each([
  ['林晚', '林晚（女主）'],
  ['小晚', '林晚（女主）'],
  ['葉青（船夫）', '叶青'],
  ['沈舟', undefined],
  ['沈舟（老年）', '沈舟（老年）'],
  ['师父', undefined],
])('%s is %s', (name, expected) => {
  const names = ['林晚的母亲', '林晚（女主）', '叶青', '沈舟（少年）', '沈舟（老年）', '师父（青云子）']
  const people = names.map((title) => ({ title, aliases: title === '林晚（女主）' ? ['小晚'] : [] }))
  expect(findNamed(people, name).map(({ title }) => title)).toEqual(expected ? [expected] : [])
  expect(findNamed([{ title: '灯会（民间）' }], '灯会')).toEqual([])
})
