// What a chapter does in its story, and by which words a skill that teaches it is known.

interface NarrativeFunction {
  /** Looked for in the chapter's summary and outline. */
  keywords: string[]
  /** Looked for in a skill's id and description; in lower case. */
  skillPatterns: string[]
  /** Compared with a skill's triggers. */
  skillTriggers?: string[]
}

export const NARRATIVE_FUNCTION_MAP: readonly NarrativeFunction[] = [
  {
    keywords: ['开篇', '开局', '楔子', '初登场', '穿越', '重生', '觉醒'],
    skillPatterns: ['opening', '开篇', '黄金三章'],
    skillTriggers: ['开篇', '开局', '黄金三章'],
  },
  {
    keywords: ['战斗', '打斗', '交手', '对决', '厮杀', '追杀', '围攻', '比武', '突围'],
    skillPatterns: ['combat', 'battle', 'fight', '战斗', '打斗', '动作戏'],
    skillTriggers: ['战斗', '打斗', '动作戏'],
  },
  {
    keywords: ['打脸', '逆袭', '反击', '碾压', '翻盘', '复仇', '掉马', '扬名'],
    skillPatterns: ['payoff', '爽点', '打脸', '逆袭'],
    skillTriggers: ['爽点', '打脸', '逆袭'],
  },
  {
    keywords: ['告白', '心动', '暧昧', '重逢', '诀别', '分手', '和解', '吃醋'],
    skillPatterns: ['romance', 'emotion', '感情', '情感', '言情'],
    skillTriggers: ['感情线', '情感', '情绪'],
  },
  {
    keywords: ['悬念', '线索', '谜团', '调查', '失踪', '命案', '疑点', '伏笔'],
    skillPatterns: ['suspense', 'mystery', 'foreshadow', '悬疑', '悬念', '伏笔'],
    skillTriggers: ['悬念', '伏笔', '钩子'],
  },
  {
    keywords: ['反转', '真相', '揭穿', '揭露', '背叛', '识破'],
    skillPatterns: ['twist', 'reversal', '反转'],
    skillTriggers: ['反转', '揭秘'],
  },
  {
    keywords: ['谈判', '对峙', '争吵', '审问', '试探', '质问', '说服'],
    skillPatterns: ['dialogue', '对话', '对白', '台词'],
    skillTriggers: ['对话', '对白', '台词'],
  },
  {
    keywords: ['阴谋', '布局', '算计', '陷害', '夺权', '朝堂', '商战'],
    skillPatterns: ['intrigue', 'villain', '权谋', '智斗', '反派'],
    skillTriggers: ['权谋', '智斗', '反派'],
  },
  {
    keywords: ['突破', '晋级', '修炼', '闭关', '传承', '秘境'],
    skillPatterns: ['progression', '升级', '力量体系', '金手指'],
    skillTriggers: ['升级', '金手指'],
  },
  {
    keywords: ['高潮', '决战', '结局', '终章', '尾声'],
    skillPatterns: ['climax', 'finale', '高潮', '结局', '收尾'],
    skillTriggers: ['高潮', '结局', '收尾'],
  },
  {
    keywords: ['日常', '过渡', '休整', '赶路', '铺垫'],
    skillPatterns: ['pacing', '节奏', '日常', '过渡'],
    skillTriggers: ['节奏', '日常', '过渡'],
  },
]

export function matchNarrativeFunction(text: string): { patterns: string[]; triggers: string[] } {
  const lowered = text.toLowerCase()
  const found = NARRATIVE_FUNCTION_MAP.filter(({ keywords }) => keywords.some((word) => lowered.includes(word)))
  return {
    patterns: [...new Set(found.flatMap((entry) => entry.skillPatterns))],
    triggers: [...new Set(found.flatMap((entry) => entry.skillTriggers ?? []))],
  }
}
