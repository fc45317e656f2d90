import type { AppStore } from '@renderer/store'
import type { ChapterRecord } from '@shared/chapters/types'
import { normalizeCharacterAgeProfile } from '@shared/characters/age-profile'
import { aChapter, aCharacter } from '@shared/testing/builders'
import { expect, test } from 'vitest'
import {
  buildEffectiveCharacterVoiceDescription,
  findSpokenLineInChapters,
  storedVoiceDescription,
} from './voice-sample'

const SPEECH = '【说话方式】烟嗓沙哑，东北口音。'
const aged = normalizeCharacterAgeProfile({ ageDescription: '五十岁', basis: 'explicit' })

test.each([
  [
    { description: `【身份】工头。\n${SPEECH}`, ageProfile: aged },
    '人物年龄：五十岁；角色简介：工头；说话方式：烟嗓沙哑，东北口音',
  ],
  [{ description: '工头，声音沙哑。', ageProfile: aged }, '人物年龄：五十岁；角色简介：工头，声音沙哑'],
  [
    { description: `【身份】女扮男装的工头。\n【外貌】所选范围未交代。\n${SPEECH}` },
    '性别：女；为角色“林晚”配一个贴合身份与性格的声音；角色简介：女扮男装的工头；说话方式：烟嗓沙哑，东北口音',
  ],
  [{ description: '待补充角色描述' }, '为角色“林晚”配一个贴合身份与性格的声音，普通话，吐字清楚，语气自然'],
  [{ description: SPEECH }, '为角色“林晚”配一个贴合身份与性格的声音；说话方式：烟嗓沙哑，东北口音'],
])(
  'nobody has described the voice of %j, and what stands in for it is never taken for the author’s',
  (fields, told) => {
    const character = aCharacter({ name: '林晚', role: '', ...fields })
    const voiceDescription = buildEffectiveCharacterVoiceDescription(character)
    expect(voiceDescription).toBe(told)
    const voiceReference = { ...character.voiceReference, voiceDescription } as typeof character.voiceReference
    expect(storedVoiceDescription({ ...character, voiceReference })).toBe('')
  },
)

test('a voice says what the character says in a scene, and not how the list of the cast introduces him', async () => {
  const bodies = ['007：男，三十岁', '1-1 夜 外 码头\n007（低声）：到了\n\nHARPER\nJust drive!']
  const chapters = bodies.map((content, at) => aChapter({ id: `c${at}`, content }))
  const characters = ['007', 'Harper Quinn'].map((name) => aCharacter({ id: name, name }))
  const store = {
    chapters,
    characters,
    peekChapterBody: async ({ content }: ChapterRecord) => content,
  } as unknown as AppStore
  const spoken = characters.map((character) => findSpokenLineInChapters(store, character, () => true))
  expect(await Promise.all(spoken)).toEqual(['到了。', 'Just drive!'])
})
