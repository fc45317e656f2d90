// Sample outlines, scripts and opening material of a fusion project, for exactly the episodes that are asked for.
import { finiteNumber, parseJson, recordList } from '@shared/values'

/**
 * Answers four fusion tasks with one fixed story, whose episode numbers and unit are read from the
 * prompt. FUSION_SAMPLES picks the function by task type, and each function turns the prompt into
 * a string. The single outline and the batch share outlineOf and ledgerOf, so both tell the same
 * events, one as labelled sections and the other as JSON. The script and the reverse stages return
 * JSON as well, the latter from the fixed PAYLOADS table.
 */
const NOTICE = '【示例】本地云给出的示例，不是模型的创作，只用来试用流程。'

/**
 * outlineBatch spreads this object into its JSON, so renaming a field here also renames a key of
 * the answer.
 */
interface Outline {
  title: string
  conflict: string
  summary: string
  endingHook: string
}

/**
 * Only the title and the unit word vary: 3 and 章 give 第3章：示例章名, while conflict, summary and hook
 * are the same for every number.
 */
function outlineOf(number: number, unit: string): Outline {
  return {
    title: `第${number}${unit}：示例${unit}名`,
    conflict: '林晚要在天亮前拿到渡口的账本，船夫收了对岸的钱，不肯开船。',
    summary: `${NOTICE}林晚赶到渡口，船夫拦住跳板，说今夜不过江。她亮出那封没有署名的信，船夫认出信上的火漆，脸色变了。林晚用一句话试出他见过写信的人，又拿自己的玉坠抵了船钱。船到江心，对岸空了三年的宅子亮起灯，船夫突然停桨：上一个带着这封信过江的人，没有回来。林晚没有退，她接过船桨，自己划向那盏灯。`,
    endingHook: '宅门从里面打开，开门的人叫出了林晚的小名。',
  }
}

/**
 * The ledger speaks for the state after the last number of the list: 4, 5, 6 with 集 begins 第6集完成.
 * An empty list counts as 1.
 */
const ledgerOf = (numbers: number[], unit: string) =>
  `第${numbers.at(-1) ?? 1}${unit}完成：【示例】林晚已经过江，玉坠押在船夫手里，账本在空宅。待承接：开门的人是谁。`

function episodeOutline(prompt: string): string {
  // The unit comes from the end of the line, and it also names the outline heading: 目标章：第12章 gives
  // 12 and 章, hence 【章纲】. Without such a line the answer is for episode 1 in 集.
  const [, digits = '1', unit = '集'] = /^目标[集章]：第(\d+)([集章])$/m.exec(prompt) ?? []
  const { title, conflict, summary, endingHook } = outlineOf(Number(digits), unit)
  return [
    ...['【标题】', title, '【核心冲突】', conflict, `【${unit}纲】`, summary, '【结尾钩子】', endingHook],
    ...[
      '【连续性账本】',
      ledgerOf([Number(digits)], unit),
      '【台词锚点】',
      '改编｜林晚｜我不是来求渡的，我是来要账的。',
    ],
  ].join('\n')
}

function outlineBatch(prompt: string): string {
  // The stated count is matched but not used; the JSON list on the same line decides which
  // episodes are written. A list with episodeNumber 4 and 5 gives two episodes and a ledger that
  // ends at 5.
  const [, unit = '集', list] = /^本批必须生成 \d+ ([集章])：(\[.*\])$/m.exec(prompt) ?? []
  // An entry without a usable number becomes an empty array, which flatMap drops, so it gets no
  // episode.
  const numbers = recordList(parseJson(list)).flatMap(({ episodeNumber }) => finiteNumber(episodeNumber) ?? [])
  const episodes = numbers.map((episodeNumber) => ({
    episodeNumber,
    ...outlineOf(episodeNumber, unit),
    wordTarget: unit === '章' ? '3000' : '1000',
    sourceEvidenceRefs: [],
    dialogueAnchors: [{ speaker: '林晚', text: '我不是来求渡的，我是来要账的。', mode: 'adapted' }],
  }))
  return JSON.stringify({ episodes, continuityLedger: ledgerOf(numbers, unit) })
}

function script(prompt: string): string {
  const number = /^目标第(\d+)集。$/m.exec(prompt)?.[1] ?? '1'
  // A rewrite differs from a first version only by one more sentence in the subtitle line, which
  // makes it possible to tell the two apart.
  const isRewrite = /^本次为重写。/m.test(prompt)
  const screenplay = [
    `第${number}集：示例集名`,
    `${number}-1 夜 外 渡口`,
    '人物：林晚、船夫',
    `字幕：${NOTICE}${isRewrite ? '这是重写后的一版。' : ''}`,
    '△ 大雨砸在江面上。林晚抱着油布包冲下石阶，鞋底打滑，一把抓住拴船的木桩。',
    '△ 船夫横过竹篙，拦在跳板前，斗笠压得很低，只露出半截花白的胡子。',
    '船夫（冷淡）：今夜不过江，姑娘请回。',
    '林晚（喘着气）：船在，人在，桨也在。是江不让过，还是人不让过？',
    '船夫（移开目光）：有人给了双倍的钱，买我这条船睡一夜。',
    '△ 林晚解开油布包，取出一封没有署名的信，把背面的火漆举到灯下。',
    '△ 船夫的手一抖，竹篙磕在船帮上，发出一声闷响。',
    '林晚（盯着他的手）：你认得这个印。',
    '船夫（压低声）：收起来，这东西见不得光。',
    '△ 林晚摘下颈上的玉坠，拍在船头。玉坠一角有道旧裂痕，用金线细细补过。',
    '林晚（一字一顿）：我不是来求渡的，我是来要账的。坠子押给你，天亮我来赎。',
    '△ 船夫看着玉坠，慢慢收回竹篙，让出半个身位。',
    `${number}-2 夜 外 江心`,
    '人物：林晚、船夫',
    '△ 小船在浪里起伏。船头的灯笼被风吹得打转，光在两个人脸上一明一暗。',
    '林晚（攥紧信封）：三年前，有没有一个左手少了一根手指的人，坐过你的船？',
    '△ 船夫不答，桨却慢了半拍。',
    '林晚（逼近一步）：你刚才没有问我那个人是谁，说明你知道。',
    '船夫（沉默片刻）：坐过。给的也是一枚玉坠，裂的是另一角。',
    '△ 林晚猛地抬头。船夫从怀里摸出一块旧布，布里包着半枚玉坠，正好能和船头那枚拼成一对。',
    '船夫（苦笑）：他跟你一样，半夜来，带着信，也说天亮就回。',
    '林晚（声音发紧）：后来呢？',
    '△ 船夫停下桨，抬起下巴，指向对岸。',
    '△ 对岸那座空了三年的宅子里，二楼最左边的窗户，忽然亮起了一盏灯。',
    '船夫（后退）：我只能送到这里。那盏灯亮的时候，没有人从里面走出来过。',
    '△ 林晚看着灯，雨水顺着她的脸往下淌。她弯腰，从船夫手里拿过船桨。',
    '船夫（急了）：你一个人进去，拿什么跟他们讲理？',
    '林晚（平静）：账本上有他们按的手印。那你坐稳，我自己划。',
    '△ 船夫看着她的背影，忽然摘下灯笼，吹灭，小船没入黑暗，只剩对岸那一点光越来越近。',
    `${number}-3 夜 外 空宅门前`,
    '人物：林晚、门内人',
    '△ 林晚踏上长满青苔的台阶，门环上没有一点灰，显然有人天天在擦。',
    '林晚（自语）：三年没人住，倒比我家还干净。',
    '△ 她把信从门缝里塞进去一半，另一半死死捏在手里。',
    '△ 门里有人捏住了信的另一头，轻轻往里拉。林晚不松手，信纸绷得笔直。',
    '林晚（对着门缝）：想要信，拿账本来换。',
    '△ 拉扯停了。门闩滑开，一只缺了一根手指的左手，扶住了门框。',
    '门内人（沙哑）：晚晚，你不该来。',
    '△ 林晚手里的信掉进雨水，墨迹一点点化开，露出纸背上的第二行字。',
  ].join('\n')
  return JSON.stringify({ script: { screenplay } })
}

/**
 * Keyed by the stage name that the prompt carries. The story entry is also the fallback in
 * reverse, so it has to stay.
 */
const PAYLOADS: Record<string, object> = {
  story: {
    synopsis: `${NOTICE}林晚为父亲的旧账连夜过江，在空宅里找到失踪三年的兄长，兄妹联手让真正的债主认账。`,
    premise: '【示例】一个被当作还债人的女儿，要向债主讨账。',
    coreConflict: '【示例】林晚要公开账本，对岸的宅主要让账本和知情人一起沉进江里。',
    emotionCurve: '【示例】前段压在被拦与被骗，中段在兄妹相认处兑现，后段反守为攻。',
    endingLogic: '【示例】补过的玉坠证明了账本的来历，债主亲口认下旧账。',
  },
  characters: {
    characters: [
      {
        name: '林晚',
        role: '主角',
        description: `${NOTICE}为父亲的旧账过江的女儿，话少，先看人的手再开口。`,
        tags: ['冷静', '示例'],
      },
      {
        name: '船夫',
        role: '盟友',
        description: '【示例】守着渡口和一个秘密，怕事，但认理。',
        tags: ['知情人', '示例'],
      },
    ],
    relationships: [
      { fromName: '林晚', toName: '船夫', type: '互相试探', description: '【示例】从拦路到交出船桨。', intensity: 60 },
    ],
  },
  world: {
    worldviewEntries: [{ type: '场所', title: '示例渡口', content: `${NOTICE}夜里过江要押一件信物，天亮凭信物赎回。` }],
    organizations: [
      { name: '示例宅主', type: '家族', description: '【示例】三年前买下对岸的宅子，控制渡口。', motto: '' },
    ],
  },
  positioning: { genre: '示例悬疑' },
  title: { selectedTitle: '示例夜渡' },
  audit: {
    summary: `${NOTICE}先补上玉坠的来历。`,
    continuity: [
      { episodes: [1], problem: '【示例】玉坠的裂痕没有来历。', suggestion: '【示例】在开场给它一个镜头。' },
    ],
    openThreads: [{ openedIn: 1, thread: '【示例】信纸背面的第二行字。', suggestion: '【示例】下一集开头读出来。' }],
    pacing: [],
  },
}

function reverse(prompt: string): string {
  const stage = /^反推阶段：(\w+)$/m.exec(prompt)?.[1] ?? 'story'
  // The stage goes back as it was asked for, even when its payload is the fallback.
  return JSON.stringify({ stage, payload: PAYLOADS[stage] ?? PAYLOADS.story })
}

export const FUSION_SAMPLES: Record<string, (prompt: string) => string> = {
  'short-drama-fusion-episode': episodeOutline,
  'short-drama-fusion-outline-batch': outlineBatch,
  'short-drama-fusion-script': script,
  'short-drama-fusion-reverse': reverse,
}
