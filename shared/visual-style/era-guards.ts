import { recordList, trimmedText } from '@shared/values'
import { CHARACTER_COSTUME_DESIGN_GUARD } from './character-prompts'
import { joinLines } from './prompt-text'
import { timesIn } from './story-time'

const MAX_WORLDVIEW_LINES = 40
const MAX_WORLDVIEW_CONTENT_LENGTH = 360

export const CHARACTER_ERA_FACTUAL_RULE =
  '人物时代事实规则：人物所处的时代、地域与身份以正文为准，正文未写明时才参考世界观设定；发型、服装、鞋履和随身物必须属于该时代。' +
  '穿越、重生或双世界故事按人物当前所在的世界分别判断，不得混用；世界观资料只约束描述，不能证明某个人物存在，也不能据此补写正文没有的经历与外貌事实。'

export const PREMODERN_COSTUME_GUARD =
  '前现代服装约束：服装的形制、面料、闭合方式、鞋履与发式符合故事的时代、地域和身份等级，同一人物不混用不同朝代的款式。' +
  '除非正文写明，不出现拉链、塑料扣、现代印花、T恤、西装、牛仔裤、运动鞋或现代烫染发型。' +
  '平民、农户与普通弟子的衣着同样完整、合体、洁净，阶层差异由用料、染色和工艺体现，不自动加上破损与脏污，也不越级使用华服金饰。'

export const MODERN_RURAL_COSTUME_GUARD =
  '现代乡村服装约束：故事发生在当代，住在乡村或务农的人物默认穿当下县城和网店买得到的日常服装，干净合体，配色与款式符合年龄、性格和收入。' +
  '乡村或务农身份不等于旧时代装扮，除非正文写明，不使用斜襟衫、布褂、夹袄、头巾、千层底鞋或解放鞋。' +
  '围裙、袖套、胶靴、草帽等劳动装备只在具体劳作场面出现，不作为基础造型。'

const COSTUME_COMPLETION_RULE =
  '角色服装补全规则：正文、已明确的现有服装和用户要求优先；明确为无领、无袖、单层、自然垂落或无装饰的服装，以及正文写明的粗布、补丁或磨损，一律保留。' +
  '资料没有写到不等于不存在，可按时代、身份与用途补全领型袖型、层次、下装、材质、配色和鞋履，使人物可以被完整绘制，但不得把补全内容说成正文事实。' +
  '腰带、腰封、收腰、首饰与武器仍然只在资料写明或用户要求时出现；后续的通用服装规则不得覆盖已明确的事实。'

const AGRICULTURE = /种田|种植|农业|农耕|耕种|农家|乡村|农村|农场|田庄|庄户|佃户|果园|菜地|育苗|养殖|水产/
/** In their own clothes they may be anywhere, and no rule takes those from them. */
const WEARS_TODAYS_CLOTHES = /T恤|卫衣|运动鞋|牛仔|夹克|西装/

/** The worldview as a block that bounds descriptions. `subject` is what the prompt is about. */
export function buildCharacterProjectEraContext(
  input: { worldviewEntries?: unknown },
  subject: '人物' | '场景' | '道具' = '人物',
): string {
  const lines = recordList(input.worldviewEntries)
    .map((entry) => ({
      title: trimmedText(entry.title),
      content: trimmedText(entry.content, MAX_WORLDVIEW_CONTENT_LENGTH),
    }))
    .filter(({ title, content }) => title || content)
    .slice(0, MAX_WORLDVIEW_LINES)
    .map(({ title, content }) => `- ${title || '未命名设定'}：${content || '暂无说明'}`)
  return lines.length ? joinLines([`世界观/时代设定资料（仅约束描述，不作为${subject}存在证据）：`, ...lines]) : ''
}

/** "preserve" forbids invented costume parts; "design" lets a first description complete them. */
export function buildCharacterCostumeDesignGuard(
  projectContext = '',
  characterContext = '',
  mode: 'preserve' | 'design' = 'preserve',
): string {
  // Somebody out of his time dresses as the text says.
  const [time, other] = new Set([characterContext, projectContext].flatMap(timesIn))
  const isSure = other === undefined
  const isRural = AGRICULTURE.test(`${projectContext}\n${characterContext}`)
  return joinLines([
    mode === 'design' ? COSTUME_COMPLETION_RULE : CHARACTER_COSTUME_DESIGN_GUARD,
    isSure && time === 'premodern' && !WEARS_TODAYS_CLOTHES.test(characterContext) ? PREMODERN_COSTUME_GUARD : '',
    isSure && time === 'modern' && isRural ? MODERN_RURAL_COSTUME_GUARD : '',
  ])
}
