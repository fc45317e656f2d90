import { createBuiltInVisualStyleProfile } from '@shared/visual-style/built-in-presets'
import { normalizeReference } from '@shared/visual-style/references'
import { expect, it } from 'vitest'
import { type BatchStyleInput, describeBatchStyle } from './batch-style'

const references = [{ role: 'shared' }, { role: 'scene' }, { role: 'scene', enabled: false }].flatMap(
  (fields) => normalizeReference({ id: 'r', sourcePath: 'assets/r.png', ...fields }) ?? [],
)
const profile = { ...createBuiltInVisualStyleProfile(''), references }

it.each<[Partial<BatchStyleInput>, string]>([
  [{ scope: 'prop' }, '未填写道具统一前缀，将使用基础图鉴提示词'],
  [{ prefix: ' 雨夜 ' }, '场景补充要求：雨夜'],
  [{ scope: 'character', characterStyle: { name: '水墨' } }, '人物专项风格 · 使用当前预设的结构化文本'],
  [{ scope: 'character', characterStyle: { name: '水墨' }, prefix: '留白' }, '人物统一前缀：留白'],
  [{ profile }, '项目画风 · 本次会使用 2 张参考图'],
  [{ profile, takesReferences: false }, '项目画风 · 当前线路仅使用预设文本，不发送参考图'],
  [{ profile, sceneReferenceOnly: true }, '本次画法、光影与色彩使用已启用的参考图'],
])('tells what a batch will use (%#)', (input, detail) => {
  expect(
    describeBatchStyle({ scope: 'scene', profile: null, prefix: '', takesReferences: true, ...input }).detail,
  ).toBe(detail)
})
