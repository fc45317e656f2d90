// In auto mode a scene's description is that of a four-panel board, in eight headed sections.
import { trimmedText } from '@shared/values'
import { joinLines } from '@shared/visual-style/prompt-text'
import type { SceneImageMode } from './image-modes'

export const SCENE_GRAPH_AUTO_SKILL_ID = 'scene-graph-auto-description'
export const SCENE_GRAPH_AUTO_MIN_LENGTH = 650
/** Without that mode. */
export const PLAIN_DESCRIPTION_LENGTH = 250

export const SCENE_GRAPH_AUTO_SECTION_HEADERS = [
  '【固定场景结构】',
  '【左上角｜平视全景】',
  '【右上角｜俯视视角】',
  '【左下角｜反向平视】',
  '【右下角｜反向俯视】',
  '【材质与渲染】',
  '【统一光影与材质】',
  '【负面提示词】',
] as const

export const SCENE_GRAPH_AUTO_VIEW_MARKERS = [
  ['入口', '平视', '广角'],
  ['俯视', '斜俯', '空间'],
  ['反向', '回望', '对应'],
  ['反向俯视', '反向', '俯视'],
]

const HEADERS = SCENE_GRAPH_AUTO_SECTION_HEADERS
const CLOSING_SECTION_WORDS = [/材质|渲染|色调|纹理/, /主光|辅光|冷暖|暗部|天气|时间/, /禁止|不要|避免|无人物|现代/]
const MIN_CLOSING_SECTION_LENGTH = 80
const FORBIDS_BOARD = /单张|单幅|四宫格|四格|九宫格|九格|编号|分隔线|(?:文字|字幕)。?$/

export const hasSceneGraphAutoSections = (text: string) => HEADERS.every((header) => text.includes(header))

function sectionsOf(text: string): string[] {
  const starts = HEADERS.map((header) => text.indexOf(header))
  return HEADERS.map((header, index) => text.slice(text.indexOf(header) + header.length, starts[index + 1]).trim())
}

export function hasSceneGraphAutoDescriptionFormat(value: unknown): boolean {
  const text = trimmedText(value)
  if (text.length < SCENE_GRAPH_AUTO_MIN_LENGTH || !text.startsWith('无人物空场景')) return false
  if (text.match(new RegExp(HEADERS.join('|'), 'g'))?.join('') !== HEADERS.join('')) return false
  const [structure = '', ...sections] = sectionsOf(text)
  const isView = (markers: string[], section = '') =>
    (section.match(/[。！？]/g)?.length ?? 0) >= 2 && markers.some((marker) => section.includes(marker))
  const isFilled = (words: RegExp, section = '') => section.length >= MIN_CLOSING_SECTION_LENGTH && words.test(section)
  return (
    text.slice(0, text.indexOf(HEADERS[0])).includes('四宫格') &&
    structure.includes('入口') &&
    SCENE_GRAPH_AUTO_VIEW_MARKERS.every((markers, index) => isView(markers, sections[index])) &&
    CLOSING_SECTION_WORDS.every((words, index) =>
      isFilled(words, sections[SCENE_GRAPH_AUTO_VIEW_MARKERS.length + index]),
    )
  )
}

/** A nine-grid board has views of its own, so the four of the description go, and what would forbid a board. */
export function sceneDescriptionForImageMode(description: string, mode: SceneImageMode): string {
  if (mode !== 'nine-grid' || !hasSceneGraphAutoSections(description)) return description
  const [structure, , , , , materials, lighting, negative = ''] = sectionsOf(description)
  const terms = negative
    .split(/[，,、\r\n]/)
    .map((term) => term.trim())
    .filter((term) => term && !FORBIDS_BOARD.test(term))
    .join('，')
  return joinLines([HEADERS[0] + structure, HEADERS[5] + materials, HEADERS[6] + lighting, terms && HEADERS[7] + terms])
}

/** What a scene lends to another picture: not its views, its light or its bans, which may forbid that very picture. */
export function sceneStructureAndMaterials(description: string): string {
  return sceneDescriptionForImageMode(description, 'nine-grid').replace(/【(?:统一光影与材质|负面提示词)】[\s\S]*/, '')
}
