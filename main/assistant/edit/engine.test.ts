import { describe, expect, it } from 'vitest'
import { computeChapterEdit, getChapterPlainText } from './engine'
import type { ChapterEditRequest } from './request'

const replace = (search: string, content: string) => ({ operation: 'replace', search, content })
const insert = (search: string, content: string, position?: string) => ({
  operation: 'insert',
  search,
  content,
  position,
})
const paragraphs = (...lines: string[]) => lines.map((line) => `<p>${line}</p>`).join('')

describe('an edit of prose', () => {
  it.each<[string, string, ChapterEditRequest, string]>([
    ['a whole paragraph', '<p>甲乙</p><p>丙</p>', replace('甲乙', '新'), '<p>新</p><p>丙</p>'],
    ['without the blanks around', '<p>甲&quot;</p><p>乙</p>', replace(' 乙 ', '新'), '<p>甲&quot;</p><p>新</p>'],
    [
      'at every place',
      '<p>王虎推门。</p><p>“谁？”<b>王虎</b>问王虎。</p>',
      { ...replace('王虎', '赵虎子'), isEverywhere: true },
      '<p>赵虎子推门。</p><p>“谁？”<b>赵虎子</b>问赵虎子。</p>',
    ],
    ['out of bold', '<p><strong>甲乙</strong>丙丁</p>', replace('乙丙', '新'), '<p><strong>甲</strong>新丁</p>'],
    ['within bold', '<p><strong>甲乙</strong>丙</p>', replace('乙', '新'), '<p><strong>甲新</strong>丙</p>'],
    ['across paragraphs', paragraphs('甲乙', '丙', '丁戊'), replace('乙丙丁', '一\n\n二'), paragraphs('甲一', '二戊')],
    [
      'quoted line by line',
      paragraphs('乙丙(丁', '甲乙 ', '', '　　丙(<br>丁戊'),
      replace('乙\n\n丙(\r\n丁', '一\n二'),
      paragraphs('乙丙(丁', '甲一', '二戊'),
    ],
    [
      'quoted with other marks',
      paragraphs('“谁?”她问。', '他说，“没少。”', '丙'),
      replace('"谁？"她问。\n\n他说,"没少。"', '新'),
      paragraphs('新', '丙'),
    ],
    [
      'quoted in the other script',
      paragraphs('陳平安說：「好。」', '乙'),
      replace('陈平安说：“好。”', '新'),
      paragraphs('新', '乙'),
    ],
    [
      'quoted with other pauses',
      paragraphs('﹁我⋯⋯﹂他說──很輕...', '……乙'),
      replace('「我……」他说——很轻……', '新'),
      paragraphs('新', '……乙'),
    ],
    ['after quoted lines', paragraphs('甲', '乙', '丙'), insert('甲\n乙\n', '新'), paragraphs('甲', '乙', '新', '丙')],
    [
      'quoted with a dash',
      '<p>甲</p><ul><li><p>乙丙</p></li></ul>',
      replace('甲\n- 乙', '新'),
      '<p>新</p><ul><li><p>丙</p></li></ul>',
    ],
    [
      'into a list',
      '<p>甲乙</p><ul><li><p>丙</p></li><li><p>丁戊</p></li></ul>',
      replace('乙丙丁', '新'),
      '<p>甲新</p><ul><li><p>戊</p></li></ul>',
    ],
    ['over a reference', '<h2>A&amp;B<br>C</h2>', replace('A&B', '新'), '<h2>新<br>C</h2>'],
    ['with markup', '<p>甲</p>', replace('甲', '<img onerror="x">'), '<p>&lt;img onerror=&quot;x&quot;&gt;</p>'],
    ['in open markup', '<p>甲<b>乙<p>丙', replace('甲', '新'), '<p>新<b>乙</b></p><p><b>丙</b></p>'],
    ['in a plain body', '甲\n乙', replace('乙', '新'), paragraphs('甲', '新')],
    ['after a paragraph', paragraphs('甲乙', '丙'), insert('乙', '新'), paragraphs('甲乙', '新', '丙')],
    ['before a paragraph', paragraphs('甲', '丙丁'), insert('丙', '新', 'before'), paragraphs('甲', '新', '丙丁')],
    ['inside a paragraph', paragraphs('甲乙'), insert('甲', '新'), paragraphs('甲新乙')],
    ['splitting a paragraph', paragraphs('甲乙'), insert('甲', '一\n二'), paragraphs('甲', '一', '二', '乙')],
    ['in an empty chapter', '<p></p>', { operation: 'append', content: '新' }, '<p>新</p>'],
  ])('%s', (_name, body, edit, expected) => {
    expect(computeChapterEdit(body, edit, 'novel').newContent).toBe(expected)
  })

  it.each<[ChapterEditRequest, string]>([
    [replace('无', '新'), 'Could not find target text: "无..."'],
    [replace('甲', '新'), '“甲”在正文里有 2 处，本次没有修改'],
    [insert('无', '新'), 'Could not find anchor text: "无..."'],
    [{ operation: 'insert', content: '新' }, 'insert requires search or start/end position'],
    [{ operation: 'delete', content: '新' }, 'Unsupported operation: delete'],
  ])('refuses %j', (edit, message) => {
    expect(() => computeChapterEdit('<p>甲乙</p><p>丙甲</p>', edit, 'novel')).toThrow(message)
  })
})

describe('an edit of a script', () => {
  const first = ['<strong>1-1 夜 外 渡口</strong>', '镜1 远景', '林晚："你好"', '镜2 近景', '△ 船夫抬头。', '']
  const second = ['1-2 夜 外 江心', '△ 灯亮了。']
  const body = paragraphs(...first, ...second)
  const edited = (edit: Partial<ChapterEditRequest>) =>
    computeChapterEdit(body, { operation: 'replace', content: '新', ...edit }, 'short-drama').newContent

  it.each<[Partial<ChapterEditRequest>, string[]]>([
    [{ target: '「你好」' }, [...first.slice(0, 2), '林晚：新', ...first.slice(3), ...second]],
    [{ target: '你好', targetType: 'dialogue' }, [...first.slice(0, 2), '林晚：新', ...first.slice(3), ...second]],
    [{ target: '１－１', targetType: 'scene', content: '一\n二' }, [first[0]!, '一', '二', '', ...second]],
    [{ target: '1-2', targetType: 'scene' }, [...first, second[0]!, '新']],
    [{ target: '镜头 1', targetType: 'shot' }, [...first.slice(0, 1), '新', ...first.slice(3), ...second]],
    [{ target: '镜2', targetType: 'shot' }, [...first.slice(0, 3), '新', '', ...second]],
    [{ operation: 'insert', target: '渡口', targetType: 'scene' }, [...first.slice(0, 5), '新', '', ...second]],
    [{ operation: 'insert', position: 'start' }, ['新', ...first, ...second]],
    [{ operation: 'append', content: '<b>' }, [...first, ...second, '&lt;b&gt;']],
  ])('%j', (edit, expected) => {
    expect(edited(edit)).toBe(paragraphs(...expected))
  })

  const cast = '人物：林晚、船夫'
  it.each<[string, Partial<ChapterEditRequest>, string[]]>([
    [
      'a heading replaces the heading',
      { content: '1-1 日 外 码头' },
      ['1-1 日 外 码头', '时间：腊月', '人物：林晚', '△ 船动。'],
    ],
    ['a cast list replaces the cast list', { content: cast }, ['1-1 夜 外 渡口', '时间：腊月', cast, '△ 船动。']],
    [
      'the cast list is named itself',
      { target: '人物：林晚', content: cast },
      ['1-1 夜 外 渡口', '时间：腊月', cast, '△ 船动。'],
    ],
    ['both', { content: `1-1 日 外 码头\n时间：初三` }, ['1-1 日 外 码头', '时间：初三', '人物：林晚', '△ 船动。']],
    [
      'props follow the heading',
      { operation: 'insert', position: 'after', content: '道具：灯' },
      ['1-1 夜 外 渡口', '道具：灯', '时间：腊月', '人物：林晚', '△ 船动。'],
    ],
    [
      'props in place of the heading',
      { content: '道具：灯' },
      ['1-1 夜 外 渡口', '道具：灯', '时间：腊月', '人物：林晚', '△ 船动。'],
    ],
    [
      'a heading after the scene',
      { operation: 'insert', position: 'after', content: '1-3 夜 内 船舱' },
      ['1-1 夜 外 渡口', '时间：腊月', '人物：林晚', '△ 船动。', '1-3 夜 内 船舱'],
    ],
    [
      'a caption after the scene',
      { operation: 'insert', position: 'after', content: '字幕：三年后' },
      ['1-1 夜 外 渡口', '时间：腊月', '人物：林晚', '△ 船动。', '字幕：三年后'],
    ],
    ['a whole scene', { content: '1-1 日 外 码头\n△ 雨停。' }, ['1-1 日 外 码头', '△ 雨停。']],
  ])('at the head of a scene: %s', (_name, edit, scene) => {
    const text = paragraphs('1-1 夜 外 渡口', '时间：腊月', '人物：林晚', '△ 船动。', ...second)
    const request = { operation: 'replace', content: '', target: '1-1 夜 外 渡口', targetType: 'scene', ...edit }
    expect(computeChapterEdit(text, request, 'short-drama').newContent).toBe(paragraphs(...scene, ...second))
  })

  it.each(['场景一：渡口 夜 外', '场景：渡口'])('ends the scene %s where the next one begins', (target) => {
    const next = [target.replace('一', '二').replace('渡口', '江心'), '△ 灯亮了。']
    const request = { operation: 'replace', content: `${target}\n△ 雨停。`, target, targetType: 'scene' }
    const { newContent } = computeChapterEdit(paragraphs(target, '△ 船动。', ...next), request, 'short-drama')
    expect(newContent).toBe(paragraphs(target, '△ 雨停。', ...next))
  })

  it.each<[Partial<ChapterEditRequest>, string]>([
    [{ search: '灯灭了。' }, '△ 新'],
    [{ search: '灯灭了', targetType: 'dialogue' }, '新'],
    [{ target: '渡口', targetType: 'scene' }, '新'],
  ])('where the author has selected recurring words: %j', (edit, line) => {
    const scene = (number: number, last = '△ 灯灭了。') => [`1-${number} 夜 外 渡口`, last]
    const text = paragraphs(...scene(1), ...scene(2), ...scene(3))
    const start = getChapterPlainText(text, 'short-drama').indexOf('灯', 30)
    const request = { operation: 'replace', content: '新', ...edit }
    const { newContent } = computeChapterEdit(text, request, 'short-drama', { start, end: start + 4 })
    expect(newContent).toBe(paragraphs(...scene(1), ...scene(2, line), ...scene(3)))
  })

  it.each<[Partial<ChapterEditRequest>, string[]]>([
    [{ target: 'I can’t stay.', targetType: 'dialogue', content: 'CLARA\nI won’t stay.' }, ['CLARA', 'I won’t stay.']],
    [{ target: 'I can’t stay.', targetType: 'dialogue', content: 'Clara: I won’t stay.' }, ['Clara: I won’t stay.']],
    [{ target: 'I can’t stay.', targetType: 'dialogue' }, ['CLARA', '(quietly)', '新']],
    [{ search: 'I can’t stay.', content: 'CLARA\nI won’t stay.' }, ['CLARA', 'I won’t stay.']],
    [
      { search: 'CLARA\n(quietly)\nI can’t stay.', targetType: 'dialogue', content: 'MIA\nI will.' },
      ['MIA', 'I will.'],
    ],
  ])('of what is said below a cue: %j', (edit, speech) => {
    const around = (...lines: string[]) => paragraphs('INT. KITCHEN - DAY', 'Toast burns.', ...lines, 'MIA', 'You can.')
    const request = { operation: 'replace', content: '新', ...edit }
    const { newContent } = computeChapterEdit(around('CLARA', '(quietly)', 'I can’t stay.'), request, 'short-drama')
    expect(newContent).toBe(around(...speech))
  })

  it('changes a recurring line at all places or at none', () => {
    const scenes = (name: string) => paragraphs('1-1 夜 外 渡口', `${name}：走。`, '1-10 夜 外 渡口', `${name}：走。`)
    const edit = { operation: 'replace', search: '王虎', content: '赵虎' }
    const { newContent } = computeChapterEdit(scenes('王虎'), { ...edit, isEverywhere: true }, 'short-drama')
    expect(newContent).toBe(scenes('赵虎'))
    expect(() => computeChapterEdit(scenes('王虎'), edit, 'short-drama')).toThrow('有 2 处')
    const scene = { ...edit, target: '1-1', targetType: 'scene', content: '1-1 日 外 渡口' }
    expect(computeChapterEdit(scenes('王虎'), scene, 'short-drama').newContent).toContain('1-1 日 外 渡口')
  })

  const table = '<table><tbody><tr><td><p>林晚</p></td><td>伞</td></tr></tbody></table>'
  const between = `<p></p>${table}<hr><p>甲<br>乙　</p><p></p><p>丙</p>`
  it.each<[string, Partial<ChapterEditRequest>, string]>([
    [
      'words at all places',
      { target: '林晚', isEverywhere: true, content: '林霜' },
      `<p>　　林霜：走。</p>${between.replace('林晚', '林霜')}<p><strong>林霜</strong>：好。</p>`,
    ],
    [
      'several lines',
      { target: '好。', content: '好。\n△ 灯灭。' },
      `<p>　　林晚：走。</p>${between}<p><strong>林晚</strong>：好。</p><p>△ 灯灭。</p>`,
    ],
    [
      'several lines at all places',
      { target: '林晚：', isEverywhere: true, content: '△ 灯灭。\n林晚：' },
      `<p>△ 灯灭。</p><p>　　林晚：走。</p>${between}<p>△ 灯灭。</p><p><strong>林晚</strong>：好。</p>`,
    ],
  ])('leaves gaps, tables and line breaks beside it: %s', (_name, edit, expected) => {
    const text = `<p>　　林晚：走。</p>${between}<p><strong>林晚</strong>：好。</p>`
    const request = { operation: 'replace', content: '', ...edit }
    expect(computeChapterEdit(text, request, 'short-drama').newContent).toBe(expected)
  })

  it('names what it could not find', () => {
    expect(() => edited({ target: '码头', targetType: 'scene' })).toThrow(
      '短剧剧本定位失败（target_type=scene）："码头..."。请改用准确场景头',
    )
  })

  it('is read with blank lines between blocks, and prose without any', () => {
    const html = '<p>甲&#65; </p><p></p><p>乙<br>丙</p>'
    expect(getChapterPlainText(html, 'short-drama')).toBe('甲A\n\n乙\n丙')
    expect(getChapterPlainText(html, 'novel')).toBe('甲A 乙丙')
  })
})
