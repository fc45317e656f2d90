/*
 * Feeds short Chinese texts and a cast of three to findNarrator and checks whose name comes back,
 * or that none does. The narrator has to follow from what 我 says, how others speak, the lead's
 * place in the cast, or the card.
 */
import { expect, it } from 'vitest'
import { findNarrator } from './narrator'

const person = (name: string, more = {}) => ({ id: name, name, isDeclared: false, isLead: false, ...more })
const cast = [person('何秀兰', { isLead: true }), person('顾文清'), person('孙红霞')]
/**
 * Holds 我 three times, the least that isToldByMe accepts, so a text built on it counts as first
 * person.
 */
const I = '我把门关上，我没有点灯，我数着墙上的裂缝。'

it.each([
  ['she says her name', [`${I}我叫何秀兰。孙红霞走了。`], '何秀兰'],
  ['somebody calls her', [`${I}\n“秀兰，你来。”顾文清对我说。`], '何秀兰'],
  ['the lead is called by others only, for chapters', [`${I}“秀兰呢？”`, I, `${I}顾文清走了。`], '何秀兰'],
  ['in an interlude the lead is spoken of', [`番外\n${I}“秀兰呢？”`, I, I], undefined],
  [
    'the chapter before was told by the one whom this tells of',
    [`${I}我叫顾文清。秀兰走了。`, `${I}我叫何秀兰。文清走了。`],
    undefined,
  ],
  ['nobody is named', [I], undefined],
  ['only speeches say 我', ['何秀兰说：“我来，我去，我不怕，我叫孙红霞。”'], undefined],
  [
    'a script has no narrator',
    ['女人：我是何秀兰。\n男人（冷笑）：我不信，我要看证件。\n女人：我没有骗你。'],
    undefined,
  ],
  ['a stranger gives his name', [`${I}“我是老周。”顾文清和孙红霞都笑了。`], undefined],
])('%s', (_case, texts, narrator) => {
  expect(findNarrator(texts, cast)?.name).toBe(narrator)
})

it('believes the card, unless the text speaks of that person', () => {
  const declared = [person('何秀兰', { isDeclared: true }), person('顾文清')]
  expect(findNarrator([I], declared)?.name).toBe('何秀兰')
  // 秀兰 is read as 何秀兰, and whoever is spoken of like others is ruled out before isDeclared is
  // looked at.
  expect(findNarrator([`${I}秀兰走了。`], declared)).toBeUndefined()
})
