/*
 * Tells wishes that point at marks drawn on a picture from those that name an arrow or a frame as
 * a thing in it.
 */
import { expect, test } from 'vitest'
import { ruleForMarksIn } from './annotations'

test.each([
  ['按标注修改', true],
  ['把红圈里的花瓶换成台灯', true],
  ['框出来的部分去掉', true],
  ['箭头指的门改成木门', true],
  ['把箭头改成青铜的', false],
  ['红框眼镜换成黑框', false],
  ['门框起来一点', false],
])('whether “%s” speaks of marks on the picture: %s', (wish, isByMarks) => {
  expect(ruleForMarksIn(wish) !== '').toBe(isByMarks)
})
