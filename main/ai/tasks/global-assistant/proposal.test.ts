import { aTaskRequest, startTestAi } from '@main/ai/testing'
import { expect, test } from 'vitest'
import { globalAssistantProposalHandler as handler } from './proposal'

const INPUT = {
  context: {},
  skills: [],
  capabilityPreamble: { system: '', user: '' },
  skillsBlock: '',
  knowledgeBlock: '',
}
const read = (reply: object) => handler.normalize(JSON.stringify(reply), INPUT)

test('incomplete items are left out before the caps apply, and named with what goes over them, and blank fields change nothing', () => {
  const eleven = Array.from({ length: 11 }, (_, index) => ({
    name: `${index}`,
    description: '人',
    title: `${index}`,
    summary: '事',
  }))
  const proposal = read({
    characterCreates: [{ name: '无简介' }, ...eleven],
    outlineCreates: eleven,
    characterUpdates: [
      { matchName: '甲', reason: '因', role: ' ', tags: [] },
      { matchName: '乙', reason: '因', role: '', tags: ['狠'] },
      { matchName: '丙', role: '反派' },
      { role: '无名' },
    ],
  })
  expect(proposal.characterCreates.map(({ name }) => name).join('')).toBe('012345')
  expect(proposal.omitted?.join(' ')).toBe('6 7 8 9 10 无简介')
  expect(proposal.outlineCreates).toHaveLength(11)
  expect(proposal.characterUpdates).toEqual([
    { matchName: '乙', reason: '因', tags: ['狠'] },
    { matchName: '丙', reason: '助手没有说明理由。', role: '反派' },
  ])
  expect(handler.validate(proposal)).toBe(true)
})

test('a constraint is locked and core unless it says otherwise, in whatever words', () => {
  const constraint = { title: '禁区', content: '不写穿越' }
  const { constraintCreates } = read({
    constraintCreates: [
      constraint,
      { ...constraint, weight: '参考', locked: '否' },
      { ...constraint, locked: 'false' },
      { ...constraint, locked: '不需要' },
      { ...constraint, locked: '不可更改' },
    ],
  })
  expect(constraintCreates.map(({ weight, locked }) => [weight, locked])).toEqual([
    ['core', true],
    ['supporting', false],
    ['core', false],
    ['core', false],
    ['core', true],
  ])
})

test('a proposal of blank notes is sent to repair', () => {
  const proposal = read({ notes: [' '] })
  expect([handler.validate(proposal), handler.describeValidationErrors?.(proposal)]).toEqual([
    false,
    ['写回提案为空。必须至少返回 1 条可落库提案或 notes。'],
  ])
})

test('who chooses between proposals after a question about them gets the one he means', () => {
  const recentMessages = [
    { role: 'assistant', content: `第一个：${'雨'.repeat(700)}\n第二个：烧船。` },
    { role: 'user', content: '债主是谁？' },
    { role: 'assistant', content: '沈舟。' },
  ]
  const { user } = handler.buildPrompt({ ...INPUT, context: { recentMessages, userPrompt: '第二个好，用它' } })
  expect(user).toContain('第二个：烧船。')
})

test('a long text that is taken in by parts is there whole for the next part', () => {
  const pasted = { role: 'user', content: `${'灯'.repeat(9000)}最后一盏。` }
  const part = [
    { role: 'assistant', content: '录'.repeat(2000) },
    { role: 'user', content: '继续' },
  ]
  const { user } = handler.buildPrompt({
    ...INPUT,
    context: { recentMessages: [pasted, ...part, part[0]!], userPrompt: '继续' },
  })
  expect(user).toContain('最后一盏。')
})

test('what waits to be accepted leaves a small line room for the answer', async () => {
  const waitingProposal = { outlineCreates: [{ title: '归航', summary: '雨'.repeat(30_000) }] }
  async function told(contextWindow: number) {
    const ai = startTestAi([handler], ['{"notes":["好"]}'])
    const settings = { model: 'm', writingRuntime: { protocol: 'responses', contextWindow } } as never
    await ai.startStream(aTaskRequest(handler.name, { context: { waitingProposal }, settings }))
    await ai.streamEnd()
    return ai.requests[0]?.user.match(/雨/g)?.length
  }
  expect(await told(32_000)).toBeLessThan(8000)
  expect(await told(64_000)).toBeGreaterThan(20_000)
})
