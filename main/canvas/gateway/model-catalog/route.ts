import { getErrorMessage } from '@shared/logging/error-message'
import { writeJson } from '../answers'
import type { GatewayExchange } from '../exchange'
import { projectManagedModelCatalog } from './projection'

/** The models that the canvas may offer. */
export async function answerModelCatalog({ gateway, url, response }: GatewayExchange): Promise<void> {
  const { getManagedModelCatalog, onDiagnostic } = gateway.options
  onDiagnostic(`[DEBUG] 收到模型目录请求: ${url.pathname}`)
  onDiagnostic('[DEBUG] 开始获取云端模型目录...')
  try {
    const catalog = await getManagedModelCatalog()
    const [images, videos] = [catalog.image?.length ?? 0, catalog.video?.length ?? 0]
    onDiagnostic(`[DEBUG] 云端模型目录获取成功，图片模型数: ${images}, 视频模型数: ${videos}`)
    const projected = projectManagedModelCatalog(catalog)
    onDiagnostic('[DEBUG] 模型目录投影完成，返回给前端')
    writeJson(response, 200, projected)
  } catch (error) {
    onDiagnostic(`[ERROR] 模型目录获取失败: ${getErrorMessage(error)}`)
    writeJson(response, 503, {
      success: false,
      error: 'CANVAS_MANAGED_MODEL_CATALOG_UNAVAILABLE',
      message: '当前无法读取 TANSY 云端模型目录。',
      retryable: true,
    })
  }
}
