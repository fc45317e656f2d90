// Which of a storyboard's references the rewrite of one segment loads.
import { orderStoryboardRoutes } from './catalog'
import { parseStoryboardSegmentHeading } from './segment-blocks'
import { authorizedStoryboardRoutes } from './segment-plans'
import { STORYBOARD_CHECK_LIMIT } from './soft-check-report'
import type {
  StoryboardOptions,
  StoryboardRouteId,
  StoryboardSegmentPlan,
  StoryboardSegmentRepairScope,
  StoryboardSoftCheckIssue,
} from './types'

// The words by which a segment, an issue or the author's note shows that a module is wanted.

const WUXI_SIGNAL = /打斗|交锋|过招|出招|格挡|斗法|剑气|对轰|拳脚|厮杀|搏斗/

/**
 * One pattern per route id; the Record type makes a new id without a pattern a type error. Hits
 * add up instead of competing: 短信 alone asks for both 'screen-text' and 'private-chat'. None has
 * the g flag, which would make test() remember its position and give different answers on repeated
 * calls.
 */
const MODULE_SIGNALS: Readonly<Record<StoryboardRouteId, RegExp>> = {
  'dialogue-subtext-acting': /对白暗流|潜台词|话轮|抢话|打断|口吃|启动失败|言语不流畅|失败吸气|自我修正|改口/,
  'spatial-blocking-protocol': /空间拓扑|多人站位|俯视站位|走位|群像调度|正反打|轴线|视线互锁/,
  'emotion-impact': /情绪冲击|极端情绪|背叛|羞辱|崩溃|心碎|愤怒|极致心动|绝地反杀/,
  'micro-expression-acting': /微表情|潜台词演技|下眼睑|瞳孔骤缩|喉结滚动|笑意未达眼底|POV双手|碰倒摆件|单眼睁眸/,
  'toon-slapstick-pack':
    /风火轮|拉面弹射|龙卷风陀螺|橡皮臂|贴地导弹|超人平飞|天花板大劈叉|撞墙大字洞|拔萝卜|头捅天花板|震飞全场|卡通反物理|美型崩坏|大喇叭巨口|大饼脸|蚊香眼|崩坏颜艺墙|麒麟臂|风干皮包骨|灰白石化|龟裂纹|黑墨池|二头身|2\.5头身|Q版同框|Q版大头娃娃|大小比例反差/,
  'screen-text': /画面文字|屏幕|消息|短信|文字|委任状|证书|证据/,
  'private-chat': /私聊|交易消息|聊天框|发消息|微信|短信|文字消息/,
  'voice-call': /语音|电话|通话/,
  'dialogue-closeup': /对白|台词|对话|说：|说:|声音|近景/,
  'hero-moment': /高光|气场|登场|救场|控场|威压|男模|卡点|魅力亮相/,
  'action-montage':
    /大场面|万剑|斗法|剑气|御剑|法宝|修仙.*打|轰塌|剑罡|宗门大战|复杂动作|动作拆|连续蒙太奇|打斗|交锋|过招|出招|格挡/,
  flashback: /回忆|闪回|前世|重生|今生|上一世|宿命|匹配剪辑|对照转场|重活一世/,
  'inner-theater': /内心|想象|心理小剧场|脑内/,
  'system-interface': /系统|任务面板|奖励面板/,
  'public-channel': /公屏|频道|群聊|直播|直播间|网友|打赏|评论区|热搜|全网|在线人数/,
  'pixel-game': /像素|游戏世界|游戏互动/,
  'ability-transform':
    /异能|变身|法相降临|法相显现|法相变化|觉醒|空间碎裂|空间扭曲|天地变色|法则|域场|重力|碎石悬浮|超夸张特效/,
  'identity-reveal': /身份|揭示|揭露|证据反转|委任状|真相/,
  'vehicle-continuity': /载具|车辆|行驶|驾驶/,
  'resource-search': /经营|开店|超市|囤货|基建|货架|摆摊|变现|升级|安全屋|做饭|手艺|搜寻|物资|收纳/,
  'child-protagonist': /儿童|萌宝|孩子/,
  'romantic-tension':
    /喉结|指尖|呼吸|微距|拉丝|眼波|锁骨|近距离|悬停|拉扯|暧昧|试探|逼近|克制|对视|撩|袖口|距离|屏息|心动|吃醋/,
  'deadpan-whiplash-acting':
    /喜剧|搞笑|反差|笑点|冷幽默|情绪急转弯|写实.*不变形|冷脸反差萌|反差定格|戏精反差|随身副角|0\.5秒.*情绪|1秒.*定格/,
  'scale-reveal': /尺度揭示|全景|大场面/,
  'subjective-zoom': /主观变焦|认知冲击/,
  'picture-in-picture': /画中画|双视点/,
  'mind-read': /读心|心声|偷听心声|听见.*心声|内心吐槽|表里反差/,
  'barrage-system': /弹幕|剧透|空中字|飘过.*字|平行世界观众/,
  'crowd-slap-chain': /打脸|嘲讽|势利|全场|鸦雀无声|失色|变脸|阶梯反应/,
  'rule-anomaly': /规则|禁忌|条文|诡异|异变|漏洞|倒计时|违常/,
  'aura-suppression': /威压|气场|碾压|压迫|涟漪|灯闪|龟裂|无风自动|窒息/,
  'opening-3s-hook': /开篇|前三秒|开场|钩子|黄金三秒/,
  'xianxia-cultivation': /修炼|闭关|突破|破境|筑基|结丹|元婴|渡劫|天劫|灵气|打坐|吞丹|炼化|丹田/,
  'dramatic-irony-suspense': /潜伏|信息差|观众.*先|威胁.*逼近|未察觉|盲区|反射中/,
  'parallel-crosscut': /平行交叉|交叉剪辑|多线|同时发生|交替剪辑|并行推进/,
  'chase-stealth-tension': /追逐|追车|潜行|逃生|屏息|盲区擦肩|追捕|躲藏/,
  'sound-bridge-counterpoint': /J-Cut|L-Cut|声音桥|声画错位|先闻其声|声音先行|听觉抽空|耳鸣/,
  'creative-pov-transition':
    /物体内部向外|物内视点|屏光染脸|遮挡擦除|介质变装|抛射物跟飞|延时转场|跨媒介|风格插叙|非常规视点/,
  'high-density-montage':
    /高密度速览|极速意象速览|前史.*速览|群像.*轮切|技能极速轮切|生活蒙太奇|照料蒙太奇|低对白蒙太奇|6[–-]15秒蒙太奇|15[–-]30秒.*速览/,
}

/**
 * Says what to load and also how that was settled, so a caller can tell a planned choice from a
 * guessed one.
 */
export interface ResolvedSegmentRepairScope extends StoryboardSegmentRepairScope {
  source: 'saved-plan' | 'inferred'
  /** What the options authorize but the repair does not load. */
  droppedWuxi: boolean
  /**
   * Counted against the authorized routes, not against the whole catalogue.
   */
  droppedModulesCount: number
}

/**
 * Limits on the scanned text: issues after the 200th and anything past the note's 4000th character
 * cannot call for a module.
 */
const MAX_ISSUES = 200
const MAX_INSTRUCTION_LENGTH = 4000
/** So few are cheaper to load than to choose among. */
const FEW_MODULES = 2

/** When the author parts or moves segments, their numbers change and their titles stay. */
function planFor(
  plans: readonly StoryboardSegmentPlan[] = [],
  segmentText: string,
  video: number,
): StoryboardSegmentPlan | undefined {
  // The first line without its # marks. A heading that does not parse leaves the title undefined,
  // and the number alone then decides.
  const [heading = ''] = segmentText
    .trimStart()
    .replace(/^#+/, '')
    .split(/[\r\n]/, 1)
  const title = parseStoryboardSegmentHeading(heading)?.title
  const numbered = plans.find((plan) => plan.video === video)
  // If the segment titled B was planned as video 2 and is now video 3, its title still finds plan
  // 2. Two plans of one title settle nothing, so the number is used, which may find no plan at
  // all.
  const titled = plans.filter((plan) => title && plan.title === title)
  return titled.length === 1 ? titled[0] : numbered
}

/**
 * Starts from the saved plan's modules, or from a short authorized list, and adds each authorized
 * module that the evidence names or hints at. Issues and the author's note can thus widen a plan
 * but not narrow it.
 */
export function resolveStoryboardSegmentRepairScope(
  options: StoryboardOptions,
  segmentText: string,
  issues: readonly Pick<StoryboardSoftCheckIssue, 'message' | 'suggestion' | 'outputQuote'>[],
  userInstruction: string,
  savedPlans: readonly StoryboardSegmentPlan[] | undefined,
  video: number,
): ResolvedSegmentRepairScope {
  // The upper bound: a module outside this list is not loaded, even if the plan or the note names
  // it.
  const authorized = authorizedStoryboardRoutes(options)
  const plan = planFor(savedPlans, segmentText, video)
  // The segment's own text counts just when there is no plan. Otherwise a passing word in it would
  // bring in modules that the plan had left out.
  const evidence = [
    plan ? '' : segmentText.slice(0, STORYBOARD_CHECK_LIMIT),
    ...issues
      .slice(0, MAX_ISSUES)
      .flatMap(({ message, suggestion, outputQuote }) => [message, suggestion, outputQuote]),
    userInstruction.slice(0, MAX_INSTRUCTION_LENGTH),
  ].join('\n')

  // Without a plan, two authorized modules are both loaded, while of three each needs evidence. A
  // plan with an empty list stays empty, since ?? replaces just null and undefined.
  const starting = plan?.modules ?? (authorized.length <= FEW_MODULES ? authorized : [])
  const modules = orderStoryboardRoutes(
    authorized.filter((id) => starting.includes(id) || evidence.includes(id) || MODULE_SIGNALS[id].test(evidence)),
  )
  // The option is a precondition: with it off, neither the plan nor a fight scene in the evidence
  // turns this on.
  const useWuxi = options.wuxiEnabled && (plan?.useWuxi === true || WUXI_SIGNAL.test(evidence))
  return {
    modules,
    useWuxi,
    source: plan ? 'saved-plan' : 'inferred',
    droppedWuxi: options.wuxiEnabled && !useWuxi,
    droppedModulesCount: authorized.length - modules.length,
  }
}
