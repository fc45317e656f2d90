// What the prompt of a split says of the episode, cut into beats that a sample can film.
import { dialogueColonIndex, isDialoguePrefix } from '@shared/storyboard/dialogue'
import { isNonSpeechLine } from '@shared/storyboard/screenplay-dialogue'
import { readSplitBlock } from '@shared/storyboard/split-prompt'
import { asRecord, asText, parseJson, recordList, trimmedList, type UnknownRecord } from '@shared/values'

export interface Beat {
  text: string
  /** Where it stands in the episode. */
  at: number
  isSpeech?: boolean
}

export interface SplitMaterial {
  source: string
  /** At least one. */
  people: string[]
  scene: string
  props: string[]
  /** In the order of the episode. */
  beats: Beat[]
}

const MAX_PEOPLE = 3
const MAX_BEAT_LENGTH = 60

/** Equal stretches of a list, one after the other. Some are empty when there are more parts than entries. */
export function share<T>(list: readonly T[], parts: number): T[][] {
  const start = (part: number) => Math.floor((part * list.length) / parts)
  return Array.from({ length: parts }, (_, part) => list.slice(start(part), start(part + 1)))
}

export const inOrder = (beats: readonly Beat[]) => beats.toSorted((a, b) => a.at - b.at)

export function speechBeat({ speaker, text }: UnknownRecord, source: string): Beat {
  const words = asText(text)
  return { text: `${asText(speaker)}：“${words.replace(/\s*\n\s*/g, ' ')}”`, at: source.indexOf(words), isSpeech: true }
}

function beatsOfLine(line: string, at: number): Beat[] {
  const colon = dialogueColonIndex(line)
  const words = line.slice(colon + 1).trim()
  const isNarration = /^[△▲]/.test(line)
  if (!isNarration && isNonSpeechLine(line)) return []
  // In a novel the words after a colon have their own quotation marks, and the line is filmed as it stands.
  if (colon > 0 && !/^[“"「]/.test(words) && isDialoguePrefix(line.slice(0, colon))) {
    return [{ text: `${line.slice(0, colon)}：“${words}”`, at, isSpeech: true }]
  }
  const sentences = line.replace(/^[△▲]\s*/, '').match(/[^。！？]+[。！？]*[”」]?/g) ?? []
  return sentences.map((sentence) => ({ text: sentence.replaceAll('|', ' ').trim().slice(0, MAX_BEAT_LENGTH), at }))
}

function readBeats(source: string): Beat[] {
  const lines = [...source.matchAll(/\S.*/g)]
  return lines.flatMap(({ 0: line, index }) => beatsOfLine(line.trim(), index)).filter(({ text }) => text)
}

/** The lines of a screenplay by their ids; none for a novel. */
export function readDialogue(prompt: string): UnknownRecord[] {
  const block =
    readSplitBlock(prompt, 'screenplay_dialogue_lock') || readSplitBlock(prompt, 'screenplay_dialogue_reference')
  return block.split('\n').flatMap((line) => recordList([parseJson(line)]))
}

export function readMaterial(prompt: string): SplitMaterial {
  const source = readSplitBlock(prompt, 'episode_source')
  const catalog = readSplitBlock(prompt, 'episode_asset_catalog')
  const named = (label: string) =>
    [...catalog.matchAll(new RegExp(`^${label}：(.+)$`, 'gm'))].map(([, name]) => asText(parseJson(name)))
  const project = asRecord(parseJson(readSplitBlock(prompt, 'project_name_catalog')))
  const dialogue = readDialogue(prompt)
  const beats = readBeats(source)

  const speakers = beats.flatMap(({ text, isSpeech }) => (isSpeech ? text.slice(0, dialogueColonIndex(text)) : []))
  const candidates = [named('人物'), trimmedList(project.characters).filter((name) => source.includes(name)), speakers]
  // A plan of the room takes no name with a note in parentheses.
  const people = (candidates.find(({ length }) => length > 0) ?? []).map((name) => name.replace(/[（(].*|\s*OS$/, ''))
  return {
    source,
    people: [...new Set(people.length ? people : ['主角'])].slice(0, MAX_PEOPLE),
    scene: named('场景')[0] ?? '本集场景',
    props: named('道具').slice(0, MAX_PEOPLE),
    // What is numbered must be said word for word.
    beats: dialogue.length
      ? inOrder([...beats.filter(({ isSpeech }) => !isSpeech), ...dialogue.map((line) => speechBeat(line, source))])
      : beats,
  }
}
