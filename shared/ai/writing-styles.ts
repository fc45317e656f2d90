import type { ProjectRecord } from '@shared/projects/types'

export interface WritingStylePreset {
  id: string
  label: string
  description: string
  /** The style instruction that the model gets. */
  prompt: string
  accent: string
  accentDark: string
}

type WritingStyleContext = Omit<WritingStylePreset, 'id'> & { presetId: string }

/** The first one stands in for an unknown id, and is every new project's: nobody has chosen it, so it decides nothing. */
export const writingStylePresets: readonly [WritingStylePreset, ...WritingStylePreset[]] = [
  {
    id: 'cinematic-cool',
    label: '随作品而定',
    description: '延续已有章节的笔调；还没有章节时，按题材和设定来写。',
    prompt:
      '文风服从作品本身：已有章节时，延续它们的人称、语气、句式和节奏；还没有章节时，用合乎题材、时代和人物的写法，轻松的故事写得轻松，沉重的故事写得沉重。另有主文风参考时，句式、对白和节奏改照它写。',
    accent: '#5c6675',
    accentDark: '#aeb8c6',
  },
  {
    id: 'restrained-cinema',
    label: '冷峻电影感',
    description: '画面先行，叙述克制，情绪藏在动作和物件里。',
    prompt:
      '像镜头一样叙述：先给可见的动作、光线和声音，再给人物的反应。句子短而准，少用形容词和比喻，不替人物解释情绪。对白留潜台词，能用一个动作回答的就不用一句话。场景在张力最高处切走，不做总结。',
    accent: '#3f6b8a',
    accentDark: '#8db4d0',
  },
  {
    id: 'brisk-payoff',
    label: '快节奏爽文',
    description: '目标明确，冲突来得快，压下去的都要加倍还回来。',
    prompt:
      '开场三段之内进入冲突，主角始终有明确的目标并主动出手。段落短，信息直给，设定随用随讲。压抑要具体而短促，兑现要当场、当众、有旁人的反应作衬。每个场景结束时，主角的处境或筹码必须变了。',
    accent: '#b5482f',
    accentDark: '#ef9a82',
  },
  {
    id: 'tender-romance',
    label: '细腻言情',
    description: '贴着一个人的感受写，让关系在细节里一寸寸挪动。',
    prompt:
      '视角紧贴一位人物，只写此人注意得到的东西。用距离、视线、停顿和没说完的话写心动与别扭，不直接给情绪命名。对白要有来回试探，每场戏让两人的关系近一步或远一步。抒情点到为止，落在具体的小事上。',
    accent: '#a8506e',
    accentDark: '#e6a0b8',
  },
  {
    id: 'classical-elegance',
    label: '古风雅韵',
    description: '白话为骨，文言点睛，礼数与身份自带张力。',
    prompt:
      '以流畅的白话为主，偶用四字句和文言虚词收束节奏，不堆砌辞藻。称谓、礼数、器物和时辰合乎时代与身份，不出现现代口语和概念。写景只取一两样与心境相关的物象。人物说话含蓄，锋芒藏在客气里。',
    accent: '#8a6a2f',
    accentDark: '#d6b878',
  },
  {
    id: 'taut-suspense',
    label: '悬疑压迫',
    description: '限知视角，线索公平，不安从日常的缝隙里渗出来。',
    prompt:
      '严守限知视角，读者只知道视角人物知道的事。先写正常，再写一处不对劲。线索混在具体细节里公平地给出，每解开一个疑问就带出更大的一个。危险逼近时缩短句子，多写声音、触感和时间的流逝，不用“诡异”“恐怖”代替描写。',
    accent: '#4a5a52',
    accentDark: '#9fb8ab',
  },
  {
    id: 'light-comedy',
    label: '轻松诙谐',
    description: '口语化，有反差，笑点从人物性格里长出来。',
    prompt:
      '叙述口语化，节奏轻快，允许视角人物简短地吐槽。笑点来自性格反差、信息差和一本正经的错位，不靠网络烂梗，抖完包袱不解释。人物各有各的说话习惯。玩笑不耽误正事，该动情的地方收起俏皮。',
    accent: '#b8791a',
    accentDark: '#f0c068',
  },
  {
    id: 'everyday-realism',
    label: '烟火写实',
    description: '柴米油盐都有数目，人情世故都有来由。',
    prompt:
      '用平实的语言写具体的生活：钱有数目，活计有工序，饭菜有味道。冲突出自利益、面子和旧账，每个人都有自己的道理。对白贴合年龄、地域和身份，短而有生活气。不拔高，不说教，让日子的变化自己说话。',
    accent: '#5f7a3a',
    accentDark: '#b0cc88',
  },
]

export function resolveWritingStylePreset(presetId: string | undefined): WritingStylePreset {
  return writingStylePresets.find(({ id }) => id === presetId) ?? writingStylePresets[0]
}

/** The project's preset, with the author's own instruction after the preset's. */
export function buildProjectWritingStyleContext(
  project?: Partial<Pick<ProjectRecord, 'writingStylePresetId' | 'writingStylePrompt'>> | null,
): WritingStyleContext {
  const { id, prompt, ...preset } = resolveWritingStylePreset(project?.writingStylePresetId)
  return { presetId: id, ...preset, prompt: [prompt, project?.writingStylePrompt?.trim()].filter(Boolean).join('\n') }
}

/** The preset, which a project has also if nobody has chosen it, apart from what its author asks for. */
export function splitWritingStyle(
  project?: Partial<Pick<ProjectRecord, 'writingStylePresetId' | 'writingStylePrompt'>>,
) {
  const { label, prompt } = resolveWritingStylePreset(project?.writingStylePresetId)
  return { writingStyleLabel: label, writingStylePrompt: prompt, writingWishes: project?.writingStylePrompt?.trim() }
}
