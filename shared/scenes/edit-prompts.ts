// Instructions that make a new picture from a stored one.
import { SCENE_CLEAN_PLATE_RULE } from '@shared/visual-style/asset-prompts/surfaces'
import { joinLines, labelled } from '@shared/visual-style/prompt-text'
import type { SceneLocationRecord } from './types'

/**
 * Asks for one shot without cell text, unlike the full redraw below, which keeps every cell,
 * divider and label of a board.
 */
export const SCENE_SHOT_UPSCALE_PROMPT =
  '保持当前单镜头的构图、主体、空间关系、风格和细节一致，消除画格文字并高清放大；禁止输出拼图、九宫格、边框或分隔线。'

export const SCENE_FULL_REDRAW_PROMPT = joinLines([
  '对整张输入图片做高清重绘：完整保留全部内容、构图、主体、空间关系、风格、光影与色彩，只提升清晰度、材质纹理和细节。',
  '不裁切，不选取局部，不改变机位，不添加无关元素。',
  '输入图片由多个画格组成时，保留每一个画格及其排列、分隔线和已有标注，不合并、不拆分、不重新排列。',
])

/** The host cuts the answer in four along the dark lines. */
export const SCENE_FOUR_VIEW_PROMPT = joinLines([
  '以输入图片中的场景为唯一依据，生成同一空间的四面图：一张16:9横版的2×2四宫格，四格等大，由正中一条竖向和一条横向的纯黑色细分隔线隔开，分隔线笔直并贯穿整个画面，没有外框。',
  '机位立在空间中央的人眼高度，焦段不变，每格转向90度：左上是原图所朝的正面，右上是右侧，左下是背面，右下是左侧。每格都是一幅完整的16:9画面，相邻方向的墙角、门窗与陈设能够彼此衔接。',
  '原图可见的结构、陈设、材质、色彩、时间与画风保持不变，光源在空间中的位置固定，受光面随视向变化；原图看不到的方向按同一时代与用途合理延续，不新增醒目的物件，不用镜像或重复的画面充数。',
  '不出现人物、文字、编号、箭头或水印。',
])

/**
 * The stored description may contradict the instruction, say a sunlit yard that is to be shown at
 * night. Its label therefore limits it to identifying the space and gives the target state
 * precedence.
 */
export function buildSceneStateVariantPrompt(
  source: Pick<SceneLocationRecord, 'name' | 'description'>,
  instruction: string,
): string {
  // The text calls the source "第一张图片", so a request with several pictures has to send the scene's
  // own one first.
  return joinLines([
    `第一张图片是场景“${source.name.trim()}”的现有状态。请修改这张图片，画出同一个空间在目标状态下的样子。`,
    labelled('目标状态', instruction),
    labelled('场景说明（只用于认清空间，与目标状态冲突时以目标状态为准）', source.description),
    '机位、构图、透视、建筑结构、门窗与固定陈设的位置、材质体系和画风保持不变，让人一眼认出是同一个地方；原图由多个画格组成时保留全部画格与分隔线，每一格同步变化。',
    '只改变目标状态要求的时间、天气、季节、光线、布置或损毁，并画出它必然带来的结果，例如入夜后已有的灯具亮起、雨中地面湿润反光；不加入无关的新元素。',
    SCENE_CLEAN_PLATE_RULE,
  ])
}
