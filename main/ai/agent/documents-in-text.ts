// On a line without tools, the documents of a one-shot task stand in its reply. Some models use none where they could.
import { readDocument } from '@shared/ai/manuscript'
import { refusalIn } from '@shared/ai/refusal'
import {
  KNOWLEDGE_DOCUMENT_SOURCE_TYPES,
  type KnowledgeDocumentDraft,
  type KnowledgeSourceType,
} from '@shared/knowledge/types'
import { toSimplified } from '@shared/text/script'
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

/** The marks as models set them: bold, as headings or points, with a colon, in the other script. */
const MARK = /^[ \t#>*_-]*【(文[档檔](?:完|[结結]束)?|[类類]型|[关關][键鍵][词詞]|摘要|正文)】[ \t*_]*[：:]?[ \t*_]*/gm
const DOCUMENT = /^【文档】\s*(.+)\n([\s\S]*?)^【正文】[ \t]*\n?([\s\S]*?)(?=^【文档(?:完)?】|(?![\s\S]))/gm
/** The titles that prompts ask for, where the form was forgotten: ### 《灯船》｜风格指纹：语言与视角 */
const HEADED_TITLE = /^[ \t]*(?:#{1,6}[ \t]*)?(?:\*\*)?(《[^》\n]+》[ \t]*[｜|][^*\n]+)(?:\*\*)?[ \t]*$/m

const TYPES_BY_TITLE: readonly [RegExp, KnowledgeSourceType][] = [
  [/指纹|文风|格式|台词/, 'reference-style-profile'],
  [/节奏/, 'reference-rhythm-index'],
  [/情绪/, 'reference-emotion-module'],
  [/角色|人物/, 'reference-character-system'],
  [/设定/, 'reference-setting-system'],
  [/拆解|分集|桥段/, 'reference-beat-unit'],
  [/契约|总览/, 'reference-contract'],
]

/** A shorter reply rather says what became of the task. */
const SHORTEST_DOCUMENT = 400

const fieldIn = (head: string, name: string) =>
  (new RegExp(`^【${name}】([\\s\\S]*?)(?=^【|(?![\\s\\S]))`, 'm').exec(head)?.[1] ?? '').trim()

/** The parts under such titles, or else the whole: it is paid for. */
function readWithoutForm(reply: string, sourceLabel: string): string[][] {
  const [, ...parts] = reply.split(HEADED_TITLE)
  if (parts.length > 0)
    return parts.flatMap((title, at) => (at % 2 === 0 ? [[title, '', readDocument(parts[at + 1] ?? '')]] : []))
  const whole = refusalIn(reply) ? '' : readDocument(reply)
  return whole.length < SHORTEST_DOCUMENT ? [] : [[`《${sourceLabel}》｜AI 分析`, '', whole]]
}

export function readDocumentsInText(reply: string, sourceLabel: string): KnowledgeDocumentDraft[] {
  const marked = reply.replace(MARK, (_, name: string) => `【${toSimplified(name).replace('结束', '完')}】`)
  const inForm = [...marked.matchAll(DOCUMENT)].map(([, ...parts]) => parts)
  return (inForm.length > 0 ? inForm : readWithoutForm(reply, sourceLabel)).flatMap(
    ([head = '', fields = '', body = '']) => {
      const [title, content] = [head.replace(/[\s*_]+$/, ''), body.trim()]
      if (!content) return []
      const likelyType = TYPES_BY_TITLE.find(([words]) => words.test(title))?.[1] ?? 'reference-summary'
      return {
        title,
        sourceType: choice(fieldIn(fields, '类型'), KNOWLEDGE_DOCUMENT_SOURCE_TYPES, likelyType),
        sourceLabel,
        content,
        summary: fieldIn(fields, '摘要') || content.slice(0, SUMMARY_LENGTH),
        keywords: trimmedList(fieldIn(fields, '关键词').split(/[、,，]/)),
        metadata: { sourceTitle: sourceLabel },
      }
    },
  )
}
