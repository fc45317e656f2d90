import { sourceFieldsOf } from '@shared/chapters/source-mark'
import { normalizeStoryboardOptions } from '@shared/storyboard/options'
import { aParallelDocument } from '@shared/testing/builders'
import { expect, it } from 'vitest'
import { withScriptChanges } from './script-changes'

const SCRIPT = '林晚：谁在里面？\n周屿：是我。'
const BOARD = '<h2>视频编号 01</h2><p>“谁在里面？”</p><h2>视频编号 02</h2><p>“是我。”</p>'
const CHANGED = SCRIPT.replace('是我', '是你')

it.each([
  ['that is of the script', SCRIPT, {}, [undefined, undefined]],
  ['whose script says one thing otherwise', CHANGED, {}, ['elsewhere', 'here']],
  ['whose script has lost a speech', SCRIPT.replace('\n周屿：是我。', ''), {}, ['elsewhere', 'gone']],
  ['that was corrected as its script', CHANGED, { content: BOARD.replace('是我', '是你') }, [undefined, undefined]],
  ['that has kept no source', CHANGED, { sourceText: undefined }, ['here', 'here']],
])('a storyboard %s', (_, script, members, expected) => {
  const segments = [1, 2].map((video) => ({ video, people: [], pictures: [], unclear: [] }))
  const document = aParallelDocument({
    ...sourceFieldsOf(SCRIPT),
    storyboardOptions: normalizeStoryboardOptions({}),
    content: BOARD,
    ...members,
  })
  const told = withScriptChanges({ segments }, document, script, []).segments
  expect(told?.map(({ scriptChange }) => scriptChange)).toEqual(expected)
})
