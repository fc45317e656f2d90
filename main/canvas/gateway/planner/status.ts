import { MANAGED_CODEX_RESPONSES_MODEL_ID } from '@main/ai/model/visual-lines'
import { findCodexRuntimeArtifact } from '@main/coding-agent/runtime-artifacts'
import { getErrorMessage } from '@shared/logging/error-message'
import { pickFields } from '@shared/values'
import { writeJson } from '../answers'
import type { GatewayExchange } from '../exchange'
import { MAX_PLAN_IMAGES } from './plan-request'

/** Whether the canvas can have plans made, and by which models. */
export async function answerPlannerStatus({ gateway, response }: GatewayExchange): Promise<void> {
  const { visionModels, onDiagnostic } = gateway.options
  const unavailable = (reason: string) => writeJson(response, 200, { success: true, available: false, reason })
  if (!findCodexRuntimeArtifact(process.platform, process.arch)) {
    return unavailable('当前系统暂不支持受控 Codex Runtime。')
  }
  try {
    const models = pickFields(await visionModels.listManagedCodexVisionModels(), 'id', 'label')
    const preferred = models.find(({ id }) => id === MANAGED_CODEX_RESPONSES_MODEL_ID) ?? models[0]
    if (!preferred) throw new Error('当前云端账号没有可用的 Codex 视觉模型')
    const defaultModelId = preferred.id
    writeJson(response, 200, { success: true, available: true, models, defaultModelId, maxImages: MAX_PLAN_IMAGES })
  } catch (error) {
    onDiagnostic(`managed codex status: ${getErrorMessage(error)}`)
    unavailable('当前云端账号没有可用的 Codex 视觉模型。')
  }
}
