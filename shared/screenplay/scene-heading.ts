// The headings of scenes, as writers and models write them. The text is NFKC-normalized and simplified.

export interface SceneHeading {
  /** 1-3, or 三 of 第三场. */
  number?: string
  /** Nothing in 第1场 日 内, nor in 第一场：重逢, where a title may stand as well. */
  place?: string
}

/** A scene that comes in once the others have been filmed is 3-1A or 第3A场. */
const FIGURES = String.raw`\d+(?:[a-z](?![a-z\d]|(?!场)\p{Script=Han}))?`
const NUMERAL = `(?:${FIGURES}|[一二三四五六七八九十百]+)`
/** 3-1, 第3-1场, 场景3-1 and 场次：3-1. */
const EPISODE_AND_SCENE = new RegExp(
  String.raw`^(?:第|场[景次]?\s*:?)?\s*(\d+)\s*[-—–.]\s*(${FIGURES})\s*场?[.:、]?\s*`,
  'iu',
)
const OTHER_NUMBER = new RegExp(
  String.raw`^(?:第?\s*(${NUMERAL})\s*[场.、]|(?:场[景次]?\s*:?|scene)\s*(${NUMERAL}))[\s.:、]*`,
  'iu',
)
const UNIT = String.raw`\s*${NUMERAL}(?:\s*[-—–]\s*${FIGURES})?`
/** 第一场, 第2场 旧码头 and 场景二：旧码头 need no marks, but 第一场雪 is none. */
const NAMED_UNIT = new RegExp(
  String.raw`^(?:第${UNIT}\s*场|(?:场[景次]?\s*:?|scene)${UNIT})(?:[\s.:、]+[^,。!?;…]{0,40})?$`,
  'iu',
)

const LONG_MARK = String.raw`(?:[日夜内外]景|白天|白日|日间|[夜晚早]间?[晚上里]|[当今]晚|深夜|[半午]夜|晚间|凌晨|清[晨早]|早[晨上]|黎明|拂晓|破晓|[上中下]午|正午|午后|傍晚|黄昏|日[落出]|[早晚])(?![^\s/、·,)])`
/** 日 外门广场 is at the 外门, but 日外门诊大厅 and 日内院子 are not. */
const PART_OF_HOUSE = '(?<![日夜晨昏].)(?:院(?![子长墙])|宅|门(?![口诊]))'
/** 外婆家, 夜市 and 日料店 are places, and what is to come 日后 is none. */
const SHORT_MARK = `(?:[晨昏]|日(?!料|本|式|后)|夜(?!市|店|宴|总会)|内(?!科|衣|阁|务|蒙|${PART_OF_HOUSE})|外(?!婆|公家|滩|科|卖|贸|${PART_OF_HOUSE}))`
const MARK = `(?:${LONG_MARK}|${SHORT_MARK})`
// Writers and models part them by blanks, or by a slash as in 日/内.
const SPACED_MARKS = new RegExp(String.raw`^((?:${MARK}+[\s/、·,]+)+)(.+)$`)
const ANY_MARKS = new RegExp(String.raw`^((?:${MARK}[\s/、·,]*)+)(.+)$`)
/** The place stands in a line below. */
const ONLY_MARKS = new RegExp(String.raw`^(?:${MARK}[\s/、·,]*){1,4}$`)
const SIDE_HEADING = /^(?:INT\.?\/EXT|INT|EXT|[内外]景)\.?\s+(.+)$/i
const TIME = '(?:DAY|NIGHT|MORNING|AFTERNOON|EVENING|DAWN|DUSK|(?:[A-Z]+ ){0,2}LATER|CONTINUOUS|SAME(?: TIME)?|日|夜)'
const TRAILING_TIME = new RegExp(String.raw`(?:(?<!\s)\s*[-—–]\s*${TIME})+$|\(\s*(?:${TIME}|晨|昏)\s*\)$`, 'i')
/** Behind a place: 酒店大堂 日 内, 酒店大堂（日/内）. */
export const TRAILING_MARKS = new RegExp(
  String.raw`(?:(?<![\s/、·,-])(?:[\s/、·,-]+${MARK}{1,2}){1,4}|(?<!\s)\s*\((?:${MARK}[\s/、·,]*){1,4}\))$`,
)
/** 1-2 林家客厅, but neither 3-5 天过去了 nor 2-3 名黑衣人冲出来. */
const PLACE_ALONE =
  /^\d{1,3}\s*[-—–]\s*\d{1,3}[A-Za-z]?\s+(?!分钟|小时|岁(?!月)|个|名(?!流|人)|位(?!面)|[秒天年月日]后)([了着]?(?:[^,。.!?;:…了着]|着的){1,20})$/

const tellsTimeAndSide = (marks: string) => /[日夜晨昏早晚午天晓]|黎明/.test(marks) && /[内外]/.test(marks)

/** Of 日 外 街道, 街道 日 外 or 外景 街道. Without a number one mark alone may be a word of the story. */
function placeBesideMarks(text: string, isNumbered: boolean): string | undefined {
  if (ONLY_MARKS.test(text) && (isNumbered || tellsTimeAndSide(text))) return ''
  // Once time and side are both given and a blank follows, the place has begun, even if it is 夜总会 or 外滩.
  const [, lead = '', place] = SPACED_MARKS.exec(text) ?? []
  if (tellsTimeAndSide(lead)) return place
  const trail = /[:△▲]/.test(text) ? null : TRAILING_MARKS.exec(text)
  if (trail && (isNumbered || tellsTimeAndSide(lead + trail[0]))) return text.slice(lead.length, trail.index)
  if (!isNumbered) return SIDE_HEADING.exec(text)?.[1]
  // 晨光中学 and 夜郎国 begin with a mark that belongs to them.
  const [, marks = '', rest] = ANY_MARKS.exec(text) ?? []
  if (!marks || /[\s/、·,]$/.test(marks) || tellsTimeAndSide(marks)) return rest
  return place ?? text
}

export function readSceneHeading(line: string): SceneHeading | undefined {
  const text = line.replace(/^【([^】]*)】/, '$1 ').trim()
  const [label = '', episode, scene] = EPISODE_AND_SCENE.exec(text) ?? []
  const [other = '', ordinal, counted] = label ? [] : (OTHER_NUMBER.exec(text) ?? [])
  const number = episode ? `${episode}-${scene}` : (ordinal ?? counted)
  const beside = placeBesideMarks(text.slice((label || other).length), label !== '')
  const place = beside ?? PLACE_ALONE.exec(text)?.[1]
  if (place === undefined && !NAMED_UNIT.test(text)) return undefined
  return { number, place: place?.replace(TRAILING_TIME, '').trim() }
}
