// Lays a model's reply into the form that it was asked for: one entry for a list, and members under other names.
import { isRecord, type UnknownRecord } from '@shared/values'

/** What hurried models call the members of a form, in either script. */
const OTHER_NAMES: Record<string, readonly string[]> = {
  title: ['标题', '標題', '名称', '名稱', 'name'],
  name: ['姓名', '名称', '名稱', '名字', 'title'],
  type: ['类型', '類型', '分类', '分類'],
  role: ['定位', '身份'],
  description: ['描述', '简介', '簡介', '人设', '人設', '说明', '說明', 'content'],
  content: ['内容', '內容', 'description'],
  summary: ['摘要', '剧情', '劇情', '梗概', 'content', 'description'],
  conflict: ['冲突', '衝突', '核心冲突', '核心衝突'],
  wordTarget: ['字数', '字數', '预估字数', '預估字數', '目标字数', '目標字數'],
  tags: ['标签', '標籤'],
  reason: ['理由', '原因'],
  fromName: ['from'],
  toName: ['to'],
}

/** A name that the form gives to another member means that one. */
function memberOf(reply: UnknownRecord, form: UnknownRecord, name: string): unknown {
  const names = [name, ...(OTHER_NAMES[name] ?? []).filter((other) => !(other in form))]
  return names.map((one) => reply[one]).find((value) => value !== undefined && value !== null)
}

function laidInto(value: unknown, form: unknown): unknown {
  if (isRecord(form)) return isRecord(value) ? readInForm(value, form) : value
  if (!Array.isArray(form) || !isRecord(form[0])) return value
  const entries = isRecord(value) ? [value] : value
  return Array.isArray(entries) ? entries.map((entry) => laidInto(entry, form[0])) : entries
}

/** Members that the form lacks stay as they are. */
export function readInForm(reply: UnknownRecord, form: object): UnknownRecord {
  const read = Object.entries(form).flatMap(([name, part]) => {
    const given = memberOf(reply, { ...form }, name)
    return given === undefined ? [] : [[name, laidInto(given, part)]]
  })
  return { ...reply, ...Object.fromEntries(read) }
}
