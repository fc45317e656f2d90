// What an author makes of the previewed picture. Each result is a further picture of its scene.
import type { AssetImageList } from '@renderer/assets/images/image-list'
import type { PreviewTask } from '@renderer/assets/images/preview'
import { FOUR_K_LANDSCAPE_IMAGE_SIZE } from '@shared/images/sizes'
import {
  SCENE_FOUR_VIEW_PROMPT,
  SCENE_FULL_REDRAW_PROMPT,
  SCENE_SHOT_UPSCALE_PROMPT,
} from '@shared/scenes/edit-prompts'
import { proxyRefs, ref, watch } from 'vue'

const saved = (success: string) => ({ success, successElsewhere: `${success}到原场景` })

export function useScenePreviewWork({ preview, kit }: AssetImageList) {
  /** Of a nine-grid board, row by row from the top left. */
  const shot = ref(1)
  watch(
    () => preview.image,
    () => (shot.value = 1),
  )

  function start(action: string, taskFor: (sceneName: string) => PreviewTask): void {
    const from = preview.source(action)
    if (from && kit.requireImageLine()) void preview.run(from, taskFor(from.name))
  }

  const upscaleShot = () =>
    start('高清放大', (name) => ({
      work: `shot-${shot.value}`,
      label: `高清放大镜 ${shot.value}`,
      description: `正在为 ${name} 提取镜 ${shot.value} 并高清放大`,
      prompt: SCENE_SHOT_UPSCALE_PROMPT,
      nineGridShotNumber: shot.value,
      ...saved(`镜 ${shot.value} 已高清放大并保存`),
      failure: '场景图片高清放大失败',
      started: `镜 ${shot.value} 高清放大已开始，可继续选择其它镜头`,
    }))

  const redrawWhole = () =>
    start('高清重绘', (name) => ({
      work: 'full-image',
      label: '整张图片高清重绘',
      description: `正在为 ${name} 高清重绘整张场景图片`,
      prompt: SCENE_FULL_REDRAW_PROMPT,
      ...saved('整张图片已高清重绘并保存'),
      failure: '整张图片高清重绘失败',
      started: '整张图片高清重绘已开始，可继续处理其它图片',
    }))

  const makeFourViews = () =>
    start('生成四面图', (name) => ({
      work: 'four-view',
      label: '生成四面图',
      description: `正在为 ${name} 生成四方向空间视图`,
      prompt: SCENE_FOUR_VIEW_PROMPT,
      size: FOUR_K_LANDSCAPE_IMAGE_SIZE,
      storeAs: 'four-views',
      ...saved('四面图已切分为 a/b/c/d 并保存'),
      failure: '四面图生成失败',
      started: '四面图生成已开始，可继续处理其它图片',
    }))

  return proxyRefs({ preview, shot, upscaleShot, redrawWhole, makeFourViews })
}
