// On a line without tools, the documents of a one-shot task stand in its reply. Some models use none where they could.
import { KNOWLEDGE_DOCUMENT_SOURCE_TYPES, type KnowledgeDocumentDraft } from '@shared/knowledge/types'
import { choice, trimmedList } from '@shared/values'

const SUMMARY_LENGTH = 220

const FORM = [
  '- 每份文档严格照这个样子写，标记各占一行的开头，文档之外不写任何内容：',
  '【文档】标题',
  '【类型】sourceType 的值',
  '【关键词】用顿号隔开',
  '【摘要】summary 的全文，可以有多行',
  '【正文】',
  'content 的全文',
  '【文档完】',
]

export const DOCUMENTS_IN_TEXT_RULES = [
  '## 成果交付规则（当前线路没有工具，以本节为准）',
  '- 不要调用 `knowledge_save_document` 或别的工具。把每份文档完整写在回复里，写在回复里的文档会被保存。',
  ...FORM,
].join('\n')

export const DOCUMENTS_WITHOUT_TOOLS_RULES = [
  '## 确实无法调用工具时，以本节为准',
  '- 把每份文档完整写在回复里，也会被保存。已经用工具保存的不再写。',
  ...FORM,
].join('\n')

const DOCUMENT = /^\s*【文档】(.+)\n([\s\S]*?)^\s*【正文】[ \t]*\n?([\s\S]*?)(?=^\s*【文档(?:完)?】|(?![\s\S]))/gm

const fieldIn = (head: string, name: string) =>
  (new RegExp(`^\\s*【${name}】([\\s\\S]*?)(?=^\\s*【|(?![\\s\\S]))`, 'm').exec(head)?.[1] ?? '').trim()

export function readDocumentsInText(reply: string, sourceLabel: string): KnowledgeDocumentDraft[] {
  return [...reply.matchAll(DOCUMENT)].flatMap(([, title = '', head = '', body = '']) => {
    const content = body.trim()
    if (!content) return []
    return {
      title: title.trim(),
      sourceType: choice(fieldIn(head, '类型'), KNOWLEDGE_DOCUMENT_SOURCE_TYPES, 'reference-summary'),
      sourceLabel,
      content,
      summary: fieldIn(head, '摘要') || content.slice(0, SUMMARY_LENGTH),
      keywords: trimmedList(fieldIn(head, '关键词').split(/[、,，]/)),
      metadata: { sourceTitle: sourceLabel },
    }
  })
}
