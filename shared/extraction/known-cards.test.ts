import { aCharacter, aWorkspace } from '@shared/testing/builders'
import { expect, it } from 'vitest'
import { describeKnownCards, knownCardsOf } from './known-cards'

it('tells by which names the author and his people know somebody, and every name before more of the first', () => {
  const marquis = aCharacter({
    id: 'shen',
    name: '沈怀远',
    role: '永昌侯',
    tags: [{ label: '别名：沈砚' }, { label: '沉稳' }],
    description: '【身份】靖远年间的永昌侯，家中人称侯爷，为人称道。\n绰号铁面，匀称高大。',
  })
  const maid = aCharacter({ id: 'cui', name: '翠儿', role: '待设定', description: '' })
  const known = knownCardsOf(aWorkspace({ characters: [marquis, maid] }), ['characters', 'props'])
  expect(known).toEqual({ characters: ['沈怀远｜沈砚｜永昌侯｜家中人称侯爷｜绰号铁面', '翠儿'], props: [] })
  expect(describeKnownCards({ props: [] }, '')).toBe('')

  const crowd = Array.from({ length: 300 }, (_, at) => ({ ...marquis, id: `${at}`, name: `路人${at}` }))
  const { characters = [] } = knownCardsOf(aWorkspace({ characters: crowd }), ['characters'])
  expect([characters.length, characters[0]?.includes('侯爷'), characters.at(-1)]).toEqual([300, true, '路人299'])
  expect(characters.join('\n').length).toBeLessThan(2000)

  const extras = Array.from({ length: 600 }, (_, at) =>
    aCharacter({ id: `${at}`, name: `路人${at}`, importance: 'minor' }),
  )
  const ofLongBook = knownCardsOf(aWorkspace({ characters: [...extras, marquis] }), ['characters'])
  expect(ofLongBook.characters?.[0]).toContain('沈怀远｜沈砚｜永昌侯｜家中人称侯爷')
})
