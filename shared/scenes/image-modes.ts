import { isMwMidjourneyImageModel } from '@shared/images/models'
import { joinLines } from '@shared/visual-style/prompt-text'

export type SceneImageMode = 'single' | 'nine-grid'

export const SINGLE_SCENE_LAYOUT =
  '输出一张16:9横版的完整场景图，单一画面，不拼图、不分格。取人眼高度、能交代空间全貌的机位，入口、主要表演区与标志性陈设同时可见，前景、中景、后景层次分明，透视自然，垂直线不歪斜。'

/** The description of auto mode lays out its own four views. */
export const FOUR_PANEL_SCENE_LAYOUT =
  '输出一张16:9横版的2×2四宫格场景图，四格等大，按描述依次呈现四个机位；四格是同一时刻的同一空间，结构、陈设、材质与光源方向完全一致，格内不写标题或编号。'

/** The host looks for the white lines at the thirds, and cuts shots out along them. */
export const NINE_GRID_SCENE_LAYOUT = joinLines([
  '九宫格版式（最高优先级）：输出一张16:9横版分镜板，严格3行×3列，共9个等大的16:9画格；2条竖向与2条横向的纯白色分隔线位于画面的三分之一与三分之二处，笔直、等宽、贯穿整个画面，没有外框和标题栏，格内不写编号或文字。',
  '九格是同一时刻的同一空间，只改变机位与景别，从左到右、从上到下依次为：1 入口方向的平视全景；2 从最深处回望入口的反打全景；3 交代布局的高位斜俯；4 左侧中景；5 主要表演区的正面中景；6 右侧中景；7 低机位仰视；8 隔着已有前景的纵深镜头；9 标志性陈设或材质的近景。',
  '门窗、通道与陈设的数量和相对位置，以及材质、天气和光源方向，在九格中完全一致；不得重复同一机位，也不得把一张大图切成九块。',
])

export function validateSceneNineGridModel(imageModel: string | undefined, requireNineGrid: boolean | undefined): void {
  if (requireNineGrid && isMwMidjourneyImageModel(imageModel)) {
    throw new Error('当前 MJ 模型每次返回四张候选图，无法生成九宫格；请改用普通场景图，或更换生图模型')
  }
}

/** Whoever wrote the prompt, a board is asked for in the form that the host will check. */
export function normalizeSceneImageGenerationPrompt(prompt: string, requireNineGrid: boolean | undefined): string {
  const text = prompt.trim()
  return requireNineGrid && !text.includes(NINE_GRID_SCENE_LAYOUT) ? `${text}\n${NINE_GRID_SCENE_LAYOUT}` : text
}
