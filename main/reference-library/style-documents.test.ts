import { extractReferenceNovelContextFromText } from '@main/transfer/analysis/reference-context'
import type { ReferenceChunkAnalysis } from '@shared/ai/tasks/reference'
import type { ReferenceWorkAnalysis } from '@shared/knowledge/types'
import { expect, it } from 'vitest'
import { buildImportedReferenceKnowledgeDocuments, formatReferenceChunkSummaries } from './style-documents'

const shown = {
  overview: '冷峻',
  sentenceStyle: '短句',
  dialogueRatio: '三成',
  pacingControl: '快',
  emotionExpression: '落在手上',
}
const analysis: ReferenceWorkAnalysis = {
  ...shown,
  narrativePerspective: '贴身第三人称',
  styleRules: ['对峙时只写手'],
  plotOutline: '失账、追账、平账',
  reusableStylePrompt: '先写动作。',
  avoidRules: [],
}
const result: ReferenceChunkAnalysis = {
  ...shown,
  plotFunction: '埋线',
  hookDesign: '',
  informationRelease: '晚给',
  characterShift: '上风易手',
  tensionCurve: '平推',
  styleRules: ['对峙时只写手'],
}

const chapter = (n: number) => `第${n}章 渡口\n${'沈砚收起账本，往渡口走。'.repeat(400)}\n`
const source = { fileName: '夜渡.txt', fileType: 'txt' as const }
const context = await extractReferenceNovelContextFromText([1, 2, 3, 4, 5].map(chapter).join(''), source)

it('files a document for the work and for every chunk, analysed or not', () => {
  const build = (title: string, owner?: object) =>
    buildImportedReferenceKnowledgeDocuments(title, context, analysis, [{ result }], '2031-01-01T00:00:00.000Z', owner)
  const [summary, first, second] = build('夜渡', { projectId: ' p1 ', referenceWorkId: 'w1' })

  expect(summary).toMatchObject({ title: '夜渡｜拆书总纲', projectId: 'p1', summary: '冷峻' })
  expect(summary?.content).toMatch(/^作品：夜渡\n.*\n风格规则：对峙时只写手\n剧情骨架：/s)
  expect(summary?.metadata).toMatchObject({ workKind: 'novel-long', documentKey: 'reference-quick::w1::summary' })
  expect(first?.summary).toBe('开篇 1/5｜埋线｜冷峻')
  expect(first?.content).toMatch(/桥段功能：埋线\n钩子设计：待补充\n/)
  expect(second?.summary).toMatch(/｜局部风格分块｜待补充拆书结论$/)
  expect(second?.metadata).toMatchObject({ plotFunction: '', styleRules: [], chunkOrder: 1 })
  expect(build('')[1]?.metadata).not.toHaveProperty('projectId')
  expect(build('')[1]?.metadata.documentKey).toBe('reference-quick::unknown-reference::chunk::chunk-1')
})

it('lists the chunk results for the analysis of the whole work', () => {
  const text = formatReferenceChunkSummaries([1, 2].map(() => ({ label: '开篇', characterCount: 6000, result })))
  expect(text).toMatch(/^【分块 1｜开篇｜约 6000 字】\n局部概括：冷峻\n.*局部规则：对峙时只写手\n\n【分块 2/s)
})
