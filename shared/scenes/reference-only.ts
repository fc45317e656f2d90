// In reference-only style a picture alone says how a scene looks, and the text may only say what is there.
import { writtenText } from '@shared/stand-ins/texts'
import { scalarText, uniqueTrimmedList } from '@shared/values'
import { labelled } from '@shared/visual-style/prompt-text'
import { VISUAL_STYLE_PATTERN } from '@shared/visual-style/style-terms'
import { type RewriteTable, rewrite } from '@shared/visual-style/word-patterns'
import type { SceneBlueprintSpace, SceneFacts, SceneFamilyRecord } from './types'

interface ReferenceOnlySceneInput {
  sceneName?: string
  sceneType?: string
  familyRole?: string
  productionUse?: string
  /** Blank for the base state. */
  stateLabel?: string
  time?: string
  description?: string
  visualDescription?: string
  spatialArrangement?: string
  stableElements?: readonly string[]
  changedElements?: readonly string[]
  /** The space of the family's blueprint that the scene occupies. */
  matchedSpace?: Omit<SceneBlueprintSpace, 'id' | 'materialRules'>
  sceneFacts?: SceneFacts
}

const MAX_IDENTITY_LINES = 8

/**
 * The first rows delete lens lengths, f-numbers, ISO values, style words and quotes; the later
 * ones tidy the gaps this leaves. 宽敞，，明亮 becomes 宽敞，明亮. Commas and the like go from both ends, but
 * a closing 。 stays.
 */
const CONTENT_REWRITES: RewriteTable = [
  [/\b\d{1,3}(?:\.\d+)?\s*mm\b/gi, ''],
  [/\bf\s*(?:\/\s*)?\d+(?:\.\d+)?/gi, ''],
  [/ISO\s*\d+/gi, ''],
  [VISUAL_STYLE_PATTERN, ''],
  [/[“”"']/g, ''],
  // Bounded, or a bracket that is never closed would be followed to the end of the text for every such word in it.
  [/[（(][^（()）]{0,200}(?:风格|光线|色调|材质|镜头|摄影|渲染|天气|时间)[^（()）]{0,200}[）)]/g, ''],
  [/\s+/g, ' '],
  [/ ?([，。；：、]) ?/g, '$1'],
  [/[，；、]+([，；、])/g, '$1'],
  [/^[，。；：、 ]+|(?<![，；：、 ])[，；：、 ]+$/g, ''],
]

/**
 * A missing family counts as not reference-only.
 */
export function isReferenceOnlyStyleMode(family: Pick<SceneFamilyRecord, 'spatialBlueprint'> | undefined): boolean {
  return family?.spatialBlueprint.referenceStyleMode === 'reference-only'
}

export function sceneReferenceImagePaths(
  paths: readonly string[],
  palettePath: string,
  referenceOnly: boolean,
): string[] {
  const kept = uniqueTrimmedList(paths)
  if (!referenceOnly) return kept
  // The palette card may be among the paths but cannot be the style picture. From a.png, p.png and
  // b.png with p.png as palette, a.png and p.png remain, in that order. With no palette path only
  // the first picture is kept.
  const primary = kept.find((path) => path !== palettePath)
  if (!primary)
    throw new Error(
      '当前族组已开启纯参考图风格，请先在顶部上传并启用至少一张“场景”或“共享”参考图；色卡不能代替风格参考图',
    )
  return palettePath ? [primary, palettePath] : [primary]
}

export function normalizeContentText(value: unknown): string {
  return rewrite(writtenText(scalarText(value)), CONTENT_REWRITES)
}

export function uniqueContentLines(values: readonly unknown[], limit = 16): string[] {
  // Texts are rewritten before duplicates are removed, so 庭院，35mm and 庭院 end up as one line.
  return uniqueTrimmedList(values.map(normalizeContentText), { maxItems: limit })
}

export function buildReferenceOnlySceneContent(input: ReferenceOnlySceneInput): string[] {
  const { matchedSpace: space, sceneFacts: facts } = input
  // The default lets a missing space or missing facts add no lines, so callers need not fill in
  // empty lists.
  const each = (prefix: string, entries: readonly string[] = []) => entries.map((entry) => prefix + entry)
  // The identity texts are joined into a single line, so a name that repeats the role or the space
  // is mentioned once. The layout texts below become one bullet each.
  const identity = uniqueContentLines(
    [input.sceneName, input.sceneType, input.familyRole, space?.name, space?.role, input.productionUse],
    MAX_IDENTITY_LINES,
  )
  // Prefixes are added before cleaning and comparing, so the same object under 固定陈设 and 固定物件
  // remains two lines.
  const layout = uniqueContentLines([
    labelled('当前状态', input.stateLabel),
    labelled('时间与天气', input.time),
    input.description,
    input.visualDescription,
    input.spatialArrangement,
    labelled('前景', facts?.foreground),
    labelled('中景', facts?.midground),
    labelled('后景', facts?.background),
    ...each('固定陈设', facts?.keyFixtures),
    space?.position,
    ...each('连接', space?.connectedTo),
    ...each('入口', space?.entrances),
    ...each('固定物件', space?.keyProps),
    ...each('保持', input.stableElements),
    ...each('本状态变化', input.changedElements),
  ])
  const lines = [...(identity.length ? [`空间身份与功能：${identity.join('；')}`] : []), ...each('- ', layout)]
  // The result has at least one line, even when the input is blank or consists of nothing but
  // style words.
  return lines.length ? lines : ['空间身份与功能：当前场景']
}
