import type { Desktop } from '@desktop/types'
import type { HostChannels } from '@main/channels/types'
import { CHARACTER_TEMPLATE_DATA } from '@shared/characters/templates'
import { asRecord } from '@shared/values'
import type { ImageWorker } from './worker/client'

export type TemplateDesktop = Pick<Desktop, 'dialogs' | 'windows'>

function findTemplateImage(request: unknown) {
  const { templateId, imageIndex = 0 } = asRecord(request)
  const template = CHARACTER_TEMPLATE_DATA.find(({ id }) => id === templateId)
  if (!template) throw new Error('角色模板不存在，请重新打开模板库')
  const image = template.images.find((_, index) => index === imageIndex)
  if (!image) throw new Error('角色展示图不存在，请重新选择')
  const number = template.images.length > 1 ? `-${Number(imageIndex) + 1}` : ''
  return { fileName: image.fileName, proposedName: `${template.name.replace(/[\\/:*?"<>|]/g, '_')}${number}.webp` }
}

export function registerTemplateChannels(channels: HostChannels, desktop: TemplateDesktop, worker: ImageWorker): void {
  channels.handle('downloadCharacterTemplateImage', async (request) => {
    const { fileName, proposedName } = findTemplateImage(request)
    const destination = await desktop.dialogs.saveFile({
      title: '保存角色模板图片',
      defaultPath: proposedName,
      filters: [{ name: 'WebP 图片', extensions: ['webp'] }],
    })
    if (!destination) return { success: false, cancelled: true }
    await worker.saveTemplateImage(fileName, destination)
    return { success: true }
  })

  channels.handle('copyCharacterTemplateImage', async (request, { windowId }) => {
    const png = await worker.templateImageAsPng(findTemplateImage(request).fileName)
    try {
      const window = desktop.windows().find(({ id }) => id === windowId)
      if (!window) throw new Error('The window has closed')
      await window.copyImage(png)
    } catch (cause) {
      throw new Error('图片无法复制，请重试', { cause })
    }
    return { success: true }
  })
}
