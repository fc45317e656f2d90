// The form in which the author edits one item of a proposal: a label and a colon open each field.
import { formTag } from '@shared/characters/form'
import { FORM_LABELS } from '@shared/characters/labels'
import { CHARACTER_FORMS } from '@shared/characters/types'

/** The tag by which the program knows what pictures show, and its words. */
const FORMS = CHARACTER_FORMS.map((form) => [formTag(form), `画面形态：${FORM_LABELS[form]}`] as const)
export const inWords = (text: string) => FORMS.reduce((told, [tag, words]) => told.replaceAll(tag, words), text)
const fromWords = (text: string) => FORMS.reduce((told, [tag, words]) => told.replaceAll(words, tag), text)

const labelOf = (line: string, labels: readonly string[]) =>
  labels.find((label) => line.startsWith(`${label}：`) || line.startsWith(`${label}:`))

export const normalizeDiffText = (text = ''): string => text.replace(/\r\n?/g, '\n').trim()

/** A line of a value that reads like a label is indented, or it would come back as that field. */
export function writeLabeledText(fields: readonly (readonly [label: string, value: string])[]): string {
  const labels = fields.map(([label]) => label)
  const guarded = (line: string, index: number) => (index > 0 && labelOf(line.trimStart(), labels) ? ` ${line}` : line)
  return fields
    .map(([label, value]) => `${label}：${normalizeDiffText(inWords(value)).split('\n').map(guarded).join('\n')}`)
    .join('\n')
}

/** The texts by label, each of which opens its field once. Throws for a text that does not begin with a label. */
export function parseLabeledText(text: string, labels: readonly string[]): Map<string, string> {
  const fields = new Map<string, string>()
  let open: string | undefined
  for (const line of normalizeDiffText(fromWords(text)).split('\n')) {
    const named = labelOf(line, labels)
    const label = named && !fields.has(named) ? named : undefined
    open = label ?? open
    if (!open) throw new Error('编辑内容必须保留字段标签')
    if (label) fields.set(label, line.slice(label.length + 1).replace(/^\s/, ''))
    else fields.set(open, `${fields.get(open)}\n${labelOf(line.trimStart(), labels) ? line.replace(/^ /, '') : line}`)
  }
  return fields
}
