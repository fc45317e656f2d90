import { describe, expect, test } from 'vitest'
import {
  mergeGlobalAssistantProposals,
  normalizeGlobalAssistantProposal,
  replaceProposal,
  takeInProposal,
} from './proposals'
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
  test('the existing item wins, and an update of an outline replaces its creation', () => {
    const merged = mergeGlobalAssistantProposals(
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
      characterCreates: [{ description: '先' }, { name: '' }, {}],
      outlineCreates: [{ title: '第1集' }],
      outlineUpdates: [{ matchTitle: 'Episode 12' }],
      notes: ['注意'],
    })
  })

  test('titles that merely share the number of an episode are items of their own', () => {
    const titled = (...titles: string[]) => ({ outlineCreates: titles.map((title) => ({ title })) })
    const merged = mergeGlobalAssistantProposals(
      titled('第1集：开端', '第2集（上）', '第2集：（下）重逢'),
      titled('番外：第1集之后的庆功宴', '回顾第1集', '【第2集】（上）：重写'),
    )
    expect(merged).toMatchObject(
      titled('第1集：开端', '第2集（上）', '第2集：（下）重逢', '番外：第1集之后的庆功宴', '回顾第1集'),
    )
  })

  test('outlines that the user pasted stay as they are', () => {
    const pasted = {
      summary: '已按用户原文保留 2 条分集集纲',
      outlineCreates: [{ title: '第1集' }, { title: '第1集下' }],
    }
    const produced = {
      summary: '补充了人物',
      outlineCreates: [{ title: '第2集' }],
      outlineUpdates: [{ matchTitle: '第1集' }],
      characterUpdates: [{ matchName: '林晚' }],
    }
    expect(mergeGlobalAssistantProposals(pasted, produced)).toMatchObject({
      outlineCreates: pasted.outlineCreates,
      outlineUpdates: [],
      characterUpdates: produced.characterUpdates,
    })
  })

  test('a late proposal replaces the one that it was asked in place of, and not what came meanwhile', () => {
    const replaced = normalizeGlobalAssistantProposal({ characterCreates: [{ name: '旧人' }], notes: ['旧'] })
    const made = normalizeGlobalAssistantProposal({ summary: '新', characterCreates: [{ name: '林晚' }] })
    const now = takeInProposal(replaced, { summary: '又', worldviewCreates: [{ title: '潮汐' }] })
    expect(replaceProposal(made, replaced, replaced)).toBe(made)
    const kept = { characterCreates: [{ name: '林晚' }], worldviewCreates: [{ title: '潮汐' }], notes: [] }
    expect(replaceProposal(made, replaced, now)).toMatchObject({ summary: '新', ...kept })
  })

  test('a later turn corrects what waits, and two calls for one record are one item', () => {
    const waiting = {
      characterUpdates: [
        { matchName: '林晚', description: '会水', role: '女主' },
        { matchName: '周衡', role: '反派' },
      ],
      constraintCreates: [{ title: '第3集前不露面', content: '甲', locked: true }],
    }
    const produced = {
      characterUpdates: [
        { matchName: '林晚', description: '不会水' },
        { matchName: '船夫', role: '证人' },
        { matchName: '船夫', tags: ['哑'] },
      ],
      constraintCreates: [{ title: '第3集必须落水', content: '乙', locked: false }],
    }
    expect(takeInProposal(waiting, produced)).toMatchObject({
      characterUpdates: [
        { matchName: '林晚', description: '不会水', role: '女主' },
        { matchName: '周衡', role: '反派' },
        { matchName: '船夫', role: '证人', tags: ['哑'] },
      ],
      constraintCreates: [...waiting.constraintCreates, ...produced.constraintCreates],
    })
    const pasted = { summary: '已按用户原文保留 1 条分集集纲', outlineCreates: [{ title: '第1集', summary: '原文' }] }
    expect(takeInProposal(pasted, { outlineCreates: [{ title: '第1集', summary: '改写' }] })).toMatchObject(pasted)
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
    expect(mergeGlobalAssistantProposals(null, { summary: '好的' })).toBeNull()
  })
})
