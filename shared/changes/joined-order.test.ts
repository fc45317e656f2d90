import { expect, it } from 'vitest'
import { joinedOrder, movedApart } from './joined-order'

it.each([
  { what: 'nothing', own: '12345', now: '12345', joined: '12345' },
  { what: 'by one side', own: '12345', now: '41235', joined: '41235' },
  { what: 'by the late writer', own: '51234', now: '12345', joined: '51234' },
  { what: 'apart', own: '31245', now: '12354', joined: '31254' },
  { what: 'beside one another', own: '13245', now: '12435', joined: '13245' },
  { what: 'behind one that has moved, too', own: '13452', now: '31245', joined: '31452' },
  { what: 'together, in their order', own: '14523', now: '21345', joined: '21453' },
  { what: 'the same, alike', own: '51234', now: '51234', joined: '51234' },
  { what: 'the same', own: '51234', now: '15234', joined: '15234', stands: '51234', apart: '5' },
  { what: 'the same two, in another order', own: '45123', now: '54123', joined: '54123', stands: '45123', apart: '45' },
  { what: 'the same, and another', own: '35124', now: '15234', joined: '31524', stands: '35124', apart: '5' },
  { what: 'between new ones', own: '1a3245', now: '12b345', joined: '1a32b45' },
  { what: 'to where another has added', own: '14235', now: '1b2345', joined: '1b4235' },
  { what: 'behind one that is gone', own: '13245', now: '1245', joined: '13245' },
])('joins lists in which somebody has moved $what', ({ own, now, joined, stands = joined, apart = '' }) => {
  const lists = [[...'12345'], [...own], [...now]] as const
  expect(joinedOrder(...lists, 'yields').join('')).toBe(joined)
  expect(joinedOrder(...lists, 'stands').join('')).toBe(stands)
  expect(movedApart(...lists).join('')).toBe(apart)
})
