import { toSimplified } from '@shared/text/script'
import { uniqueTrimmedList } from '@shared/values'

export interface NamedProp {
  name: string
  aliases?: readonly string[]
}

/** Words for a class of objects: two props called so need not be the same one. */
const classLabels = new Set(
  '道具 物件 信物 证物 武器 文件 工具 交易物 手机 玉佩 钥匙 铜钥匙 药瓶 药 瓶子 纸 纸条 信 信封 合同 照片 账本 银票 钱 包 项链 戒指 剑 刀 古剑 木棍 棍子 杯子 碗 茶杯 桌子 椅子 灯 衣服 热水瓶 碎片'.split(
    ' ',
  ),
)

/** The form in which labels, snippets and descriptions are compared. */
export function normalizePropName(value: unknown): string {
  const text = String(value ?? '').replace(/[“”"'「」『』《》\s]/g, '')
  return toSimplified(text.toLowerCase())
}

export function uniquePropStrings(values: readonly (string | undefined)[], limit = 40): string[] {
  return uniqueTrimmedList(values, { maxItems: limit })
}

export function propLabels({ name, aliases = [] }: NamedProp): string[] {
  return uniquePropStrings([name, ...aliases].map(normalizePropName))
}

export function isSpecificPropName(name: string, type = ''): boolean {
  const label = normalizePropName(name)
  return label !== '' && !classLabels.has(label) && label !== normalizePropName(type)
}
