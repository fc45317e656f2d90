// A prompt with reference media goes to the service as a list of texts and media, in which characters speak with their
// own voices.
import type { CanvasCharacterVoiceBinding } from '@shared/canvas/media-references'
import { uniqueBy } from '@shared/values'
import type { UploadedMedium } from './upload'

type MaterialType = 'image' | 'video' | 'audio'

/** An uploaded medium. Its place in the list of them is its number in the draft. */
export type OmniReferenceMaterial = { source: string; name: string } & (
  | { type: 'image'; uri: string }
  | ({ type: 'video' | 'audio' } & UploadedMedium)
)

/**
 * A text entry has no material_ref; a media entry has an empty text and points into the list of
 * materials.
 */
interface MetaEntry {
  meta_type: 'text' | MaterialType
  text: string
  material_ref?: { material_idx: number }
}

/**
 * Without an audioIndex the character has a name but no voice.
 */
interface ResolvedVoiceBinding {
  characterName: string
  imageIndex: number
  audioIndex?: number
}

/** The bindings whose media are among the materials. */
function resolveCharacterVoiceBindings(
  materials: readonly OmniReferenceMaterial[],
  bindings: readonly CanvasCharacterVoiceBinding[],
): ResolvedVoiceBinding[] {
  const indexOf = (type: MaterialType, source: string) =>
    materials.findIndex((material) => material.type === type && material.source === source)
  const resolved = bindings.flatMap(({ characterName, imageUrl, audioUrl }) => {
    const imageIndex = indexOf('image', imageUrl)
    const audioIndex = audioUrl ? indexOf('audio', audioUrl) : undefined
    // A binding that names a voice which is not among the materials is dropped whole, while one
    // without any voice stays, with audioIndex undefined.
    if (imageIndex < 0 || audioIndex === -1) return []
    // A blank name becomes the number of the picture, counted from one: index 0 gives "角色1".
    return [{ characterName: characterName.trim() || `角色${imageIndex + 1}`, imageIndex, audioIndex }]
  })
  // The same picture with the same voice counts once; one picture with two voices stays as two
  // bindings.
  return uniqueBy(resolved, ({ imageIndex, audioIndex }) => `${imageIndex} ${audioIndex}`)
}

/**
 * The closing bracket is optional here, since the word already shows that a medium is meant.
 */
const TYPED = String.raw`(?:[@{[]|<<<)\s*(图片?|image|视频|video|音频|audio)\s*[_-]?\s*(\d+)\s*(?:[}\]]|>>>)?`
const COUNTED = String.raw`@\s*([1-9]\d*)(?!\d|\s*(?:秒|s\b|[-~]\s*\d)|号|[:.]\d)\s*(?:[}\]]|>>>)?`
/**
 * A bare number in brackets needs the closing one, which is why "[2]" matches and "[3个黑衣人]" does
 * not.
 */
const ENCLOSED = String.raw`(?:[{[]|<<<)\s*([1-9]\d*)\s*(?:[}\]]|>>>)`
/**
 * Such as "@图1", "[视频2]", "@2" or "<<<3>>>", but neither the time in "[0-3秒]" nor the crowd in "[3个黑衣人]", nor people
 * called @007 and @3号.
 */
const MARKER = new RegExp([TYPED, COUNTED, ENCLOSED].join('|'), 'gi')

/**
 * The keys are lower case because markersIn lowers the word first. Each word that TYPED accepts
 * needs an entry here.
 */
const MARKER_TYPES: Record<string, MaterialType> = {
  图: 'image',
  图片: 'image',
  image: 'image',
  视频: 'video',
  video: 'video',
  音频: 'audio',
  audio: 'audio',
}

interface Marker {
  start: number
  end: number
  /** Of the material that it points at, if there is one. */
  index?: number
}

function markersIn(prompt: string, materials: readonly OmniReferenceMaterial[]): Marker[] {
  return [...prompt.matchAll(MARKER)].flatMap(
    ({ index: start, 0: text, 1: word, 2: ofType, 3: counted, 4: enclosed }) => {
      const type = word && MARKER_TYPES[word.toLowerCase()]
      const candidates = [...materials.keys()].filter((index) => !type || materials[index]!.type === type)
      const index = candidates[Number(ofType ?? counted ?? enclosed) - 1]
      // Beyond the list, @9527 is a name.
      return type || index !== undefined ? { start, end: start + text.length, index } : []
    },
  )
}

/** Whether the text ends with the label and a colon. */
function endsWithLabel(text: string, label: string): boolean {
  const trimmed = text.trimEnd()
  return /[:：]$/.test(trimmed) && trimmed.slice(0, -1).trimEnd().endsWith(label)
}

/**
 * With at least one marker that finds its material, the list follows the prompt; otherwise
 * pictures and videos come first and the whole prompt after them. Bound characters and sounds not
 * yet in the list follow at the end. In a marked prompt, a picture or video that has neither a
 * marker nor a binding is left out.
 */
export function buildMetaListFromPrompt(
  prompt: string,
  materials: readonly OmniReferenceMaterial[],
  characterVoiceBindings: readonly CanvasCharacterVoiceBinding[] = [],
): MetaEntry[] {
  const bindings = resolveCharacterVoiceBindings(materials, characterVoiceBindings)
  const markers = markersIn(prompt, materials)
  const marked = new Set(markers.map(({ index }) => index))
  // Typed markers beyond the list have no index. Left in the set, they would make a prompt such as
  // "看@视频3" count as marked, and its pictures would be lost.
  marked.delete(undefined)
  // Keeps voices and bound pictures from being added a second time. A marker repeated in the
  // prompt still adds its medium again.
  const used = new Set<number>()
  const list: MetaEntry[] = []

  function addText(text: string): void {
    // Blank pieces between markers are skipped, but other text keeps its spaces.
    if (text.trim()) list.push({ meta_type: 'text', text })
  }
  function addMaterial(index: number): void {
    list.push({ meta_type: materials[index]!.type, text: '', material_ref: { material_idx: index } })
    used.add(index)
  }
  function addVoice({ characterName, audioIndex }: ResolvedVoiceBinding): void {
    if (audioIndex === undefined || used.has(audioIndex)) return
    addText(`，${characterName}的音色：`)
    addMaterial(audioIndex)
  }
  function addImage(index: number, textBefore = ''): void {
    const ofImage = bindings.filter(({ imageIndex }) => imageIndex === index)
    const name = ofImage[0]?.characterName
    if (name && !endsWithLabel(textBefore, name)) addText(`${name}：`)
    addMaterial(index)
    // A voice that the prompt names comes at its own place.
    for (const binding of ofImage) if (!marked.has(binding.audioIndex)) addVoice(binding)
  }
  function addMarked(index: number, textBefore: string): void {
    const { type } = materials[index]!
    if (type === 'audio' && !endsWithLabel(textBefore, '音色')) {
      const speaker = bindings.findLast(({ audioIndex }) => audioIndex === index)
      addText(speaker ? `${speaker.characterName}的音色：` : '音色：')
    }
    if (type === 'image') addImage(index, textBefore)
    else addMaterial(index)
  }

  if (marked.size) {
    let position = 0
    for (const { start, end, index } of markers) {
      addText(prompt.slice(position, start))
      if (index !== undefined) addMarked(index, prompt.slice(0, start))
      position = end
    }
    addText(prompt.slice(position))
  } else {
    for (const [index, { type }] of materials.entries()) {
      if (type === 'image') addImage(index)
      else if (type === 'video') addMaterial(index)
    }
    addText(prompt.trim())
  }

  for (const binding of bindings) {
    // A voice already in the list settles the binding, and its picture is not added:
    // "音色：[音频1]，[2]远去" leaves out the first picture.
    if (binding.audioIndex !== undefined && used.has(binding.audioIndex)) continue
    if (!used.has(binding.imageIndex)) addImage(binding.imageIndex)
    addVoice(binding)
  }
  // Sounds that no marker or binding has placed come last, so none of them is lost.
  for (const [index, { type }] of materials.entries()) {
    if (type !== 'audio' || used.has(index)) continue
    addText('音色：')
    addMaterial(index)
  }
  return list
}
