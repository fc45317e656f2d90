// A library of reference works as authors build it up, of any size.
import type { KnowledgeDocument, ReferenceWork } from '@shared/knowledge/types'

const NAMES = [
  '官船',
  '雾港来信',
  '潮下盐',
  '长街旧雨',
  '剑冢记',
  '重生之后',
  '她在灯塔',
  '夜航图',
  '千金不换',
  '三更账本',
]
const TURNS = ['当众退婚', '账本失窃', '旧友反目', '身份揭穿', '夜半来信', '借刀杀人', '绝处翻盘', '暗线回收']
const TIME = '2026-03-01T08:00:00.000Z'

const unit = (number: number) => String(number).padStart(3, '0')

function plotNode(workId: string, title: string, number: number): KnowledgeDocument {
  const isTen = number % 11 === 0
  const single = number - Math.floor(number / 11)
  const start = isTen ? single - 9 : single
  const label = isTen ? `第${unit(start)}-${unit(single)}章` : `第${unit(single)}章`
  const turn = TURNS[number % TURNS.length]!
  const content = [
    `## ${turn}`,
    `主角原以为局面已定，却在**${turn}**之后发现对手早有准备；她只能先示弱，再把筹码一张张换回来。`,
    '- **目标**：在天亮之前拿到船契\n- **阻力**：管事被收买，码头封闭\n- **转折**：送信的人是她最信任的人',
    `结尾停在门外的脚步声上，把“谁在说谎”留给下一章。（${workId}，${number}）`,
  ].join('\n\n')
  return {
    id: `${workId}-node-${number}`,
    projectId: '',
    title: `《${title}》｜${isTen ? '十章情节' : '逐章情节'}｜${label}`,
    sourceType: 'reference-beat-unit',
    sourceLabel: `${title}.txt`,
    content,
    summary: content.slice(0, 60),
    keywords: ['拆情节', label, turn],
    metadata: {
      referenceWorkId: workId,
      sourceTitle: title,
      sourceForm: 'prose',
      workKind: 'novel-long',
      plotOnly: true,
      plotGranularity: isTen ? 'ten' : 'single',
      unitLabel: '章',
      nodeLabel: label,
      chapterStart: start,
      chapterEnd: single,
      chunkOrder: number,
      documentKey: `reference-plot-deconstruct::${workId}::node-${number}`,
    },
    createdAt: TIME,
    updatedAt: TIME,
  }
}

function fingerprint(workId: string, title: string): KnowledgeDocument {
  return {
    ...plotNode(workId, title, 1),
    id: `${workId}-fingerprint`,
    title: `《${title}》风格指纹`,
    sourceType: 'reference-style-profile',
    summary: '短句推进，对话占四成；情绪落在动作上，每章以未答的问题收尾。',
    content: '# 风格指纹\n\n短句推进，对话占四成；情绪落在动作上，每章以未答的问题收尾。',
    keywords: ['风格指纹', '短句', '冷叙述'],
    metadata: { referenceWorkId: workId, sourceTitle: title, documentKey: `style-fingerprint-extract::${workId}` },
  }
}

export function createReferenceLibrary({ works = 50, documentsPerWork = 200 } = {}) {
  const referenceWorks = Array.from({ length: works }, (_, index): ReferenceWork => {
    const title = `${NAMES[index % NAMES.length]}${index < NAMES.length ? '' : Math.floor(index / NAMES.length) + 1}`
    return {
      id: `reference-${index}`,
      title,
      source: '拆书导入',
      notes: '已导入原文，尚未拆解。',
      fileName: `${title}.txt`,
      metadata: { sourceForm: 'prose', workKind: 'novel-long', importedOnly: true },
    }
  })
  const knowledgeDocuments = referenceWorks.flatMap(({ id, title }) => [
    ...(documentsPerWork > 0 ? [fingerprint(id, title)] : []),
    ...Array.from({ length: Math.max(0, documentsPerWork - 1) }, (_, index) => plotNode(id, title, index + 1)),
  ])
  return { referenceWorks, knowledgeDocuments }
}
