import type { ChapterMemo } from '@shared/ai/writing-results'
import { asText, parseJson } from '@shared/values'

const MEMO_LABELS = new Map<string, string>([
  ['currentTask', '本章任务'],
  ['readerExpectation', '读者期待'],
  ['payoffs', '要兑现'],
  ['holds', '暂不揭开'],
  ['transitionFunctions', '过渡作用'],
  ['decisionChecks', '抉择自问'],
  ['endingChanges', '章尾变化'],
  ['doNotDo', '不要写'],
  ['emotionArc', '情绪轨迹'],
] satisfies [keyof ChapterMemo, string][])

/** A JSON string, which may still be open, and the colon that makes it a name. */
const JSON_STRING = /"((?:[^"\\]|\\.)*)"?(\s*:)?/g

interface MemoLine {
  label: string
  text: string
}

/** The lines of a memo's JSON for the author to read, also while only its beginning has arrived. */
export function readMemoLines(json: string): MemoLine[] {
  const fields: { label?: string; values: string[] }[] = []
  for (const [, body = '', colon] of json.matchAll(JSON_STRING)) {
    if (colon) fields.push({ label: MEMO_LABELS.get(body), values: [] })
    // A name whose colon is still on its way looks like a value.
    else if (!/^[a-z]*$/i.test(body)) fields.at(-1)?.values.push(asText(parseJson(`"${body}"`), body))
  }
  return fields.flatMap(({ label, values }) => (label && values.length > 0 ? [{ label, text: values.join('；') }] : []))
}

export function formatMemoForRepair({ currentTask, emotionArc, payoffs, doNotDo }: ChapterMemo): string {
  const lines = { 任务: currentTask, 情绪轨迹: emotionArc, 兑现: payoffs.join('；'), 红线: doNotDo.join('；') }
  return Object.entries(lines)
    .flatMap(([label, text]) => (text ? [`${label}：${text}`] : []))
    .join('\n')
}
