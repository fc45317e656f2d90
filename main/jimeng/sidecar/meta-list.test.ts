/*
 * Checks how prompts with media markers and character voices become an ordered list of texts and
 * media. Each row gives a prompt, the materials, the voice bindings and the expected list as one
 * string, in which entries are joined by "|" and a medium appears as "#" with its index from zero.
 * The rows also cover look-alikes of markers, such as times and names.
 */
import { expect, it } from 'vitest'
import { buildMetaListFromPrompt, type OmniReferenceMaterial } from './meta-list'

const image = (source: string): OmniReferenceMaterial => ({ type: 'image', source, name: source, uri: source })
const medium = (type: 'video' | 'audio', source: string): OmniReferenceMaterial => {
  return { type, source, name: source, vid: source, width: 0, height: 0, duration: 0, fps: 0 }
}
const pictures = [image('明.png'), image('街.png')]
const cast = [...pictures, medium('audio', '明.mp3')]
const withClip = [...pictures, medium('video', '走.mp4'), medium('audio', '雨.mp3')]
const ming = { characterName: '小明', imageUrl: '明.png', audioUrl: '明.mp3' }
/**
 * It shares the picture of ming but has no voice, so the last row shows that the first binding
 * names the picture while the second still adds its voice.
 */
const asLater = { characterName: '大明', imageUrl: '明.png' }

// "#2" is the third material.
it.each([
  ['@图1 在跑步，@图2 在看', cast, [ming], '小明：|#0|，小明的音色：|#2|在跑步，|#1|在看'],
  [' 两人对话 ', cast, [ming], '小明：|#0|，小明的音色：|#2|#1|两人对话'],
  ['小明 ： @图1说{audio 1}', cast, [ming, ming], '小明 ： |#0|说|小明的音色：|#2'],
  ['音色：[音频1]，[2]远去', cast, [ming], '音色：|#2|，|#1|远去'],
  ['<<<IMAGE_2>>>里@3走过@视频3', withClip, [], '#1|里|#2|走过|音色：|#3'],
  ['看@视频3', withClip, [], '#0|#1|#2|看@视频3|音色：|#3'],
  ['[0-3秒] @图2。[3秒] 雨停，[00:05] 天亮', withClip, [], '[0-3秒] |#1|。[3秒] 雨停，[00:05] 天亮|音色：|#3'],
  ['@图1 里，[3个黑衣人]冲进来', cast, [], '#0|里，[3个黑衣人]冲进来|音色：|#2'],
  ['@图1 里，@007和@9527、@2号对视，@图9 下雨', pictures, [], '#0|里，@007和@9527、@2号对视，|下雨'],
  ['@图2 下雨', cast, [asLater, ming, { ...ming, imageUrl: '无.png' }], '#1|下雨|大明：|#0|，小明的音色：|#2'],
])('reads %s', (prompt, materials, bindings, expected) => {
  const list = buildMetaListFromPrompt(prompt, materials, bindings)
  expect(list.map(({ text, material_ref }) => (material_ref ? `#${material_ref.material_idx}` : text)).join('|')).toBe(
    expected,
  )
})
