// The summary that a publish writes of a record: one line per value, under its label.
import { writtenText } from '@shared/stand-ins/texts'

const LABELS = [
  '角色定位',
  '当前年龄',
  '外型描述',
  '正常声线',
  '场景说明',
  '统一视觉规则',
  '视觉描述',
  '族组角色',
  '资产状态',
  '剧情功能',
  '当前状态',
] as const

export const labelled = (values: Partial<Record<(typeof LABELS)[number], string>>) =>
  Object.entries(values)
    .map(([label, value]) => [label, writtenText(value).trim()])
    .flatMap(([label, text]) => (text ? `${label}：${text}` : []))
    .join('\n')

export const isDescriptionSummary = (text: string) => LABELS.some((label) => text.startsWith(`${label}：`))
