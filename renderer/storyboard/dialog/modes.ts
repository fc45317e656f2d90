import type { ConfigMode, SplitMode } from './skills'

export const SPLIT_MODES: { value: SplitMode; label: string }[] = [
  { value: 'automatic-storyboard', label: '自动分镜' },
  { value: 'skill-split', label: '其他拆分稿' },
  { value: 'review-then-fine', label: '先审后拆' },
  { value: 'full-screenplay', label: '剧本全流程' },
]

const NOT_FOR_CANVAS = '这种稿子不能注入画布，要在画布里逐段做视频，请用自动分镜。'

export const MODE_NOTES: Record<ConfigMode, string> = {
  'automatic-storyboard': '按导演配方，把一集拆成定时长的视频段。',
  'skill-split': `按所选技能自己的格式拆分：精细分镜、工业镜头表或氛围分镜。${NOT_FOR_CANVAS}`,
  'review-then-fine': `剧本医生和台词专家先看本集，你读完报告后决定是否继续，再生成精细分镜。正文不会改动。${NOT_FOR_CANVAS}`,
  'full-screenplay': `从本集素材建立项目档案、写出候选剧本，经剧本医生和台词专家审阅、由你确认后，生成精细分镜。正文不会改动。${NOT_FOR_CANVAS}`,
  director: '把文学剧本改成能直接开拍的导演剧本。转化时本集暂不能编辑。',
}
