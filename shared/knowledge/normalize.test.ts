import { expect, it, onTestFinished, vi } from 'vitest'
import { normalizeKnowledgeDocuments, normalizeStoredKnowledgeDocuments } from './documents'
import { normalizeReferenceWorks } from './reference-works'

it('brings knowledge documents into shape; only the host drops drafts and unknown members', () => {
  const messy = [
    {
      id: 'k',
      own: 1,
      sourceType: 'x',
      metadata: { projectId: ' p1 ' },
      keywords: ['', ...Array(25).fill('词')],
      createdAt: 'T',
    },
    { content: '草稿' },
  ]
  const shaped = {
    projectId: 'p1',
    title: '未命名知识文档',
    sourceType: 'reference-chunk',
    keywords: Array(20).fill('词'),
    metadata: { projectId: 'p1' },
    updatedAt: 'T',
  }
  const inPage = normalizeKnowledgeDocuments(messy)
  expect(inPage).toMatchObject([{ ...shaped, own: 1 }, { content: '草稿' }])
  expect(inPage[1]?.metadata).toEqual({})
  expect(normalizeKnowledgeDocuments(inPage)).toEqual(inPage)
  const stored = normalizeStoredKnowledgeDocuments(messy)
  expect(stored).toMatchObject([shaped])
  expect(stored[0]).not.toHaveProperty('own')
})

it('brings reference works and their analyses into shape', () => {
  const analysis = { fileType: 'epub', styleRules: [...'12345678'], chapterCount: '3', stray: 1 }
  const works = normalizeReferenceWorks([{ fileName: ' 书.epub ', analysis }, { analysis: 'x' }])
  expect(works[0]).toMatchObject({
    title: '未命名参考作品',
    analysis: { fileName: '书.epub', fileType: 'txt', styleRules: [...'123456'], chapterCount: 0 },
  })
  expect(works[0]?.analysis).not.toHaveProperty('stray')
  expect(works[1]).not.toHaveProperty('analysis')
  expect(normalizeReferenceWorks(works)).toStrictEqual(works)
})

it('gives undated documents of one list one time, so that a tick of the clock cannot reorder them', () => {
  let ticks = 0
  const clock = vi.spyOn(Date.prototype, 'toISOString').mockImplementation(() => `tick ${ticks++}`)
  onTestFinished(() => clock.mockRestore())
  for (const normalize of [normalizeKnowledgeDocuments, normalizeStoredKnowledgeDocuments]) {
    const [first, second] = normalize([{ id: 'a' }, { id: 'b' }])
    expect(first?.createdAt).toBe(second?.createdAt)
  }
})
