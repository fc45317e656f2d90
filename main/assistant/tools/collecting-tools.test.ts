import type { AgentTool, AgentToolCall } from '@shared/ai/tools'
import { createEmptySettingProposalDraft } from '@shared/assistant/proposals'
import type { KnowledgeDocumentDraft } from '@shared/knowledge/types'
import type { UnknownRecord } from '@shared/values'
import { expect, test } from 'vitest'
import { createKnowledgeTools, mergeAgentToolReferenceKnowledge } from './knowledge-tools'
import { createSettingProposalTools } from './proposal-tools'

async function call(tools: AgentTool[], name: string, args: UnknownRecord): Promise<string> {
  const { content, isError } = await tools
    .find(({ definition }) => definition.name === name)!
    .handler(args, { projectId: 'p1' })
  return isError ? `拒绝：${content}` : content
}

test('a document is checked, cut and counted', async () => {
  const documents: KnowledgeDocumentDraft[] = []
  const collectDocument = (document: KnowledgeDocumentDraft) => documents.push(document)
  const tools = createKnowledgeTools({
    collectDocument,
    defaultSourceLabel: '雾港',
    maxContentChars: 4,
    maxDocuments: 1,
  })
  const save = (args: UnknownRecord) =>
    call(tools, 'knowledge_save_document', { title: '小传', content: '生在雾港船上', ...args })
  expect(await save({ sourceType: 'video-analysis' })).toMatch(/^拒绝：参数 sourceType 非法：video-analysis。/)
  expect(await save({ sourceType: 'canon-fact', content: '（同上，略）' })).toMatch(/^拒绝：content 没有写出内容/)
  expect(await save({ sourceType: 'canon-fact', summary: ' ' })).toMatch(
    /^已落库第 1 份知识文档：小传（canon-fact，4 字，超长已截断）。\n这是供检索的笔记，.*开书资料/,
  )
  expect(await save({ title: '' })).toMatch(/^拒绝：已达本次任务的落库上限 1 份/)
  expect(documents).toMatchObject([{ content: '生在雾港', summary: '生在雾港船上', metadata: { sourceTitle: '雾港' } }])
})

test('a reference file counts once, and only when the model itself has read it', () => {
  const read = (file: string, status: AgentToolCall['status'] = 'ok') => ({
    tool: 'skill_read_reference',
    args: { skill_id: 's', file },
    status,
    durationMs: 1,
  })
  const mounted = mergeAgentToolReferenceKnowledge([], [read('a.md')]).map((item) => ({
    ...item,
    documentId: 'skill-reference:s:a.md',
  }))
  const merged = mergeAgentToolReferenceKnowledge(mounted, [
    read('a.md'),
    read('b.md'),
    read('b.md'),
    read('c.md', 'error'),
  ])
  expect(merged.map(({ documentId }) => documentId)).toEqual(['skill-tool-reference:s:b.md', 'skill-reference:s:a.md'])
})

test.each<[string, UnknownRecord, string | object]>([
  [
    'propose_constraint',
    { title: '甲', content: '乙', weight: 'x', locked: 'false' },
    {
      constraintCreates: [
        { title: '甲', content: '乙', scope: 'project', weight: 'core', locked: false, reason: '', keywords: [] },
      ],
    },
  ],
  ['propose_worldview', { match_title: '甲', type: '地理', title: '甲', content: '乙' }, '更新世界观需要提供 reason'],
  [
    'propose_character',
    { match_name: '甲', reason: '因', tags: [] },
    '更新角色需至少提供 name / role / description / tags 之一',
  ],
  [
    'propose_character',
    { match_name: '甲', reason: '因', role: '', description: '乙' },
    { characterUpdates: [{ matchName: '甲', reason: '因', description: '乙' }] },
  ],
  [
    'propose_character',
    { 姓名: '甲', description: ['乙', '丙'], tags: '丁、戊' },
    { characterCreates: [{ name: '甲', role: '', description: '乙\n丙', tags: ['丁', '戊'] }] },
  ],
  ['propose_character_delete', { match_name: '甲' }, '删除角色需要提供 reason'],
  [
    'propose_outline',
    { match_title: '甲', reason: '因' },
    '更新大纲需至少提供 title / word_target / conflict / summary 之一',
  ],
  [
    'propose_outline',
    { title: '甲', summary: '乙', word_target: 3000 },
    { outlineCreates: [{ title: '甲', wordTarget: '3000', conflict: '', summary: '乙' }] },
  ],
  [
    'propose_outline',
    { title: '甲', summary: '乙', volume: 31 },
    { outlineCreates: [{ title: '甲', volume: '31', wordTarget: '', conflict: '', summary: '乙' }] },
  ],
  [
    'propose_outline',
    { match_title: '尾声', volume: '第二卷', reason: '因', summary: '乙' },
    { outlineUpdates: [{ matchTitle: '尾声', matchVolume: '第二卷', reason: '因', summary: '乙' }] },
  ],
  ['propose_organization', { name: '甲', type: '宗门' }, '新增组织需要 name、type 和 description'],
])('%s with %j', async (name, args, outcome) => {
  const draft = createEmptySettingProposalDraft()
  const answer = await call(createSettingProposalTools(draft), name, args)
  if (typeof outcome === 'string') expect(answer).toBe(`拒绝：${outcome}`)
  expect(draft).toEqual({ ...createEmptySettingProposalDraft(), ...(typeof outcome === 'object' && outcome) })
})

test('a full list refuses more, and leaves room for other kinds', async () => {
  const tools = createSettingProposalTools(createEmptySettingProposalDraft())
  const propose = () => call(tools, 'propose_constraint', { title: '甲', content: '乙' })
  for (let count = 0; count < 12; count++) await propose()
  expect(await propose()).toBe('拒绝：该类提案本次已达上限 12 条。请精简后再提。')
  expect(await call(tools, 'propose_character', { name: '甲', description: '乙' })).toContain('新增角色「甲」')
})
