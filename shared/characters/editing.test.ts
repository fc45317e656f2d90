import { expect, test } from 'vitest'
import { type CharacterFields, newCharacter, updatedCharacter } from './editing'

test('an edit trims its texts, and sets every field that it gives, also one that a later version added', () => {
  const texts = {
    role: ' 信使 ',
    englishName: ' Lin ',
    assetCode: ' CHAR-7 ',
    firstSeenScene: ' 渡口 ',
    firstSeenTitle: ' 夜渡 ',
    currentAppearanceCode: ' L1 ',
  }
  const trimmed = Object.fromEntries(Object.entries(texts).map(([name, text]) => [name, text.trim()]))
  const fields = { ...texts, name: ' 林晚 ', addedLater: ['甲'] } as CharacterFields
  const created = newCharacter(fields, [])
  expect(created).toMatchObject({ ...trimmed, name: '林晚', addedLater: ['甲'] })

  const cleared = { englishName: ' ', name: ' ', addedLater: ['乙'], id: 'other', sortOrder: 9 } as CharacterFields
  const expected = { ...created, englishName: '', addedLater: ['乙'] }
  expect(updatedCharacter(created, cleared)).toEqual(expected)
  expect(updatedCharacter(created, { ...texts, role: undefined })).toEqual(created)
})
