import type { PickedSkill } from '@shared/skills/types'
import { expect, it } from 'vitest'
import { aTaskRequest } from '../testing'
import { createDocumentCollector, mergeSkillReferenceKnowledge } from './run-record'

const aPickedSkill = (members: Pick<PickedSkill, 'id' | 'content'> & Partial<PickedSkill>): PickedSkill => ({
  name: members.id,
  referenceContents: [],
  availableReferenceCount: 0,
  linkedReferenceCount: 0,
  score: 0,
  scoreBreakdown: { total: 0, task: 0, stage: 0, trigger: 0, narrative: 0, length: 0, priority: 0 },
  ...members,
})

it("lists a run's skills and context blocks once each, and never a skill's text", () => {
  const skills = [
    aPickedSkill({ id: 'a', content: '---\nname: a\n---\n秘方' }),
    aPickedSkill({
      id: 'b',
      content: '---\nname: b\n---\n',
      referenceContents: [{ file: 'rules.md', content: '秘方' }],
    }),
  ]
  const context = {
    storyStateBlock: `### 状态\n${'长'.repeat(400)}`,
    semanticSegmentsBlock: ' ',
    knowledgeDocuments: [{ id: 'k1', title: '不写死人', summary: '主角不死' }, { title: '空' }],
    projectConstraints: [{ title: '不是文本' }],
  }
  const items = mergeSkillReferenceKnowledge(mergeSkillReferenceKnowledge([], skills, context), skills, context)
  expect(items.map(({ documentId }) => documentId)).toEqual([
    'skill:a:body',
    'skill-reference:b:rules.md',
    'prompt-context:story-state',
    'prompt-context:project-constraint:k1',
  ])
  expect(items[2]?.snippet).toMatch(/^### 状态 长{313}…$/)
  expect(JSON.stringify(items)).not.toContain('秘方')
})

it('ties the documents that an agent saves to its run', () => {
  const context = { referenceWorkId: 'w9', sourceTitle: '长夜行', deconstructionPass: 'chunk-pass' }
  const { documents, collectDocument } = createDocumentCollector(aTaskRequest('reference-deconstruct', { context }))
  const document = { title: '角色：李三', sourceType: 'reference-contract', content: '正文' } as const
  collectDocument(document)
  collectDocument({ ...document, sourceLabel: '自拟', metadata: { documentKey: 'own', projectId: 'p2' } })
  collectDocument({ ...document, sourceType: 'canon-fact', sourceLabel: 'global-constraint' })
  const origin = { ...context, projectId: 'p1' }
  expect(documents).toMatchObject([
    {
      projectId: 'p1',
      sourceLabel: '长夜行',
      metadata: { ...origin, documentKey: 'agent::p1::w9::reference-deconstruct::角色：李三' },
    },
    { sourceLabel: '自拟', metadata: { ...origin, documentKey: 'own' } },
    { sourceLabel: 'agent' },
  ])
  expect(new Set(documents.map(({ id }) => id)).size).toBe(3)

  const ofChapter = createDocumentCollector(aTaskRequest('chapter-assistant', { context: { chapterId: 'c2' } }))
  ofChapter.collectDocument({ ...document, title: '章节摘要' })
  expect(ofChapter.documents[0]?.metadata?.documentKey).toMatch(/::章节摘要::c2$/)
})
