/*
 * Pins how names and aliases lead to a character: the alias index keeps all owners of a shared
 * alias, while the lookup answers '' rather than choose between two.
 */
import { expect, test } from 'vitest'
import { buildCharacterAliasIndex, buildCharacterAppearanceLookup } from './name-index'

test('aliases lead to the names that list them', () => {
  // 小晚 is one key with or without 《》. An alias equal to its own card's name, a blank alias and the
  // whole entry without a name drop out.
  const index = buildCharacterAliasIndex([
    { name: '“林 晚”', aliases: ['小晚', '林晚', ' '] },
    { name: 'Ａｎｎ', aliases: ['《小晚》'] },
    { name: ' ', aliases: ['无名'] },
  ])
  expect(index).toEqual({
    primaryNames: new Set(['林晚', 'ann']),
    aliasOwners: new Map([['小晚', new Set(['林晚', 'ann'])]]),
  })
})

/**
 * lin's alias 周叔 counts for nothing, because another card bears it as its name.
 */
const lookup = buildCharacterAppearanceLookup(
  [
    { id: 'lin', name: '林晚', aliases: ['信使', '小晚', '周叔', '掌柜'], longTextIdentityId: 'e1' },
    { id: 'zhou', name: '周叔', aliases: ['信使'] },
  ],
  ['掌柜'],
)

test.each([
  ['a name, which outranks an alias', { characterName: '周 叔' }, 'zhou'],
  ['an alias', { characterName: '小晚' }, 'lin'],
  ['a shared alias', { characterName: '信使' }, ''],
  ["an alias that is a candidate's name", { characterName: '掌柜' }, ''],
  ['an identity', { characterName: '周叔', longTextIdentityId: 'e1' }, 'lin'],
  ['an unknown identity', { characterName: '周叔', longTextIdentityId: 'e2' }, ''],
])('the owner of a look by %s', (_, candidate, id) => expect(lookup(candidate)).toBe(id))
