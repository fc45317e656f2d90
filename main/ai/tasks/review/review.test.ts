import { WRITING_LINES } from '@local-cloud/routes/models'
import { startModelClient } from '@main/ai/model/testing'
import { aTaskRequest, startTestAi } from '@main/ai/testing'
import { buildPromptInput } from '@main/skills/prompt-input'
import type { AiTaskContext } from '@shared/ai/types'
import { describe, expect, it } from 'vitest'
import { describeEpisodeAuditErrors, normalizeEpisodeAudit } from './audit-reply'
import { reviewHandlers } from './handlers'
import { shortDramaAuditHandler } from './short-drama-audit'
import { shortDramaRepairHandler } from './short-drama-repair'

const SCRIPT = '1-1 日 内 祠堂\n人物：林晚\n△ 林晚把欠条拍在供桌上。\n林晚（冷着脸）：今天把账算清。'
const issue = (severity: string, hint = '补一个动作') => ({ severity, category: 'hook', ref: '1-1', hint })
const read = (audit: unknown) => normalizeEpisodeAudit(JSON.stringify({ audit }))

describe('the audit of an episode', () => {
  it.each([
    [{ pass: 'TRUE', issues: [] }, true, 'pass'],
    [{ pass: true, qualityStatus: 'fail' }, false, 'fail'],
    [{ pass: true, qualityStatus: 'pass', issues: [issue('critical')] }, true, 'pass'],
    [{ issues: Array(3).fill(issue('warning')) }, false, 'needs-revision'],
    [{ issues: [issue('warning'), issue('警告'), issue('Critical')] }, false, 'fail'],
    [{ pass: false, issues: [] }, false, 'needs-revision'],
    [{ pass: '不合格', qualityStatus: 'Fail', issues: [] }, false, 'fail'],
    ['没有问题', false, 'fail'],
  ])('takes the verdict as given, and else from the issues (%#)', (audit, pass, qualityStatus) => {
    expect(read(audit).audit).toMatchObject({ pass, qualityStatus })
  })

  it('reads an audit that lacks its wrapper', () => {
    expect(normalizeEpisodeAudit('{"pass":true,"issues":[]}').audit.qualityStatus).toBe('pass')
  })

  it('holds scores in their range and drops those that are no number', () => {
    const dimensionScores = [7.6, 12, -3, '好'].map((score) => ({ dimension: '节奏', score }))
    expect(read({ dimensionScores }).audit.dimensionScores?.map(({ score }) => score)).toEqual([8, 10, 0])
  })

  it('tells the repair pass what is wrong', () => {
    expect(describeEpisodeAuditErrors(read({ wordCount: -5, issues: [issue('hint', ' ')] }))).toEqual([
      'audit.wordCount 必须是大于等于 0 的数字',
      'audit.issues[0].hint 不能为空',
    ])
  })

  it('judges by the first profile that the context names', () => {
    const context = {
      genreQualityProfileId: '',
      genreProfileId: 'court_palace',
      projectGenre: '种田',
      draftText: SCRIPT,
    }
    const input = buildPromptInput(
      aTaskRequest('short-drama-audit', { context }),
      [],
      undefined,
      shortDramaAuditHandler,
    )
    const { user } = shortDramaAuditHandler.buildPrompt(input)
    expect(user).toMatch(/题材标准：.+（court_palace）\n观众承诺：/)
    expect(user).toContain(SCRIPT)
  })

  const DEEPSEEK_RESPONSES = 'openai-compatible:cloud-responses::deepseek-v4-flash'
  const sampling = { temperature: 0.7, top_p: 0.9 }

  // An audit brings neither a schema nor an effort: only DeepSeek is told to think, and no line is switched.
  it.each([
    [WRITING_LINES.deepSeek, 'messages', { ...sampling, reasoning_effort: 'max', thinking: { type: 'enabled' } }],
    [DEEPSEEK_RESPONSES, 'input', { ...sampling, reasoning: { effort: 'max' } }],
    [WRITING_LINES.solChat, 'messages', sampling],
    [WRITING_LINES.solResponses, 'input', sampling],
  ])('speaks to %s in its own form, and reads the sample answer', async (line, promptMember, expected) => {
    const { cloud, model, sentBodies } = await startModelClient()
    cloud.models.llm.push({ value: DEEPSEEK_RESPONSES, label: 'DeepSeek', writing: { protocol: 'responses' } })
    const ai = startTestAi(reviewHandlers, [], { model })
    const settings = { model: line, modelSelectionMode: 'manual', temperature: 0.7, topP: 0.9 } as const

    await ai.startStream(aTaskRequest('short-drama-audit', { settings, context: { chapterContent: SCRIPT } }))

    expect(await ai.streamEnd()).toMatchObject({
      type: 'done',
      result: { audit: { pass: true, conflictType: 'none', issues: [{ severity: 'hint' }] } },
    })
    const [{ [promptMember]: prompt, stream, stream_options, store, ...options } = {}, ...further] = sentBodies()
    expect(JSON.stringify(prompt)).toContain('今天把账算清')
    expect(options).toEqual({ model: line, ...expected })
    expect(further).toEqual([])
  })
})

describe('the repair of an episode', () => {
  async function repair(context: AiTaskContext, reply: string) {
    const ai = startTestAi(reviewHandlers, [reply, '{"content":"不是剧本"}'])
    await ai.startStream(aTaskRequest(shortDramaRepairHandler.name, { context }))
    return { end: await ai.streamEnd(), requests: ai.requests }
  }

  it('names what to mend, and takes the script without fence and preview', async () => {
    const context = {
      chapterContent: '字'.repeat(4001),
      auditIssues: [issue('critical'), issue('hint', '')],
      workflowDocuments: [{ key: 'task_plan', content: '账本在案' }],
    }
    const { end, requests } = await repair(context, `\`\`\`\n${SCRIPT}\n\n【下集预告】\n族长到了。\n\`\`\``)
    expect(end).toMatchObject({ type: 'done', content: SCRIPT })
    expect(requests[0]?.maxTokens).toBe(10_000)
    expect(requests[0]?.user).toContain(
      '案\n\n质量审计发现的问题：\n[critical] hook：1-1（修复要求：补一个动作）\n[hint] hook：1-1\n\n确定性质检报告：\n{}',
    )
  })

  it('asks for no JSON in the place of a missing script', async () => {
    const { end, requests } = await repair({ chapterContent: '字'.repeat(4000) }, '【下集预告】\n族长到了。')
    expect(end).toMatchObject({ result: { content: '' } })
    expect(requests).toMatchObject([{ maxTokens: 7000 }])
  })
})
