/*
 * Feeds stored characters with wrong types, duplicates, foreign paths and missing fields through
 * normalizing, and then merges, clears or replaces parts of them. One messy card serves several
 * tests: it is read with and without a project, passed through twice, and stripped of its
 * descriptions. `toMatchObject` checks only the fields it names, so `toEqual` or `toBe` stands
 * where a leftover key or a needless copy has to fail.
 */
import { describe, expect, test } from 'vitest'
import {
  laterCharacterAge,
  mergeCharacterAgeProfiles,
  normalizeCharacterAgeProfile,
  normalizeLifeStage,
} from './age-profile'
import {
  buildLegacyBaseAppearance,
  clearCharacterVisualDescriptions,
  normalizeCharacterAppearanceState,
} from './appearance'
import { cloneCharacters, normalizeCharacter } from './normalize'
import type { CharacterAgeProfile } from './types'
import { mergeCharacterVoiceProfiles, normalizeCharacterVoiceProfile } from './voice-profile'
import { appendCharacterVoiceCandidate, type CharacterVoices, replaceCharacterVoiceReference } from './voice-reference'

const VOICES = 'assets/projects/p1/characters/c1/voices'
/**
 * An `explicit` age needs such a quotation. The messy card gives none for its age, which therefore
 * comes out as `inferred`, with a confidence of 0.65 and not 0.9.
 */
const evidence = [{ chapterTitle: '第1章', snippet: '她二十岁' }]

/**
 * The tag `{ 0: '配', 1: '角' }` is what spreading a string into an object leaves; it is put
 * together again as 配角.
 */
const messyCharacter = {
  id: 'c1',
  name: '林晚',
  role: 7,
  importance: 'lead',
  addedLater: { kept: true },
  tags: ['主角', ' 主角 ', { label: '反派', tone: 'danger' }, { 0: '配', 1: '角' }, { label: '旧', tone: 'pink' }, 3],
  assetKind: ' crowd ',
  assetEligible: 0,
  identityAnchors: { face: '鹅蛋脸' },
  sourceEvidence: [...evidence, ...evidence, { chapterTitle: '第2章' }],
  chapterTitles: [' 第1章 ', ''],
  appearanceDescription: ' 白衣 ',
  characterImages: [' a.png', 'a.png', 'Linear-Gradient(red, blue)'],
  assetCompliance: { 'a.png': { status: 'ACTIVE', errorMessage: ' ' }, 'b.png': { status: 'done' }, ' ': {}, c: 1 },
  baseAppearanceId: 'gone',
  appearanceVariants: [
    'text',
    { id: 'look-a', reviewStatus: 'draft', evidence: [{ chapterId: 'ch1' }], confidence: 3 },
    { id: 'look-a', name: '重复' },
    { id: ' ' },
    { id: 'look-b', kind: '换装', isBase: true },
  ],
  ageProfile: { lifeStage: '成年人', basis: 'explicit', confidence: '0.9' },
  defaultVoiceProfile: { pitch: '低沉', speechHabits: ['爱反问', '爱反问'], sampleText: '😀'.repeat(30) },
  voiceReference: {
    audioPath: `${VOICES}/a.wav`.replaceAll('/', '\\'),
    source: 'generated',
    sha256: 'ABCDEF0123456789FF',
    durationSec: 5000,
    updatedAt: '2026-01-02',
    generationParams: { apiKey: 'k', Authorization: 'a', maxTokens: 1, base_url: 'u', sampleRate: 24000, list: [] },
  },
  voiceReferenceHistory: [
    { audioPath: `${VOICES}/b.wav` },
    { audioPath: `${VOICES}/b.wav` },
    { audioPath: `${VOICES}/../../c2/voices/x.wav` },
    { audioPath: 'media/a.wav' },
    { audioPath: 'assets/projects/p1/characters/c2/voices/other.wav' },
  ],
}

describe('a stored character', () => {
  const character = normalizeCharacter(messyCharacter, { projectId: 'p1' })

  test('comes out in one shape and keeps unknown fields', () => {
    // look-a is second in the stored list, behind 'text', and is named 形象 2 although it comes out
    // first. Each 😀 takes two UTF-16 units, and the 21 that remain are whole. The voice's id has
    // the first 16 characters of the hash in their stored capitals, while `sha256` is put in lower
    // case.
    expect(character).toMatchObject({
      role: '',
      addedLater: { kept: true },
      assetKind: 'crowd',
      assetEligible: true,
      identityAnchors: { face: '鹅蛋脸', hair: '' },
      sourceEvidence: evidence,
      chapterTitles: ['第1章'],
      appearanceDescription: '白衣',
      characterImages: ['a.png'],
      baseAppearanceId: 'look-b',
      appearanceVariants: [
        { id: 'look-a', name: '形象 2', kind: 'other', reviewStatus: 'confirmed', evidence: [], confidence: 1 },
        { id: 'look-b', kind: 'costume', isBase: true },
      ],
      ageProfile: { lifeStage: 'adult', basis: 'inferred', confidence: 0.65 },
      defaultVoiceProfile: {
        description: '音高低沉，说话习惯为爱反问',
        sampleText: '😀'.repeat(21),
        basis: 'inferred',
      },
      voiceReference: {
        id: 'voice-ABCDEF0123456789',
        audioPath: `${VOICES}/a.wav`,
        fileName: 'a.wav',
        sha256: 'abcdef0123456789ff',
        durationSec: 3600,
        provider: 'volcengine-speech',
        createdAt: '2026-01-02T00:00:00.000Z',
      },
      voiceReferenceHistory: [{ fileName: 'b.wav', provider: '' }],
    })
    expect(character).not.toHaveProperty('importance')
    // `toMatchObject` would let the unknown tone of 旧 pass.
    expect(character.tags).toEqual([
      { label: '主角' },
      { label: '反派', tone: 'danger' },
      { label: '配角' },
      { label: '旧' },
    ])
    expect(character.assetCompliance).toEqual({ 'a.png': { status: 'active' }, 'b.png': { status: 'pending' } })
    // Being a plain number is not enough to stay: `maxTokens` goes, `sampleRate` is kept.
    expect(character.voiceReference?.generationParams).toEqual({ sampleRate: 24000 })
  })

  test("keeps a voice in another character's folder while no project is named", () => {
    // The path with `..` and the one under `media/` are dropped here too. Only the voice in c2's
    // folder depends on `projectId`.
    const history = normalizeCharacter(messyCharacter).voiceReferenceHistory
    expect(history.map((voice) => voice.fileName)).toEqual(['b.wav', 'other.wav'])
  })

  test('is not changed by a second pass, also where a cut ends in a blank or a sentence outgrows its field', () => {
    // Cut to 20 characters this ends in a blank, and with 字 in front the same happens at odd
    // lengths such as 21. A cut that left the blank there would give the second pass something to
    // trim.
    const long = '字 '.repeat(400)
    const wordy = { timbre: long, articulation: long, baselineTone: long, sampleText: `字${long}` }
    const once = cloneCharacters([messyCharacter, null, { defaultVoiceProfile: wordy }])
    expect(JSON.stringify(cloneCharacters(once))).toBe(JSON.stringify(once))
  })
})

// The list comes out sorted and no order occurs twice: the second 5 moves on to 6. `undefined` and
// '7' are not numbers and give way to the place in the list, 0 and 2. Gaps and negative orders
// stay.
test.each([
  { stored: [5, 5, 2], expected: ['c:2', 'a:5', 'b:6'] },
  { stored: [undefined, 1.5, '7'], expected: ['a:0', 'b:1', 'c:2'] },
  { stored: [1, 10, -3], expected: ['c:-3', 'a:1', 'b:10'] },
])('the orders $stored become $expected', ({ stored, expected }) => {
  const characters = cloneCharacters(stored.map((sortOrder, index) => ({ id: 'abc'[index], sortOrder })))
  expect(characters.map(({ id, sortOrder }) => `${id}:${sortOrder}`)).toEqual(expected)
})

// `baseAppearanceId` outranks the flags. Without it the first flagged look counts, then one named
// 基础形象, and failing these the first of the list, even an injury. An empty list empties the id as
// well.
test.each([
  ['b', [{ id: 'a', isBase: true }, { id: 'b' }], ['b']],
  ['', [{ id: 'a' }, { id: 'b', isBase: true }, { id: 'c', isBase: true }], ['b']],
  [
    '',
    [
      { id: 'a', name: '战损', kind: 'injury' },
      { id: 'b', name: '基础形象' },
    ],
    ['b'],
  ],
  ['', [{ id: 'a', name: '战损', kind: 'injury' }, { id: 'b' }], ['a']],
  ['a', [], []],
])('one look is the base (%#)', (baseAppearanceId, appearanceVariants, expected) => {
  const state = normalizeCharacterAppearanceState({ baseAppearanceId, appearanceVariants })
  expect(state.appearanceVariants.filter((look) => look.isBase).map((look) => look.id)).toEqual(expected)
  expect(state.baseAppearanceId).toBe(expected[0] ?? '')
})

test('clearing descriptions keeps the images and leaves other characters alone', () => {
  const base = buildLegacyBaseAppearance({
    characterId: 'c1',
    appearanceDescription: '白衣',
    characterImages: ['a.png'],
  })
  expect(base).toMatchObject({ id: 'c1-appearance-base', name: '基础形象', kind: 'base', generationPrompt: '白衣' })
  const list = cloneCharacters([{ ...messyCharacter, appearanceVariants: [base] }, { id: 'c2' }])

  // The padded id still finds c1, and the blank one clears nobody.
  const { characters, clearedCount } = clearCharacterVisualDescriptions(list, [' c1 ', ''], 'now')
  expect(clearedCount).toBe(1)
  expect(characters[0]).toMatchObject({
    appearanceDescription: '',
    identityAnchors: { face: '' },
    appearanceVariants: [{ stableTraits: '', generationPrompt: '', images: ['a.png'], updatedAt: 'now' }],
  })
  // The very same object, so identity shows that nothing in it has changed; the next line asks
  // this of the whole list.
  expect(characters[1]).toBe(list[1])
  expect(clearCharacterVisualDescriptions(list, ['nobody']).characters).toBe(list)
})

describe('changing the voice', () => {
  const sample = (name: string) => ({ audioPath: `${VOICES}/${name}.wav`, sha256: name })
  // The current voice comes first, and an absent one adds nothing to the string.
  const names = ({ current, history }: CharacterVoices) => [current, ...history].map((voice) => voice?.sha256).join('')

  // With a as the current voice, a generated c goes to the head of the history, while an uploaded
  // c takes over and pushes a there. c was in the history already and is moved, not doubled.
  // `../x` leads out of the voices folder, so the voices stay as they were.
  test.each([
    ['generated', '', 'b', 'bc'],
    ['generated', 'a', 'c', 'acb'],
    ['generated', 'a', 'a', 'abc'],
    ['generated', 'a', '../x', 'abc'],
    ['uploaded', 'a', 'c', 'cab'],
    ['uploaded', 'a', '../x', 'abc'],
  ])('a %s sample with current "%s": %s gives %s', (source, current, next, expected) => {
    const change = source === 'generated' ? appendCharacterVoiceCandidate : replaceCharacterVoiceReference
    const voices = change({
      current: current && sample(current),
      next: sample(next),
      history: [sample('b'), sample('c')],
      projectId: 'p1',
      characterId: 'c1',
    })
    expect(names(voices)).toBe(expected)
  })
})

describe('profiles', () => {
  test('of two stages in one text the earlier counts', () => {
    // 未成年 contains 成年, which alone would mean an adult, so the longer word has to win. The English
    // 'Adult' with its capital is not recognized.
    const stages = ['青年至中年', '未成年少年', '未成年', '中年男性', 'Adult'].map(normalizeLifeStage)
    expect(stages).toEqual(['young-adult', 'teen', 'teen', 'middle-aged', 'unknown'])
  })

  test('an age grows with the book, and a remembered childhood makes nobody younger', () => {
    // The evidence is needed to keep `explicit` from being lowered to `inferred`.
    const at = (ageDescription: string, lifeStage = 'unknown', basis = 'explicit') =>
      normalizeCharacterAgeProfile({
        ageDescription,
        lifeStage,
        basis,
        evidence: [{ chapterTitle: '1', snippet: '1' }],
      })
    const told = (earlier: CharacterAgeProfile, later: CharacterAgeProfile) =>
      laterCharacterAge(earlier, later).ageDescription
    expect(told(at('九岁', 'child'), at('二十四岁'))).toBe('二十四岁')
    expect(told(at('二十四岁'), at('9岁'))).toBe('二十四岁')
    // An inferred later stage replaces a stated childhood, but in the next line it does not
    // replace a stated 二十四岁.
    expect(told(at('九岁', 'child'), at('年轻人', 'young-adult', 'inferred'))).toBe('年轻人')
    expect(told(at('二十四岁', 'young-adult'), at('中年', 'middle-aged', 'inferred'))).toBe('二十四岁')
    expect(told({ ...at('九岁'), isAuthors: true }, at('二十四岁'))).toBe('九岁')
  })

  test('evidence beats confidence, a tie goes to the first, and the loser fills gaps', () => {
    const guess = { lifeStage: 'teen', ageDescription: '十七八岁', confidence: 0.9 }
    const stated = { ageDescription: '十八岁', basis: 'explicit', evidence, confidence: 0.3 }
    // `stated` wins with 0.3 because it has evidence, and takes only the missing life stage from
    // `guess`. The confidence is neither 0.3 nor the 0.9 that `guess` claims without evidence.
    expect(mergeCharacterAgeProfiles(guess, stated)).toEqual({ ...stated, lifeStage: 'teen', confidence: 0.65 })
    expect(mergeCharacterAgeProfiles(guess, { ...guess, lifeStage: 'adult' }).lifeStage).toBe('teen')
    expect(mergeCharacterAgeProfiles(null, stated)).toMatchObject(stated)
  })

  test('a voice description is cut only when two voices are really merged', () => {
    const first = { description: '声'.repeat(300), speechHabits: [...'abcde'], confidence: 0.6 }
    const second = { pitch: '低沉', speechHabits: [...'defghi'], confidence: 0.5 }
    // `first` leads by its confidence of 0.6, although it is passed second. Its habits a to e come
    // first, then f, g and h; the repeated d and e are skipped, and i falls to the limit of eight.
    expect(mergeCharacterVoiceProfiles(second, first)).toMatchObject({
      description: '声'.repeat(240),
      pitch: '低沉',
      speechHabits: [...'abcdefgh'],
    })
    expect(mergeCharacterVoiceProfiles({}, first)).toEqual(normalizeCharacterVoiceProfile(first))
  })
})
