import type { VisualStyleReferenceRole, VisualStyleRenderMode } from '@shared/visual-style/types'

export const ROLE_LABELS: Readonly<Record<VisualStyleReferenceRole, string>> = {
  shared: '共享',
  character: '人物',
  scene: '场景',
  prop: '道具',
}

export const RENDER_MODE_LABELS: Readonly<Record<VisualStyleRenderMode, string>> = {
  'stylized-3d': '动画',
  'live-action': '真人实拍',
}

export const NO_PROJECT = '当前没有可用项目'
