import { selectWorks } from '@shared/knowledge/main-style-choices'
import type { WizardValues } from '@shared/opening/types'
import { type DescribedOption, PROJECT_GENRE_OPTIONS } from '@shared/projects/options'
import type { DramaMode, NovelLength, ProjectKind } from '@shared/projects/types'
import { DRAMA_PLATFORMS, dramaModeOfPlatform } from '@shared/short-drama/drama-mode'

type GenerationMode = 'collaborative' | 'quick' | 'off'

/** What the AI is told about a short drama. A novel's form holds it too, untouched. */
interface DramaSettings {
  dramaAudience: string
  dramaTone: string
  dramaEnding: string
  dramaEpisodeCount: string
  dramaPlatform: string
  dramaEpisodeDuration: string
  dramaProductionScale: string
  dramaMode: DramaMode
  dramaLanguage: string
}

export interface WizardForm extends DramaSettings {
  title: string
  projectKind: ProjectKind
  novelLength: NovelLength
  selectedGenreKey: string
  customGenre: string
  premise: string
  primaryStyleReferenceWorkId: string
  beatReferenceWorkIds: string[]
  generationMode: GenerationMode
}

export const DRAMA_MODE_OPTIONS: readonly DescribedOption<DramaMode>[] = [
  { value: 'domestic', label: '国内短剧', description: '面向国内平台与观众。' },
  { value: 'overseas', label: '海外短剧', description: '面向海外平台与观众，剧本默认用中文写。' },
]

export type DramaSpec =
  'dramaAudience' | 'dramaTone' | 'dramaEnding' | 'dramaPlatform' | 'dramaEpisodeDuration' | 'dramaProductionScale'

/** Of the author's short drama, what to choose or to type. */
export const DRAMA_SPECS: readonly { key: DramaSpec; label: string; options: string[] }[] = [
  { key: 'dramaAudience', label: '受众', options: ['女频', '男频', '全年龄', '中老年'] },
  { key: 'dramaTone', label: '基调', options: ['爽燃', '甜宠', '虐恋', '悬疑', '喜剧', '温情', '暗黑'] },
  { key: 'dramaEnding', label: '结局', options: ['大团圆', '反转', '开放式', '悲剧', '留续集'] },
  {
    key: 'dramaPlatform',
    label: '平台',
    options: ['红果', '抖音', '快手', '微信小程序', 'ReelShort', 'DramaBox'],
  },
  { key: 'dramaEpisodeDuration', label: '单集时长', options: ['1分钟以内', '1-2分钟', '2-3分钟', '3-5分钟'] },
  {
    key: 'dramaProductionScale',
    label: '制作约束',
    options: ['低成本室内', '常规实景', '古装棚拍', '精品制作', 'AI 漫剧'],
  },
]

/** A minute of a script has about 500 characters. The usual target is that of 1-2分钟. */
const WORDS_OF_DURATION: Record<string, string | undefined> = {
  '1分钟以内': '600',
  '2-3分钟': '1500',
  '3-5分钟': '1800',
}

/** The ways to open a work. `outlook` tells what the next action leads to. */
export const GENERATION_MODES: readonly (DescribedOption<GenerationMode> & { outlook: string })[] = [
  {
    value: 'collaborative',
    label: '人机协同开书',
    description: '分阶段起草。每一段你看过、改过、确认过，才会进入项目。',
    outlook: '将进入人机协同开书流程。',
  },
  {
    value: 'quick',
    label: '快速自动开书',
    description: '一次写完设定、人物与前期大纲，进入项目后再改。',
    outlook: '将一次性生成完整开书资料。',
  },
  {
    value: 'off',
    label: '空白项目',
    description: '只建好骨架与首章，不使用 AI。',
    outlook: '将创建项目骨架与首章草稿。',
  },
]

export function createWizardForm(): WizardForm {
  return {
    title: '',
    projectKind: 'novel',
    novelLength: 'long',
    dramaAudience: '女频',
    dramaTone: '爽燃',
    dramaEnding: '大团圆',
    dramaEpisodeCount: '60',
    dramaPlatform: '红果',
    dramaEpisodeDuration: '1-2分钟',
    dramaProductionScale: '低成本室内',
    dramaMode: 'domestic',
    dramaLanguage: 'zh-CN',
    selectedGenreKey: '',
    customGenre: '',
    premise: '',
    primaryStyleReferenceWorkId: '',
    beatReferenceWorkIds: [],
    generationMode: 'collaborative',
  }
}

/** The platform goes along, unless the author has named one of his own. */
export function chooseMarket(form: WizardForm, dramaMode: DramaMode): void {
  const market = dramaModeOfPlatform(form.dramaPlatform) ?? dramaMode
  if (market !== dramaMode) form.dramaPlatform = DRAMA_PLATFORMS[dramaMode][0]
  form.dramaMode = dramaMode
}

export function resolveGenre({ selectedGenreKey, customGenre }: WizardForm): string {
  const option = PROJECT_GENRE_OPTIONS.find(({ key }) => key === selectedGenreKey)
  return option && !option.isCustom ? option.label : customGenre
}

/** What the author has chosen himself. The project has a field of its own for the platform. */
export function isChosenSpec(form: WizardForm, key: DramaSpec): boolean {
  return key !== 'dramaPlatform' && form[key].trim() !== '' && form[key] !== createWizardForm()[key]
}

export function describeChosenSpecs(form: WizardForm): string {
  const chosen = DRAMA_SPECS.filter(({ key }) => isChosenSpec(form, key))
  return form.projectKind === 'short-drama'
    ? chosen.map(({ key, label }) => `${label}：${form[key].trim()}`).join('\n')
    : ''
}

export function buildWizardValues(form: WizardForm): WizardValues {
  const { title, projectKind, premise, dramaMode, dramaLanguage, primaryStyleReferenceWorkId: mainStyleId } = form
  const isDrama = projectKind === 'short-drama'
  return {
    title,
    genre: resolveGenre(form),
    projectKind,
    novelLength: isDrama ? 'short' : form.novelLength,
    premise,
    shouldGenerate: form.generationMode !== 'off',
    ...(isDrama && {
      dramaMode,
      dramaLanguage,
      dramaEpisodeCount: form.dramaEpisodeCount,
      dramaWordTarget: WORDS_OF_DURATION[form.dramaEpisodeDuration],
      targetPlatform: form.dramaPlatform,
    }),
    selectedReferenceWorkIds: selectWorks(mainStyleId, form.beatReferenceWorkIds),
  }
}
