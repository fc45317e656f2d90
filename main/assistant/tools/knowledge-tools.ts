// The tool only checks a document and hands it to the run; the page files it when the run has been accepted.

import type { AgentToolGroup } from '@main/ai/agent/tool-groups'
import { tellsNothing } from '@shared/ai/left-out'
import { lines } from '@shared/ai/prompt-layout'
import type { AgentTool, AgentToolCall } from '@shared/ai/tools'
import type { RetrievedKnowledgeItem } from '@shared/ai/types'
import { CHANGED_BY_HAND } from '@shared/assistant/by-hand'
import { isProjectKnowledgeSource } from '@shared/knowledge/documents'
import { KNOWLEDGE_DOCUMENT_SOURCE_TYPES, type KnowledgeDocumentDraft } from '@shared/knowledge/types'
import { asRecord, isOneOf, scalarText, scalarTextList, trimmedText, uniqueBy } from '@shared/values'
import { defineTool } from '../tool'
import { requiredText, textListParameter, textParameter } from './arguments'

const DEFAULT_MAX_CONTENT_CHARS = 24_000
/** A deconstruction saves one document per dimension. */
const DEFAULT_MAX_DOCUMENTS = 40
const SUMMARY_LENGTH = 220
const MAX_KEYWORDS = 12

const VALID_SOURCE_TYPES = KNOWLEDGE_DOCUMENT_SOURCE_TYPES.filter((type) => type !== 'video-analysis')

const GLOSSES: Record<(typeof VALID_SOURCE_TYPES)[number], string> = {
  'reference-summary': '旧版拆书总纲',
  'reference-chunk': '旧版拆书分块',
  'reference-contract': '完整拆解契约总览',
  'reference-style-profile': '文风/剧本格式画像',
  'reference-rhythm-index': '节奏索引',
  'reference-emotion-module': '情绪模块/付费卡点模块',
  'reference-character-system': '角色/关系/阻力系统',
  'reference-setting-system': '世界观/制作约束',
  'reference-beat-unit': '章节/小节/单集级拆解单元',
  'workflow-document': '流程文档',
  'canon-fact': '项目设定事实',
  'chapter-summary': '章节摘要',
}

const PARAMETERS = {
  title: textParameter('文档标题。短且能识别，如《XXX》｜拆书总纲、《XXX》｜角色：李三 等。'),
  sourceType: {
    ...textParameter(`文档类型：${VALID_SOURCE_TYPES.map((type) => `${type}（${GLOSSES[type]}）`).join('、')}。`),
    enum: VALID_SOURCE_TYPES,
  },
  content: textParameter('完整的文档正文（建议结构化 markdown，便于后续阅读）。'),
  summary: textParameter('可选。一句话摘要（≤200 字），用于检索时快速扫描；省略则用 content 前 220 字。'),
  keywords: textListParameter('可选但强烈建议。3-8 个关键词，用于检索匹配。'),
  metadata: {
    type: 'object',
    additionalProperties: true,
    description: '可选。附加结构化字段（如 styleRules / plotFunction / character_role 等），便于后续工具解析。',
  },
}

interface KnowledgeToolOptions {
  collectDocument(document: KnowledgeDocumentDraft): void
  defaultSourceLabel?: string
  defaultSourceType?: string
  maxContentChars?: number
  maxDocuments?: number
}

export function createKnowledgeTools({
  collectDocument,
  defaultSourceLabel = '',
  defaultSourceType,
  maxContentChars = DEFAULT_MAX_CONTENT_CHARS,
  maxDocuments = DEFAULT_MAX_DOCUMENTS,
}: KnowledgeToolOptions): AgentTool[] {
  let saved = 0
  const save = defineTool({
    name: 'knowledge_save_document',
    description:
      '把一段结构化的知识保存进当前项目的"知识中心"。AI 在拆书 / 梳理设定 / 摘要章节时，应该用本工具把每个独立的知识点（一份总纲、一个角色画像、一段场景分析、一条章节摘要等）单独存为一份文档。后续写大纲 / 写章节时这些文档会被自动检索到。',
    properties: PARAMETERS,
    required: ['title', 'sourceType', 'content'],
    run(args) {
      if (saved >= maxDocuments)
        throw new Error(`已达本次任务的落库上限 ${maxDocuments} 份。请整合后再保存或终止任务。`)
      const title = requiredText(args, 'title')
      const whole = requiredText(args, 'content')
      if (tellsNothing(whole)) throw new Error('content 没有写出内容。请写完整的正文，不要用“同上”“略”代替。')
      const sourceType = scalarText(args.sourceType ?? defaultSourceType)
      if (!isOneOf(sourceType, VALID_SOURCE_TYPES)) {
        throw new Error(`参数 sourceType 非法：${sourceType}。可选：${VALID_SOURCE_TYPES.join(', ')}`)
      }
      const content = whole.slice(0, maxContentChars)
      const metadata = { ...(defaultSourceLabel && { sourceTitle: defaultSourceLabel }), ...asRecord(args.metadata) }
      collectDocument({
        title,
        sourceType,
        sourceLabel: defaultSourceLabel,
        content,
        summary: trimmedText(args.summary) || whole.slice(0, SUMMARY_LENGTH),
        ...(Array.isArray(args.keywords) && { keywords: scalarTextList(args.keywords, MAX_KEYWORDS) }),
        ...(Object.keys(metadata).length > 0 && { metadata }),
      })
      const mark = content.length < whole.length ? '，超长已截断' : ''
      const isNote = isProjectKnowledgeSource(sourceType)
      return lines(
        `已落库第 ${++saved} 份知识文档：${title}（${sourceType}，${content.length} 字${mark}）。`,
        isNote && `这是供检索的笔记，没有改动项目的资料。下列资料只有作者能改：${CHANGED_BY_HAND}。`,
        '继续保存其余维度的知识，或如果已经覆盖完所有需要拆解的内容，直接给出最终回复结束本次任务。',
      )
    },
  })
  return [save]
}

/** Puts the reference files that the model read by itself before the knowledge that it was given. */
export function mergeAgentToolReferenceKnowledge(
  usedKnowledge: RetrievedKnowledgeItem[],
  toolCalls: readonly AgentToolCall[] = [],
): RetrievedKnowledgeItem[] {
  const known = new Set(usedKnowledge.map(({ documentId }) => documentId))
  const read = toolCalls.flatMap(({ tool, status, args }): RetrievedKnowledgeItem[] => {
    const skillId = trimmedText(asRecord(args).skill_id)
    const file = trimmedText(asRecord(args).file)
    if (tool !== 'skill_read_reference' || status !== 'ok' || !skillId || !file) return []
    const documentId = `skill-tool-reference:${skillId}:${file}`
    if (known.has(documentId) || known.has(`skill-reference:${skillId}:${file}`)) return []
    return [
      {
        documentId,
        title: `${skillId} / ${file}`,
        sourceType: 'workflow-document',
        sourceLabel: `skill-reference · ${skillId}`,
        snippet: 'Agent 在本次运行中通过 skill_read_reference 读取了该参考文件，文件内容已进入模型上下文。',
        keywords: [skillId, file, 'skill-reference'],
      },
    ]
  })
  return [...uniqueBy(read, ({ documentId }) => documentId), ...usedKnowledge]
}

export const knowledgeToolGroup: AgentToolGroup = {
  id: 'knowledge',
  createTools: ({ collectDocument, defaultSourceLabel }) =>
    createKnowledgeTools({ collectDocument, defaultSourceLabel }),
  extendUsedKnowledge: mergeAgentToolReferenceKnowledge,
}
