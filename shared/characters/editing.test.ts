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

test('待完善 goes when what was missing is there, and one that the author sets on a finished card stays', () => {
  const labels = (fields: CharacterFields) => fields.tags?.map(({ label }) => label)
  const blank = newCharacter({ name: '林晚' }, [])
  const begun = updatedCharacter(blank, { role: '信使', tags: [...blank.tags, { label: '冷静' }] })
  expect(labels(begun)).toEqual(['待完善', '冷静'])
  const finished = updatedCharacter(begun, { description: '替人送最后一封信。' })
  expect(labels(finished)).toEqual(['冷静'])
  expect(labels(updatedCharacter(finished, { tags: [{ label: '待完善' }] }))).toEqual(['待完善'])
  expect(labels(newCharacter({ role: '信使', description: '替人送信。' }, []))).toEqual([])
})
