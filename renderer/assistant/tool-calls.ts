// The tool calls of a reply in the author's words.
import type { AssistantMessage, AssistantToolCall } from '@shared/assistant/types'
import { collapseWhitespace } from '@shared/text/plain-text'
import { unitWordsOf } from '@shared/text/unit-words'
import { asList, asRecord, asText, cutText, isRecord, trimmedText, type UnknownRecord } from '@shared/values'

const GROUP_LABELS = { search: '搜索线索', read: '读取资料', write: '产出动作' }

interface ToolGroup {
  key: keyof typeof GROUP_LABELS
  label: string
  items: AssistantToolCall[]
}

const SCOPE_LABELS = new Map(
  Object.entries({
    worldview: '世界观',
    characters: '角色',
    organizations: '组织',
    relationships: '关系',
    outline: '大纲',
    plot_threads: '剧情线索',
    plotThreads: '剧情线索',
    inspiration: '灵感',
    knowledge: '项目知识',
    deconstruction_library: '拆书知识库',
    workflow_documents: '工作流文档',
    workflowDocuments: '工作流文档',
    project_constraints: '项目约束',
    projectConstraints: '项目约束',
  }),
)
const EDIT_VERBS = new Map(Object.entries({ replace: '替换', insert: '插入', append: '追加' }))
const PROPOSAL_SUBJECTS = new Map(
  Object.entries({
    propose_constraint: '约束',
    propose_worldview: '世界观',
    propose_character: '人物',
    propose_character_delete: '人物',
    propose_outline: '大纲',
    propose_organization: '组织',
  }),
)

export const isProposalCall = ({ toolName }: Pick<AssistantToolCall, 'toolName'>) => PROPOSAL_SUBJECTS.has(toolName)

const wordsOf = (isShortDrama: boolean) => unitWordsOf(isShortDrama ? 'short-drama' : 'novel')

function argumentText(value: unknown): string {
  if (Array.isArray(value)) return value.join(', ')
  return isRecord(value) ? '[object]' : cutText(String(value ?? '').trim(), 48, '...')
}

export function formatToolArgs(given: unknown): string {
  const args = asRecord(given)
  if ('chapter_id' in args && !argumentText(args.chapter_id) && args.include_content === true) {
    return '未指定章节，且当前没有激活章节'
  }
  const shown = Object.entries(args).slice(0, 3)
  return shown.map(([key, value]) => `${key}=${argumentText(value)}`).join(' · ') || '无参数'
}

/** What the model was told in English, as the author is told it. Nothing for any other answer. */
export function explainToolResult(
  result: string | undefined,
  { toolName }: Pick<AssistantToolCall, 'toolName'>,
  isShortDrama = false,
): string | undefined {
  const text = collapseWhitespace(asText(result))
  const { unit, counter } = wordsOf(isShortDrama)
  if (toolName === 'knowledge_save_document' && text.includes('已落库')) {
    return '已保存到项目知识库，后续生成会自动检索这份知识。'
  }
  if (toolName === 'read_chapter' && /No chapter_id was provided.*there is no active (?:chapter|episode)/.test(text)) {
    return `当前没有激活${unit}，所以这次没法直接读取“当前${unit}”。AI 接下来应先查看${unit}列表，或改为读取项目中的其他资料。`
  }
  if (toolName === 'edit_chapter' && /No active (?:chapter|episode) is selected/.test(text)) {
    return `当前没有激活${unit}，所以这次不能直接修改正文。请先进入某一${counter}，或先让 AI 找到目标${unit}。`
  }
  if (toolName === 'edit_chapter' && text.startsWith('Edit applied:')) {
    const isStored = text.includes('Snapshot version saved')
    return isStored ? '已写入正文，原来的正文已存入历史版本。' : '已提出修改，采纳之后才会写入正文。'
  }
}

export function formatToolResultPreview(...[result, ...call]: Parameters<typeof explainToolResult>): string {
  return explainToolResult(result, ...call) ?? (cutText(collapseWhitespace(asText(result)), 160, '...') || '无返回内容')
}

function toolScopeLabel(key: string, isShortDrama = false): string {
  return key === 'chapters' ? wordsOf(isShortDrama).unit : (SCOPE_LABELS.get(key) ?? key)
}

function describeSearch(args: UnknownRecord, isShortDrama: boolean): string {
  const query = trimmedText(args.query)
  const scopes = asList(args.scope).map((key) => toolScopeLabel(String(key), isShortDrama))
  if (!query) return '搜索项目资料'
  return scopes.length > 0 ? `搜索 ${scopes.join('、')} 中与“${query}”相关的资料` : `搜索项目中与“${query}”相关的资料`
}

function describeDataRead(args: UnknownRecord, isShortDrama: boolean): string {
  const label = toolScopeLabel(asText(args.entity_type), isShortDrama)
  const docKey = trimmedText(args.doc_key)
  if (!label) return '查看项目资料目录'
  if (docKey) return `按文档键查看${label}中的 ${docKey}`
  if (asText(args.entity_id)) return `精读${label}中的指定条目`
  return args.summary_only === true ? `查看${label}的摘要列表` : `读取${label}内容`
}

function describeProposal(toolName: string, args: UnknownRecord): string {
  const target = trimmedText(args.match_title) || trimmedText(args.match_name)
  const verb = toolName === 'propose_character_delete' ? '删除' : target ? '更新' : '新增'
  const name = target || trimmedText(args.title) || trimmedText(args.name)
  return `提议${verb}${PROPOSAL_SUBJECTS.get(toolName)}${name && `「${name}」`}`
}

export function describeToolAction(call: Pick<AssistantToolCall, 'toolName' | 'args'>, isShortDrama = false): string {
  const args = asRecord(call.args)
  const { unit } = wordsOf(isShortDrama)
  switch (call.toolName) {
    case 'search_project':
      return describeSearch(args, isShortDrama)
    case 'read_project_data':
      return describeDataRead(args, isShortDrama)
    case 'read_chapter':
      return `读取${trimmedText(args.chapter_id) ? '指定' : '当前'}${unit}内容`
    case 'edit_chapter':
      return `${EDIT_VERBS.get(trimmedText(args.operation)) ?? '修改'}${unit}内容`
    case 'list_chapters':
      return `查看${unit}列表`
    case 'knowledge_save_document':
      return '保存知识文档'
    case 'skill_load':
      return '加载相关技能'
    case 'skill_read_reference':
      return '读取技能文件'
    case 'skill_glob':
      return '浏览技能文件'
    case 'skill_run_script':
      return '执行技能脚本'
    default:
      return isProposalCall(call) ? describeProposal(call.toolName, args) : call.toolName
  }
}

export function toolStatusLabel({ status }: Pick<AssistantToolCall, 'status'>): string {
  return { running: '执行中', error: '失败', done: '已完成' }[status]
}

function getMessageToolCalls({ turns, toolCalls }: AssistantMessage): AssistantToolCall[] {
  return turns?.length ? turns.flatMap((turn) => turn.toolCalls) : (toolCalls ?? [])
}

function toolGroupKey({ toolName }: Pick<AssistantToolCall, 'toolName'>): ToolGroup['key'] {
  if (toolName === 'search_project' || toolName === 'skill_load') return 'search'
  const produces = toolName === 'knowledge_save_document' || toolName === 'edit_chapter' || isProposalCall({ toolName })
  return produces ? 'write' : 'read'
}

/** Only neighbours are joined, so that the groups keep the order in which things happened. */
export function groupedToolCalls(message: AssistantMessage): ToolGroup[] {
  const groups: ToolGroup[] = []
  for (const call of getMessageToolCalls(message)) {
    const key = toolGroupKey(call)
    const last = groups.at(-1)
    if (last?.key === key) last.items.push(call)
    else groups.push({ key, label: GROUP_LABELS[key], items: [call] })
  }
  return groups
}
