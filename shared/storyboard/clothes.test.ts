import { expect, it } from 'vitest'
import { isDressedOtherwise } from './clothes'

it.each([
  ['打着补丁的灰布长袍', '绛红长袍', true],
  ['黑色真丝长裙，珍珠耳环', '黑裙', false],
  ['白色衬衣配黑色西裤', '白衬衫', false],
  // Nobody knows what the picture shows.
  ['瓜子脸，长发及腰', '绛红宫装', false],
])('a look "%s" is another than %s: %s', (look, clothes, expected) => {
  expect(isDressedOtherwise(look, clothes)).toBe(expected)
})
