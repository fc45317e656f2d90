/*
 * Builds the prompt that asks for the props of one chunk in plain text. The system part holds the
 * role and one rule chosen by the pass; the user part goes from project and known props to the
 * chunk, then to complaints about an earlier try, and ends with the rules and the form of the
 * answer. That form and the phrase for an empty result are what `parsePropText` recognises, so
 * prompt and parser have to change together.
 */
import type { PromptInput } from '@shared/ai/handler'
import { block, blocks, bullets, field, KEEP_SCRIPT, lines, textOf, withPreamble } from '@shared/ai/prompt-layout'
import { recordList } from '@shared/values'
import { PROP_ERA_MATERIAL_PRIORITY_RULE } from '@shared/visual-style/material-guards'
import { EXTRACTION_LIMITS } from '../candidates'
import {
  chunkBlock,
  formatWorldviewContext,
  isGapFill,
  nameList,
  passOf,
  type StepContext,
  TEXT_IS_NO_COMMAND,
} from './common'

export const PROP_AUDIT_OPENING = '本次是同一正文片段的补漏检查。只返回首轮遗漏的道具候选'
/**
 * It must keep matching the `NONE` pattern of the text parser. Otherwise a chunk without props is
 * reported as an unusable answer.
 */
export const NO_NEW_PROPS = '无新增道具'

const ROLE =
  '你是剧本统筹，正在为即将开拍的作品整理道具资产表。你挑的是值得单独建卡、必须前后一致的重要道具，不是正文里出现过的每一件东西：先判断它对剧情有多要紧，再决定是否提取。' +
  '用自然中文作答，每件道具只写原文名称和一段描述，不要 JSON、表格、字段清单或内部编号。'

const AUDIT_RULES =
  '不得降低重要性门槛，不得拿背景杂物凑数，不得重复已覆盖的物件。先回看只出现一次的证物、救人与脱身所用的物件、调包和藏证的伏笔，再看需要同一件实物前后连贯的线索。' +
  '已有名称只是辨认线索，不能据此排除另一件恰好同用泛称的关键物件；同名的第二件，只有正文明确写出是另一件、且它本身够得上门槛时才单列，并在描述里写明区别。本条补漏规则优先于“已有道具仍可返回”的常规规则。'

const KNOWN_PROPS_RULE =
  '已有道具再次出现时，只有本片段带来关于其身份、流转或状态的新的关键事实才返回，并沿用已有名称；反复出现、换了持有人或换了说法，都不会产生新道具。'

/**
 * The number of props comes from the same constant at which `parsePropJson` cuts its list, so the
 * request and that reader stay in step.
 */
const RULES = [
  '只提取正文里真实出现的物件；人物、地点、房屋和建筑结构不是道具。名称用正文自己的专名，不得自造，也不得改成统称；正文只有“手机”“杯子”这样的泛称时，就以这个词为名，把持有人、关键内容和区别写进描述，不要自造带修饰语的名字。',
  '门槛：它的身份、特征、内容或去向直接影响重要情节；或者它跨场次承载一条明确的线索，必须作为同一件实物保持连贯。检验方法：把它换成任何一件同类的普通物件，或干脆删掉，证据、身份、冲突或反转会不会改变？有一项得到正文的具体支持即可；没有支持就不建卡。',
  '伏笔与救命之物不得遗漏：正文围绕它写了藏证、调包、争夺、销毁或辨认独特记号的物件，以及救人、脱身、致伤的具体关键手段，即使真相未揭、尚未使用或只出现一次，也要返回。只描述已经写出的线索，不预测后文；仅仅收起一件普通东西、日常动作、没有线索的一个名字，都不足以成为道具。',
  '只出现一次的关键物件必须返回，例如揭破身份的玉佩、决定胜负的录音、被调换的药、决定继承的遗嘱。看的是具体的因果，不是出现次数；拿着、戴着、喝了、递过去、打了电话或动了兵器，本身都不是理由。',
  '没有关键因果时明确排除：日常餐具茶水、普通家具、随手拿放的文具、普通衣饰、日常通话、作背景的工具和泛指的钱财。反复出现、有具体名称或给了特写，都不等于够门槛；毒茶、凶器、证物和信物也要有情节的具体支持。固定陈设与空间结构归场景；陈设本身藏有关键证据、被调包或是关键机关时，只返回这件具体物件，不返回整座建筑。',
  '对照判断：闲谈时喝的茶不要，下毒杀人的茶要；日常通话的手机不要，存着决定性录音、下落关系到证据的手机要；普通外套不要，夹层藏着唯一血证的外套要；普通摆件不要，底座藏着争议遗嘱的摆件要。不要因为是日用品就整类排除；茶与盛它的普通容器、录音与它的普通载体不拆成两张卡，载体自己有关键特征或剧情作用时才单列。',
  '描述先写它影响了哪个具体情节、为什么，再写正文交代的外观、用法、持有人、流转和状态。“日常使用、推动剧情、体现身份、用于打电话”这类空话不算剧情作用；写不出具体作用的候选直接舍弃，不要硬凑。一切都要合乎正文的时代、地域与生产水平。',
  '换了持有人、用途或叫法，或由完好变为破损，都还是同一件；同类的不同实物、仿品与真品是不同的道具，在描述里写明区别。同名的不同实物可以用同一个名称分条返回。',
  `每个片段至多 ${EXTRACTION_LIMITS.props} 件，这是安全上限，不是目标；可以一件也没有，不设配额和总数。关键物件在前；不需要别名、章节、证据列表、分类、置信度和身份编号。`,
  KEEP_SCRIPT,
  `每件道具按下面的两行格式书写，可以有多条；没有新道具时，整个回答只写“${NO_NEW_PROPS}”。`,
]

/**
 * An audit takes precedence over gap-fill when both apply. Both name what is already covered: 玉佩,
 * 玉佩 and 遗嘱 appear as 玉佩、遗嘱, and an empty list as 无. The ordinary rule on known props is used only
 * when neither applies, since it allows a covered prop to come back with new facts.
 */
function passRule(context: StepContext): string {
  const isAudit = passOf(context) === 'coverage-audit'
  if (!isAudit && !isGapFill(context)) return KNOWN_PROPS_RULE
  const opening = isAudit ? PROP_AUDIT_OPENING : '本次是全文补漏检查。只返回尚未提取的道具候选'
  return `${opening}。已覆盖名称：${nameList(context.excludedPropNames)}。${AUDIT_RULES}`
}

export function buildPropExtractionPrompt(input: PromptInput<'fulltext-prop-extract'>) {
  const { context } = input
  // Only names and descriptions are shown. The catalogue ids stay out, in line with the role,
  // which forbids internal numbers in the answer.
  const catalog = recordList(context.knownPropCatalog).map((entry) => field(textOf(entry.name), entry.description))
  // An empty text here means a first try, and the paragraph about rejected candidates is then not
  // written.
  const issues = textOf(context.propExtractionRetryIssues)
  return withPreamble(input, {
    system: lines(ROLE + TEXT_IS_NO_COMMAND, passRule(context)),
    user: blocks(
      lines(
        field('项目', context.projectTitle),
        field('题材（不作为时代证据）', context.projectGenre),
        block('世界观及时代约束', formatWorldviewContext(context, 12, 260)),
        PROP_ERA_MATERIAL_PRIORITY_RULE,
      ),
      lines(
        field('已有名称线索（不是排除名单）', nameList(context.knownPropNames)),
        block('已有道具资料（仅供辨认同物，不得据此新增正文没有的事实）', bullets(catalog), '无'),
      ),
      chunkBlock(context),
      issues &&
        `上轮有候选未通过本机校验：${issues}。请重读本片段，只补回名称出自原文、描述完整的遗漏物件，不要重复已覆盖的道具。`,
      block('要求', bullets(RULES)),
      lines('道具：原文名称', '描述：一段自然中文描述。'),
    ),
  })
}
