// The heads of an episode's scenes bear its number: 8-1 渡口 夜 外, 第8-1场 and 场景8-1.
const LINE_START = String.raw`(?:^|\n|<(?:p|h[1-6]|li|div)\b[^>]*>|<br\s*/?>)(?:<(?:strong|b|em|u)>)*`
const BEFORE_NUMBER = String.raw`\s*[【\[*]{0,3}(?:第|场[景次]?\s*[:：]?)?\s*`
/** 8-10 个黑衣人 and 3-5 天后 are no scenes, but 8-3 天台 夜 外 is one: the word ends before the time of day. */
const SCENE = String.raw`\s*[-—–－]\s*\d{1,3}(?!\d|\s*(?:分钟|小时|个|名|位|岁|人|[秒天年月日](?![\s/、内外]|[^\s\p{P}<]{1,8}[\p{Zs}\t/、]\S)))`

const headsOf = (episode: string) => new RegExp(`(?<=${LINE_START})(${BEFORE_NUMBER})${episode}(?=${SCENE})`, 'gu')

/** Whether the scenes of a text, if it has any, bear the number. Many count them anew in each episode: 1-1, 1-2. */
export const hasScenesOf = (text: string, episode: number): boolean =>
  episodeOfScenes(text) === undefined || headsOf(String(episode)).test(text)

const ANY_HEAD = headsOf(String.raw`\d+`)
const numberIn = ([head, before = '']: RegExpMatchArray) => Number(head.slice(before.length))

/** The number that the first scene bears, or the first with another one than all scenes of a text `before`. */
export function episodeOfScenes(text: string, before = ''): number | undefined {
  const known = Array.from(before.matchAll(ANY_HEAD), numberIn)
  for (const head of text.matchAll(ANY_HEAD)) if (!known.includes(numberIn(head))) return numberIn(head)
  return undefined
}

/** The text after its episode has got another number. Scenes that bear none of it stay. */
export const withScenesOf = (text: string, former: number, episode: number): string =>
  text.replace(headsOf(String(former)), `$1${episode}`)

/** For a comparison of what happens, whatever number the episode had. */
export const withoutSceneNumbers = (text: string): string => text.replace(ANY_HEAD, '$1')
