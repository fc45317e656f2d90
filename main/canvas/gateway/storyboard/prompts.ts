import type { CharacterLooks, StoryboardCharacter, StoryboardReference, StoryboardScene } from './readers'

/**
 * The values describe what belongs in each place and are no defaults. steps.ts reads the reply
 * against this same object, and normalizeTidewrenScripts looks for these scene keys, so a renamed
 * key has to change there too.
 */
export const SCENES_FORM = {
  styleAnchor: '全部分镜共用的画风、质感与色调',
  characterDNA: { 角色: '固定不变的年龄、脸型、发型、服装与随身物' },
  scenes: [
    {
      sceneNumber: 1,
      description: '画面里看得见的人物、动作与环境',
      cameraAngle: '景别与机位',
      cameraMovement: '运镜',
      lighting: '光源、方向与明暗',
      mood: '情绪',
    },
  ],
}

/** The pictures go along in the same order. Their addresses would tell a model nothing, and may be signed. */
const referenceLines = (references: readonly StoryboardReference[]) =>
  references.map(({ name, category }, index) => `- 图片${index + 1}：${name}（${category}）`)

/**
 * Without lines the heading goes as well, so no prompt announces an empty list.
 */
const underHeading = (heading: string, lines: readonly string[]) => (lines.length ? [heading, ...lines] : [])

function characterLines(characters: readonly StoryboardCharacter[], unknownLooks: string, nobody: string): string[] {
  if (!characters.length) return [nobody]
  return characters.map(({ name, description }) => `- @${name}: ${description || unknownLooks}`)
}

/**
 * The answer is taken as running text and not parsed, hence the closing demand for the story
 * alone.
 */
export function buildTidewrenBrainstormPrompt(
  genre: string,
  characters: readonly StoryboardCharacter[],
  references: readonly StoryboardReference[],
): string {
  return [
    '你是专业的视觉故事策划师。',
    `类型偏好：${genre}`,
    '角色：',
    ...characterLines(characters, '请根据故事需要补充视觉特征', '- 可以按故事需要创建原创角色'),
    ...underHeading('参考素材：', referenceLines(references)),
    '创作一个适合分镜生成的中文故事梗概，3 至 5 句，包含明确的开端、发展、高潮和结尾。',
    '突出可以被画面表现的动作、环境与情绪。已命名角色必须使用 @角色名。',
    '只输出故事正文，不添加标题或解释。',
  ].join('\n')
}

export function buildTidewrenOptimizePrompt(story: string, characterNames: readonly string[]): string {
  return [
    '你是专业的分镜编剧。请重写并优化下面的故事，使其适合 AI 分镜与画面生成。',
    `原始故事：${story}`,
    `指定角色：${characterNames.map((name) => `@${name}`).join('、') || '无指定角色'}`,
    '保留核心叙事、角色与关键事件；增强动作、环境、光线、情绪和视觉转折。',
    '语言简洁、电影化，控制在 500 个汉字以内。指定角色出现时必须使用 @角色名。',
    '只输出优化后的故事正文，不添加解释。',
  ].join('\n')
}

/**
 * The count has to be the one the reply is later read with, since normalizeTidewrenScripts refuses
 * a reply with more or fewer scenes.
 */
export function buildTidewrenScriptsPrompt(
  story: string,
  characters: readonly StoryboardCharacter[],
  references: readonly StoryboardReference[],
  sceneCount: number,
): string {
  return [
    '你是专业的电影分镜师与摄影指导。',
    `故事：${story}`,
    '角色：',
    ...characterLines(characters, '保持外观一致', '- 没有预设角色'),
    ...underHeading('参考素材：', referenceLines(references)),
    `生成恰好 ${sceneCount} 个连续分镜，形成开端、发展、高潮和结尾。`,
    '每个分镜必须包含 sceneNumber、description、cameraAngle、cameraMovement、lighting、mood。',
    '已命名角色在 description 中使用 @角色名；动作、环境、光线和情绪必须可被画面直接表现。',
    `只返回 JSON：${JSON.stringify(SCENES_FORM)}。`,
  ].join('\n')
}

interface StoryboardSheet {
  /**
   * Their number is the number of panels asked for, and sceneNumber is the label of each.
   */
  scenes: readonly StoryboardScene[]
  /**
   * Keyed by bare names; the @ is added when the lines are built.
   */
  characterDNA: CharacterLooks
  /**
   * It fills a fixed "Art style:" line, so the caller replaces an empty one beforehand.
   */
  styleAnchor: string
  /** Columns by rows, such as "3x2". */
  layout: string
  /**
   * Their order has to match the pictures sent with the prompt, because the text refers to them by
   * number.
   */
  references: readonly StoryboardReference[]
}

/**
 * The grid may have more places than panels: five scenes in "3x2" ask for 5 equal panels in a grid
 * of 6.
 */
export function buildTidewrenCompositePrompt(sheet: StoryboardSheet): string {
  const { scenes, characterDNA, styleAnchor, layout, references } = sheet
  const looks = Object.entries(characterDNA).map(([name, description]) => `- @${name}: ${description}`)
  return [
    `Create one professional cinematic storyboard sheet in a strict ${layout} grid with ${scenes.length} equal-size panels.`,
    'Draw clear borders and a high-contrast scene number in the top-left of every panel.',
    'Keep character identity, clothing, environment, art style and color grading consistent across all panels.',
    `Art style: ${styleAnchor}`,
    ...underHeading('Character consistency:', looks),
    ...underHeading('Reference bindings:', referenceLines(references)),
    'Panel instructions:',
    ...scenes.map(
      ({ sceneNumber, description, cameraAngle, cameraMovement, lighting, mood }) =>
        `Panel ${sceneNumber}: ${description} Camera: ${cameraAngle}; Movement: ${cameraMovement}; Lighting: ${lighting}; Mood: ${mood}.`,
    ),
    'Return a single image only.',
  ].join('\n')
}
