import { expect, it } from 'vitest'
import { imageAspectRatio } from './aspect-ratio'

it.each([
  ['林晚坐在床边，低头看手机，台灯亮着', '1:1'],
  ['墙上的宽屏电视显示比分3:2', '1:1'],
  ['竖屏，林晚低头看手机', '9:16'],
  ['一张竖版海报，林晚站在灯塔下', '9:16'],
  ['灯塔夜景，画面比例为16:9', '16:9'],
  ['生成16:9的灯塔夜景', '16:9'],
])('a square card with the prompt "%s" is ordered at %s', (prompt, ratio) => {
  expect(imageAspectRatio('1:1', prompt)).toBe(ratio)
})
