import { describe, expect, it } from 'vitest'
import { normalizePropItems } from '../props/normalize'
import { normalizeSceneLocations } from '../scenes/normalize'
import { readScriptLine } from '../screenplay/script-line'
import { titleMatchesEpisode } from './episode-titles'
import { buildAssetNameIndex } from './name-index'
import { createEpisodeAssetResolver, resolveEpisodeAssetAssociations } from './resolve'

const named = (...names: string[]) => names.map((name) => ({ id: name, name }))
const ids = (items: { id: string }[]) => items.map(({ id }) => id)

it.each([
  ['## 5-2 夜 内 仓库', ['present 仓库']],
  ['2.1夜外 码头', ['present 码头']],
  ['1-1 日 内林家客厅', ['present 林家客厅']],
  ['1-3 夜 内 夜总会', ['present 夜总会']],
  ['1-3 夜总会 夜 内', ['present 夜总会']],
  ['第2场 集团会议室 日内', ['present 集团会议室']],
  ['内景 客厅-夜', ['present 客厅']],
  ['镜头推近：她的眼睛', []],
  ['纸条上写着：老地方见', []],
  ['镜流：拔剑', ['visible 镜流']],
  ['镜头外的男人：别动', ['visible 镜头外的男人']],
  ['镜头前移：她的眼睛', []],
  ['夜景：江面', []],
  ['• 林晚：走', ['visible 林晚']],
  ['1-3 夜／内 夜总会', ['present 夜总会']],
  ['1-1 日、内客厅', ['present 客厅']],
  ['1-1 酒店大堂 日 内', ['present 酒店大堂']],
  ['1-1 酒店大堂（日/内）', ['present 酒店大堂']],
  ['**1-2 夜景 内景 酒店大堂**', ['present 酒店大堂']],
  ['1-2 傍晚 外 景山公园', ['present 景山公园']],
  ['第二场 夜晚 外 码头', ['present 码头']],
  ['1-3 酒店大堂', ['present 酒店大堂']],
  ['1-4 日 外婆家', ['present 外婆家']],
  ['1-5 夜市', ['present 夜市']],
  ['1-5 晨光中学', ['present 晨光中学']],
  ['1-5 夜 夜郎国大殿', ['present 夜郎国大殿']],
  ['1-5 日 外门广场', ['present 外门广场']],
  ['1-5 日内院子', ['present 院子']],
  ['1-5 着火的仓库', ['present 着火的仓库']],
  ['3-5 天过去了', []],
  ['3-5 天后，他走了。', []],
  ['2-3 名黑衣人冲出来', []],
  ['INT. 医院走廊 - NIGHT', ['present 医院走廊']],
  ['EXT. 天台（夜）', ['present 天台']],
  ['人物：林晚、@苏然（VO）、无、3号', ['visible 林晚', 'voice 苏然', 'visible 3号']],
  ['3号：我先说', ['visible 3号']],
  ['3号楼：灯亮了', []],
  ['艾米・约翰逊：走', ['visible 艾米・约翰逊']],
  ['林晚内心独白：怎么办', ['voice 林晚']],
  ['林晚画外音：三年了', ['voice 林晚']],
  ['林晚内心OS：走吧', ['voice 林晚']],
  ['沈舟的声音：别动', ['voice 沈舟']],
  ['内心独白：怎么办', []],
  ['1-1 晚上 内 急诊室', ['present 急诊室']],
  ['1-1 急诊室 内 午夜', ['present 急诊室']],
  ['黎明 外 旧码头', ['present 旧码头']],
  ['半夜 内 当铺', ['present 当铺']],
  ['1-2 早上好便利店', ['present 早上好便利店']],
  ['登场人物：林晚（红衣 长发） 沈舟、John Smith', ['visible 林晚', 'visible 沈舟', 'visible John Smith']],
  ['人物：林晚（女，26岁）、沈舟（男、30岁）', ['visible 林晚', 'visible 沈舟']],
  ['林晚 怒道：走', ['visible 林晚']],
  ['林晚 苦笑着说（回头）：走', ['visible 林晚']],
  ['人物：林晚 李道 问道子', ['visible 林晚', 'visible 李道', 'visible 问道子']],
  ['**人物：** 林晚、沈舟', ['visible 林晚', 'visible 沈舟']],
  ['人　物：林晚、沈舟', ['visible 林晚', 'visible 沈舟']],
  ['地　点：旧码头', ['present 旧码头']],
  ['时　间：三年后', []],
  ['林　晚（冷笑）：走', ['visible 林晚']],
  ['**林晚**、沈舟（齐声、后退）：好！', ['visible 林晚', 'visible 沈舟']],
  ['芮小丹收起证件、转身：走吧。', []],
  ['场景：酒店大堂（夜）', ['present 酒店大堂']],
  ['场景一：酒店大堂 日/内', ['present 酒店大堂']],
  ['第一场：旧码头', []],
  ['场景1-2：旧码头', ['present 旧码头']],
  ['第1-2场 旧码头 夜 外', ['present 旧码头']],
  ['1-2 晚 外 旧码头', ['present 旧码头']],
  ['1-2 日 内', []],
  ['手机短信：你到了吗', []],
  ['天气：暴雨', []],
  ['广播：各位旅客请注意', []],
  ['道具：玉佩/信封、N/A', ['present 玉佩', 'present 信封']],
  ['林晚（冷笑）OS：你来了', ['voice 林晚']],
  ['Carlos（冷笑）：Hi', ['visible Carlos']],
  ['Dr. Chen V.O.: Hi', ['voice Dr. Chen']],
  ['电话里传来苏然的声音', ['voice 苏然']],
  ['1-1 夜 內 龍門客棧', ['present 龍門客棧']],
  ['場景：龍門客棧', ['present 龍門客棧']],
  ['電話裡傳來蘇然的聲音', ['voice 蘇然']],
  ['時間：三年後', []],
  ['△林晚写下：再见', []],
  ['旁白：三年后', []],
])('reads the references of %s', (line, expected) => {
  expect(readScriptLine(line).references.map(({ role, name }) => `${role} ${name}`)).toEqual(expected)
})

it.each([
  ['林晚晴来了', ['林晚晴']],
  ['林晚回到林晚故居', ['林晚', '林晚', '林晚故居']],
  ['Lily 和 LI 拿着剑', ['li']],
  ['龍伯握緊寶刀', ['龙伯', '宝刀']],
])('scans %s leftmost-longest per kind', (text, expected) => {
  const index = buildAssetNameIndex({
    character: named('林晚', '林晚晴', '晚晴', '龙伯'),
    scene: named('林晚故居', '林晚'),
    prop: named('li', '剑', '宝刀'),
  })
  expect(index.scan(text).flatMap((entry) => [...entry.ids])).toEqual(expected)
})

it.each([
  ['第3集 雨夜', '第三章：重逢', true],
  ['Episode 105', '第一百零五节', true],
  ['第一回 風起', '第1集 风起', true],
  ['序 章', '序章', true],
  ['第1十集 Episode 4', '第4集', false],
  ['', '', false],
])('%s and %s are one episode: %s', (a, b, expected) => {
  expect(titleMatchesEpisode(a, b)).toBe(expected)
})

describe('the assets of an episode', () => {
  const episode = {
    characters: named('苏然', '林晚', '路人'),
    scenes: [],
    props: named('手机'),
    chapterPlainText: '△听筒那头传来苏然的声音，林晚握紧手机',
  }

  it('counts a voice on the telephone in, but not as on screen', () => {
    const { characters, props, visualReferences } = resolveEpisodeAssetAssociations(episode)
    expect(ids([...characters, ...props])).toEqual(['苏然', '林晚', '手机'])
    expect(ids([...visualReferences.characters, ...visualReferences.props])).toEqual(['林晚', '手机'])
  })

  it('knows a character by the other names in its tags, and without the note behind its name', () => {
    const characters = [
      { id: '老何', name: '老何', tags: [{ label: '别名：鉴定师何伯' }] },
      ...named('林晚（女主）', '苏然', '苏然（少年）'),
    ]
    const chapterPlainText = '人物：鉴定师何伯、林晚、苏然'
    const result = resolveEpisodeAssetAssociations({ ...episode, characters, chapterPlainText })
    expect(ids(result.visualReferences.characters)).toEqual(['老何', '林晚（女主）', '苏然'])
  })

  it('knows who speaks, whatever signs his name has', () => {
    const characters = named('9527', 'O’Brien', '#7', '林晚', '王、五', '👻', '苏然')
    const lines = characters.slice(0, 5).map(({ name }) => `${name === '林晚' ? '林　晚' : name}：走。`)
    const chapterPlainText = [...lines, '👻、苏然（齐声）：走。'].join('\n')
    expect(resolveEpisodeAssetAssociations({ ...episode, characters, chapterPlainText }).characters).toHaveLength(7)
  })

  it('applies a choice made by hand to both lists', () => {
    const overrides = { excludedPropItemIds: ['手机'], includedCharacterIds: ['路人', 'gone'] }
    const result = resolveEpisodeAssetAssociations({ ...episode, overrides })
    expect(result).toMatchObject({ props: [], automaticPropItemIds: ['手机'], visualReferences: { props: [] } })
    expect(result.visualReferences.characters).toEqual([
      { id: '林晚', source: 'automatic' },
      { id: '路人', source: 'manual' },
    ])
  })

  it('tells two episodes of one number apart, and follows one that has got another number', () => {
    const episodeTitles = ['第1集：退婚', '第2集：雾起', '第2集：夜航', '第4集：重逢', '第5集：归途']
    const seenIn = (...chapterTitles: string[]) => ({
      id: chapterTitles.join(),
      name: chapterTitles.join(),
      chapterTitles,
    })
    const scenes = [
      seenIn('第2集 雾起'),
      seenIn('第二集：夜航'),
      seenIn('第3集：重逢'),
      seenIn('第4集：旧名'),
      seenIn('第2章'),
    ]
    const chapters = episodeTitles.map((title, at) => ({ id: `c${at}`, title }))
    const resolve = createEpisodeAssetResolver({ characters: [], scenes, chapters })
    expect(chapters.map(({ id, title }) => ids(resolve({ chapterId: id, chapterTitle: title }).scenes))).toEqual([
      [],
      ['第2集 雾起', '第2章'],
      ['第二集：夜航', '第2章'],
      ['第3集：重逢', '第4集：旧名'],
      [],
    ])
  })

  it('finds a place and a thing of the whole book in its last episode too', () => {
    const episodeTitles = Array.from({ length: 80 }, (_, index) => `第${index + 1}集`)
    const seen = { id: 's', name: '林家客厅', chapterTitles: episodeTitles }
    const assets = { characters: [], scenes: normalizeSceneLocations([seen]), props: normalizePropItems([seen]) }
    const chapters = episodeTitles.map((title) => ({ id: title, title }))
    const last = createEpisodeAssetResolver({ ...assets, chapters })({ chapterId: '第80集', chapterTitle: '第80集' })
    expect([last.scenes, last.props].map(ids)).toEqual([['s'], ['s']])
  })

  it('keeps what is ambiguous, remembered or only in titles off screen', () => {
    const { observations } = resolveEpisodeAssetAssociations({
      ...episode,
      scenes: [
        ...named('仓库'),
        { id: '仓库2', name: '仓库' },
        { id: '码头', name: '码头', chapterTitles: ['第三集', '第3章'] },
      ],
      chapterTitle: '第3集 雨夜',
      outlineSummary: '手机丢了',
      chapterPlainText: '3-1 夜 内 仓库\r\n△林晚停步，想起苏然\n林晚：走',
    })
    expect(observations.map(({ id, role, evidence }) => [id, role, evidence])).toEqual([
      ['仓库', 'uncertain', '3-1 夜 内 仓库'],
      ['仓库2', 'uncertain', '3-1 夜 内 仓库'],
      ['林晚', 'visible', '△林晚停步，想起苏然'],
      ['苏然', 'mentioned', '△林晚停步，想起苏然'],
      ['手机', 'mentioned', '手机丢了'],
      ['码头', 'uncertain', '第三集'],
    ])
  })
})
