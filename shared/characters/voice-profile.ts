/*
 * Turns stored, possibly malformed voice data into profiles with bounded fields and derives
 * everything else from that form. Reading trims each trait, attaches the grounds and composes a
 * description where none is stored; formatting returns that description, and merging normalizes
 * both sides, combines them and normalizes the result again. Apart from this path, a sample text
 * is cut to one short spoken line.
 */
import { isInWords } from '@shared/screenplay/spoken-characters'
import { wholeWords } from '@shared/text/language'
import { asRecord, trimmedText, uniqueTrimmedList } from '@shared/values'
import { mergeProfileGrounds, rankProfiles, readProfileGrounds } from './profile-grounds'
import type { CharacterProfileGrounds, CharacterVoiceProfile } from './types'

type VoiceTraits = Omit<CharacterVoiceProfile, keyof CharacterProfileGrounds>

/** In code points, the closing mark included. */
export const CHARACTER_VOICE_SAMPLE_MAX_CHARACTERS = 21
/**
 * Exactly 21 code points with its closing mark, so it just fits the limit above.
 */
export const DEFAULT_VOICE_SAMPLE = '你好，我已经准备好了，接下来我会保持冷静。'

/** In as much time one says so many letters. */
const MAX_IN_WORDS = 60

/** What a voice says to be heard. Nothing where the text holds no words. */
export function voiceSampleLine(text: string): string {
  const line = text.trim().replace(/^[，。！？!?；;：:、\s]+/, '')
  if (isInWords(line)) {
    // Closing punctuation goes before the cut, so that "Hello, " becomes "Hello." and not
    // "Hello,.". The added period may make the line one longer than MAX_IN_WORDS, which readTraits
    // allows for.
    const said = wholeWords(line.replace(/[\s,.;:，。、；：]+$/, ''), MAX_IN_WORDS)
    return /[!?…]$/.test(said) ? said : `${said}.`
  }
  // Spreading splits by code point, so no surrogate pair is halved. One place stays free for the
  // mark: 20 characters and "。" make 21.
  const words = [...line]
    .slice(0, CHARACTER_VOICE_SAMPLE_MAX_CHARACTERS - 1)
    .join('')
    .replace(/(?<![，、；;：:\s])[，、；;：:\s]+$/, '')
  // An empty result stays empty instead of becoming a lone "。".
  return !words || /[。！？!?…⋯]$/.test(words) ? words : `${words}。`
}

export const MAX_VOICE_DESCRIPTION_LENGTH = 600
/**
 * Lower than the limit for a description, so merging can shorten one of 600 characters to 240.
 */
const MAX_MERGED_TEXT_LENGTH = 240

/** The fields that describe the sound, each with the words that lead it in a sentence. */
const SOUND_PHRASES = [
  ['voiceAge', '声音年龄为'],
  ['language', '使用'],
  ['accent', '带'],
  ['pitch', '音高'],
  ['timbre', '音色'],
  ['pace', '语速节奏'],
  ['articulation', '咬字'],
  ['resonance', '共鸣与气息'],
  ['baselineTone', '正常语气'],
] as const
/**
 * Derived from SOUND_PHRASES, so a field added there also counts in saysAnything and in merging;
 * readTraits must be extended by hand.
 */
const TEXT_FIELDS = ['description', ...SOUND_PHRASES.map(([field]) => field), 'sampleText'] as const

/**
 * Builds a new object, which normalizing may then change freely. A stored sample is cut to 61 code
 * points in a language written in words, otherwise to 21, and blanks left at the cut are trimmed.
 */
function readTraits(value: unknown): VoiceTraits {
  const stored = asRecord(value)
  return {
    description: trimmedText(stored.description, MAX_VOICE_DESCRIPTION_LENGTH),
    voiceAge: trimmedText(stored.voiceAge, 120),
    language: trimmedText(stored.language, 120),
    accent: trimmedText(stored.accent, 160),
    pitch: trimmedText(stored.pitch, 120),
    timbre: trimmedText(stored.timbre, 240),
    pace: trimmedText(stored.pace, 160),
    articulation: trimmedText(stored.articulation, 240),
    resonance: trimmedText(stored.resonance, 160),
    baselineTone: trimmedText(stored.baselineTone, 240),
    speechHabits: uniqueTrimmedList(stored.speechHabits, { maxItems: 8, maxLength: 120 }),
    sampleText: [...trimmedText(stored.sampleText, 200)]
      .slice(0, isInWords(trimmedText(stored.sampleText)) ? MAX_IN_WORDS + 1 : CHARACTER_VOICE_SAMPLE_MAX_CHARACTERS)
      .join('')
      .trimEnd(),
  }
}

function saysAnything(traits: VoiceTraits): boolean {
  return traits.speechHabits.length > 0 || TEXT_FIELDS.some((field) => traits[field])
}

/** The single fields as one sentence, whatever the profile's own description says. */
export function formatLegacyCharacterVoiceProfile(traits: VoiceTraits): string {
  // A pitch of "低沉" and a pace of "缓慢" give "音高低沉，语速节奏缓慢". Empty fields leave no phrase, and the
  // sample text is not part of the sentence.
  const phrases = SOUND_PHRASES.filter(([field]) => traits[field]).map(([field, lead]) => lead + traits[field])
  if (traits.speechHabits.length) phrases.push(`说话习惯为${traits.speechHabits.join('、')}`)
  return phrases.join('，')
}

export function createEmptyCharacterVoiceProfile(): CharacterVoiceProfile {
  return normalizeCharacterVoiceProfile(undefined)
}

export function normalizeCharacterVoiceProfile(value: unknown): CharacterVoiceProfile {
  const traits = readTraits(value)
  // A profile that says nothing loses whatever grounds were stored with it, so it cannot outrank
  // one with content by an old confidence.
  const grounds: CharacterProfileGrounds = saysAnything(traits)
    ? readProfileGrounds(asRecord(value))
    : { basis: 'unspecified', evidence: [], confidence: 0 }
  // Only an empty description is filled. With nothing but a sample text, it stays empty.
  traits.description ||= trimmedText(formatLegacyCharacterVoiceProfile(traits), MAX_VOICE_DESCRIPTION_LENGTH)
  return Object.assign(traits, grounds)
}

export function formatCharacterVoiceProfile(value: unknown): string {
  return normalizeCharacterVoiceProfile(value).description
}

/** The better grounded profile wins; the other only fills its gaps. */
export function mergeCharacterVoiceProfiles(left: unknown, right: unknown): CharacterVoiceProfile {
  const [preferred, other] = rankProfiles(normalizeCharacterVoiceProfile(left), normalizeCharacterVoiceProfile(right))
  // Without grounds of its own, the other profile fills no gaps either.
  if (other.basis === 'unspecified') return preferred

  const texts = TEXT_FIELDS.map((field) => [
    field,
    trimmedText(preferred[field] || other[field], MAX_MERGED_TEXT_LENGTH),
  ])
  // Normalizing again applies the limits of the single fields, such as 120 for pitch, and the
  // limit of 8 habits, for which the preferred ones are listed first.
  return normalizeCharacterVoiceProfile({
    ...Object.fromEntries(texts),
    speechHabits: [...preferred.speechHabits, ...other.speechHabits],
    ...mergeProfileGrounds(preferred, other),
  })
}
