/*
 * Turns a task's context into up to three labelled texts for embedding and a list of tokens for
 * matching by words. Text fields are cut to a limit first, and a field without a value yields no
 * line, so a sparse context gives fewer queries or none. The semantic search embeds the queries,
 * while the ranking uses the tokens and the chapter's index.
 */
import type { AiTaskContext } from '@shared/ai/types'
import { withoutNote } from '@shared/characters/found-names'
import { collapseWhitespace } from '@shared/text/plain-text'
import { wordsOf } from '@shared/text/words'
import { asText, finiteNumber, recordList, trimmedList, trimmedText } from '@shared/values'

/**
 * Labels count too: `章节标题：` with a title of five characters makes 10, so that query is dropped.
 */
const MIN_QUERY_LENGTH = 12
const MAX_ANCHOR_TOKENS = 24

export interface SemanticQueryPlan {
  queries: string[]
  /** The task's key words; a passage that holds them ranks higher. */
  anchorTokens: string[]
  chapterId: string
  /**
   * Without it no segment gains from nearness, and the search reads the newest rows first.
   */
  chapterIndex?: number
}

const snippet = (value: unknown, limit: number) => trimmedText(collapseWhitespace(asText(value)), limit)

const collectNamedItems = (list: unknown, key: string, maxItems: number) =>
  trimmedList(
    recordList(list).map((item) => item[key]),
    { maxItems },
  )

/**
 * The ranking looks for tokens in lower-cased text, where a name with capitals would never be
 * found.
 */
const calledInTexts = (name: string) => withoutNote(name).toLowerCase()

const labelledLines = (values: Record<string, string>) =>
  Object.entries(values)
    .flatMap(([label, value]) => (value ? `${label}：${value}` : []))
    .join('\n')

export function buildSemanticQueryPlan(context: AiTaskContext): SemanticQueryPlan {
  const aim = {
    章节标题: snippet(context.chapterTitle, 120),
    章节目标: snippet(context.chapterSummary, 280),
    用户要求: snippet(context.userPrompt, 220),
    场景焦点: snippet(context.sceneFocus, 120),
  }
  const people = collectNamedItems(context.characters, 'name', 6)
  const entities = {
    关键角色: people.join('、'),
    活跃线索: collectNamedItems(context.plotThreads, 'title', 4).join('、'),
    相关大纲: collectNamedItems(context.outlineItems, 'title', 4).join('、'),
  }
  const selection = snippet(context.selectedText, 220)
  const queries = [
    labelledLines({ ...aim, 分卷摘要: snippet(context.chapterVolumeSummary, 200) }),
    labelledLines(entities),
    labelledLines({ 选中文本: selection, 当前正文片段: snippet(context.chapterContent, 360) }),
  ]
  // The volume summary and the chapter's own text steer the queries but lend no key words.
  const anchors = [...Object.values(aim), selection, ...Object.values(entities)].join(' ')
  return {
    queries: queries.filter(({ length }) => length >= MIN_QUERY_LENGTH),
    // Hardly any name is a word.
    anchorTokens: [...new Set([...people.map(calledInTexts), ...wordsOf(anchors)])].slice(0, MAX_ANCHOR_TOKENS),
    chapterId: trimmedText(context.chapterId),
    chapterIndex: finiteNumber(context.chapterIndex ?? context.chapterSortOrder),
  }
}
