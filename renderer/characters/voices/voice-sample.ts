// What a generated voice says, and how it is described to the voice model.
import type { AppStore } from '@renderer/store'
import type { ChapterRecord } from '@shared/chapters/types'
import { speechApart } from '@shared/characters/dossier'
import { type CharacterSubject, traitsSubjectOf } from '@shared/characters/image-prompt'
import { characterAgeProfileLabel } from '@shared/characters/labels'
import { shortNamesOf } from '@shared/characters/short-names'
import { ageInTexts, statedSex } from '@shared/characters/stated-traits'
import type { CharacterRecord } from '@shared/characters/types'
import { formatCharacterVoiceProfile, voiceSampleLine } from '@shared/characters/voice-profile'
import { buildAssetNameIndex, episodeAssetGroups } from '@shared/episodes/name-index'
import { readScriptLine } from '@shared/screenplay/script-line'
import { isInWords } from '@shared/screenplay/spoken-characters'
import { spokenLines } from '@shared/screenplay/spoken-lines'
import { writtenText } from '@shared/stand-ins/texts'
import { getPlainTextFromEditorContent } from '@shared/text/plain-text'
import { foldCase } from '@shared/text/search'
import { uniqueTrimmedList } from '@shared/values'

export const DEFAULT_SAMPLE_LINE = '你好，我已经准备好了。'
/** As many as a whole short drama has. In the prose of a novel nobody speaks with the name in front. */
const SEARCHED_CHAPTERS = 100
const AFTER_NAME =
  /^\s*(?:(?:（[^）]*）|\([^)]*\))\s*)*[：:]\s*(?:\([^)]*\)\s*)?[“‘「『"']?((?:[^”’」』"']|(?<=[a-z])[’'](?=[a-z]))*)/i

export const normalizeVoiceSample = (text: string) => voiceSampleLine(text) || DEFAULT_SAMPLE_LINE

const INTRODUCTION = /^我是.*，接下来由我来完成。$/

/** Without a line that was only proposed. Saved, that would outlive the name in it, and pass for words from the book. */
export const ownSampleLine = (line = '') => (line === DEFAULT_SAMPLE_LINE || INTRODUCTION.test(line) ? '' : line)

export function storedVoiceSample({ defaultVoiceProfile, voiceReference }: CharacterRecord): string {
  return ownSampleLine(defaultVoiceProfile.sampleText) || ownSampleLine(voiceReference?.sampleText)
}

/** What is sent for an empty field: sex, age or a text made from the name, the introduction, and the way of speaking. */
const STAND_IN =
  /^(?:性别：[男女]；)?(?:年龄：[^；]*；)?(?:人物年龄：[^；]*(?:；(?:角色简介|说话方式)：.*)?$|为角色“.*”配一个贴合身份与性格的声音(?:[，。；]|$))/

/** Taken into the form, a stand-in would be saved as the author's own, and no longer follow the character. */
export function storedVoiceDescription({ defaultVoiceProfile, voiceReference }: CharacterRecord): string {
  const ofVoice = voiceReference?.voiceDescription ?? ''
  return defaultVoiceProfile.description || (STAND_IN.test(ofVoice) ? '' : ofVoice)
}

/** A long name would leave no room for the rest, and a line cut in the middle is nobody's introduction. */
export function introductionLine(name: string): string {
  const line = `我是${name.trim()}，接下来由我来完成。`
  return name.trim() && normalizeVoiceSample(line) === line ? line : DEFAULT_SAMPLE_LINE
}

/**
 * The first thing that the character says in a line written as `名字：台词` or `名字（神态）：台词`. Above its first scene, a
 * script introduces its people: 林晚：女，二十六岁。
 */
export function findSpeech(text: string, ...names: string[]): { line: string; isInScene: boolean } | undefined {
  const lines = spokenLines(text).map((line) => line.text)
  let firstScene: number | undefined
  for (const [at, line] of lines.entries()) {
    const spoken = line.trimStart().replace(/^@/, '')
    const name = names.find((one) => foldCase(spoken).startsWith(foldCase(one)))
    const dialogue = name && AFTER_NAME.exec(spoken.slice(name.length))?.[1]?.trim()
    if (!dialogue) continue
    firstScene ??= lines.findIndex((other) => readScriptLine(other).heading)
    if (at > firstScene) return { line: normalizeVoiceSample(dialogue), isInScene: firstScene >= 0 }
  }
  return undefined
}

/**
 * Those that the character is known to appear in come first. A chapter may have got another title since. One without scenes
 * may be the list of the cast.
 */
export async function findSpokenLineInChapters(store: AppStore, character: CharacterRecord, isWanted: () => boolean) {
  const [name, projectId] = [character.name.trim(), store.selectedProjectId]
  const titles = new Set(uniqueTrimmedList([character.firstSeenTitle, ...character.chapterTitles]))
  const isKnown = ({ title }: ChapterRecord) => titles.has(title.trim())
  const chapters = store.chapters.toSorted((a, b) => Number(isKnown(b)) - Number(isKnown(a)))
  const index = buildAssetNameIndex(episodeAssetGroups({ characters: store.characters, scenes: [] }))
  const short = shortNamesOf(name).filter((called) => index.find('character', called).has(character.id))
  let outside: string | undefined
  for (const chapter of name ? chapters.slice(0, SEARCHED_CHAPTERS) : []) {
    if (!isWanted()) break
    const content = (await store.peekChapterBody(chapter, projectId)) ?? ''
    const speech = findSpeech(getPlainTextFromEditorContent(content), name, ...short)
    if (speech?.isInScene) return speech.line
    outside ??= speech?.line
  }
  return outside
}

const oneLine = (text: string) =>
  text
    .replace(/\s+/g, ' ')
    .replace(/。? *$/, '')
    .trim()

type VoiceSubject = CharacterSubject & Pick<CharacterRecord, 'ageProfile' | 'defaultVoiceProfile'>

/** Where nobody has described the voice, it is told from age, introduction, and how the card says that one speaks. */
function standInFor({ name, description, defaultVoiceProfile }: VoiceSubject, ageLine: string): string {
  const { speech, others } = speechApart(writtenText(description))
  const manner = speech ? '' : `${isInWords(defaultVoiceProfile.sampleText) ? '' : '，普通话'}，吐字清楚，语气自然`
  const introduction = oneLine(others).slice(0, 120)
  const subject = ageLine || `为角色“${name.trim()}”配一个贴合身份与性格的声音${manner}`
  const told = [introduction && `角色简介：${introduction}`, speech && `说话方式：${oneLine(speech)}`]
  return [subject, ...told].filter(Boolean).join('；')
}

export function buildEffectiveCharacterVoiceDescription(character: VoiceSubject): string {
  const age = characterAgeProfileLabel(character)
  const [ageLine, voice] = [age && `人物年龄：${age}`, formatCharacterVoiceProfile(character.defaultVoiceProfile)]
  // A description that the form took over from the current voice names the age already.
  const described = voice.includes(ageLine) ? [voice] : [ageLine, voice]
  const text = voice ? described.join('；') : standInFor(character, ageLine)
  const subject = traitsSubjectOf(character)
  const sex = /[男女]/.test(voice) ? '' : statedSex(subject)
  const told = age || /岁|声音年龄/.test(voice) ? '' : ageInTexts(subject)
  return [sex && `性别：${sex}`, told && `年龄：${told}`, text].filter(Boolean).join('；')
}
