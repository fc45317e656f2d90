// Image models furnish every place and object with today's goods, and every poor one with dirt.
import { affirmativeVisualFacts } from './affirmative-facts'
import { joinLines } from './prompt-text'
import { STORY_TIMES, type StoryTime, timesIn, wordsStating } from './story-time'

const HUMBLE_SETTING = /荒年|饥荒|灾年|逃荒|农家|农户|佃户|贫寒|清贫|贫苦|贫穷|寒门|家徒四壁/

export const PROP_ERA_MATERIAL_PRIORITY_RULE =
  '道具的时代、材质、工艺与新旧程度以正文证据为先，其次依据世界观与持有者的处境；题材标签和画风不能当作时代证据。不得加入该时代、该阶层没有的材料与工艺，也不得把寻常旧物写成贵重珍品。'

const HUMBLE_PROP_RULE =
  '当前道具处于古代、荒年、农家或贫寒语境时，只按正文证据选择符合时代生产水平的材料和手工工艺；没有材料证据时保持结构完整、表面洁净、轮廓清楚，不得自动套用低完成度乡土材质，也不能升级为现代、富贵、精包装或工业量产质感。'

const SCENE_ERA_PRIORITY_RULE =
  '场景的时代、地域、阶层、建材与陈设以正文证据为先，其次依据场景族组与世界观；题材标签和画风不能当作时代证据。画面里的每一件东西，都必须是这个时代、这个地方、这等身份的人用得上也用得起的。'

const PREMODERN_SCENE_RULE =
  '前现代场所只用当时的营造方式与手工材料，照明来自天光、油灯、烛火或设定写明的光源；除非正文写明，不出现电灯、电线、开关、大块平板玻璃、瓷砖、水泥、塑料、不锈钢、印刷包装和现代家具。'

const PERIOD_SCENE_RULE =
  '年代场所的门窗、灯具、家具、电器与招牌字体停留在故事所处的年份，不出现此后才普及的液晶屏、LED灯带、空调外机、二维码和当代装修。'

const HUMBLE_SCENE_RULE =
  '农家或贫寒的处境靠较小的尺度、较少的陈设和就地取材来表现：结构完整，收拾得当，不自动变成危房或废墟，也不升级为富户宅院或精装民宿。'

/** Whether the text tells of an ancient, famine-year, farming or poor setting. */
export function sceneEraMaterialGuardApplies(text: string): boolean {
  const facts = affirmativeVisualFacts(text)
  return timesIn(facts).includes('premodern') || HUMBLE_SETTING.test(facts)
}

export function buildPropEraMaterialGuard(text: string): string {
  return joinLines([PROP_ERA_MATERIAL_PRIORITY_RULE, sceneEraMaterialGuardApplies(text) ? HUMBLE_PROP_RULE : ''])
}

function sceneTimeOf(facts: string, worldview: string): StoryTime | undefined {
  const near = timesIn(facts)
  // The worldview of 1936 may speak of the 清朝. A later time forbids nothing of an earlier.
  const times = near.length > 0 ? near : timesIn(affirmativeVisualFacts(worldview))
  return near.length > 1 ? undefined : STORY_TIMES.findLast((time) => times.includes(time))
}

/** What the worldview calls the time of a scene whose own texts don't name it. Without it, a picture is of today. */
export function sceneTimeInWorldview(text: string, worldview: string): string {
  const facts = affirmativeVisualFacts(text)
  const time = sceneTimeOf(facts, worldview)
  return wordsStating(time, facts) ? '' : wordsStating(time, affirmativeVisualFacts(worldview))
}

/** The 寒门 of a worldview are elsewhere. */
function sceneEraRules(text: string, worldview: string): string[] {
  const facts = affirmativeVisualFacts(text)
  const latest = sceneTimeOf(facts, worldview)
  return [
    latest === 'premodern' ? PREMODERN_SCENE_RULE : '',
    latest === 'retro' || latest === 'republic' ? PERIOD_SCENE_RULE : '',
    HUMBLE_SETTING.test(facts) ? HUMBLE_SCENE_RULE : '',
  ]
}

/** The worldview dates a scene that nothing nearer dates. */
export const buildSceneEraMaterialGuard = (text: string, worldview = ''): string =>
  joinLines([SCENE_ERA_PRIORITY_RULE, ...sceneEraRules(text, worldview)])

/** For models that draw whatever a ban names: only what there is to be. */
export const buildShortSceneEraGuard = (text: string, worldview = ''): string =>
  joinLines(sceneEraRules(text, worldview).map((rule) => rule.replace(/(?:；|，不).*/, '。')))
