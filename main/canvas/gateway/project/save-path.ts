import { errorMessage } from '@shared/values'
import { writeJson } from '../answers'
import type { GatewayExchange } from '../exchange'

const MAX_REQUEST_BYTES = 4096

/** Asks the author where a download should go. The answer is null when the dialog was cancelled. */
export async function selectSavePath({ gateway, body, response }: GatewayExchange): Promise<void> {
  try {
    const filePath = await gateway.options.selectDownloadSavePath(await body.json(MAX_REQUEST_BYTES))
    writeJson(response, 200, { filePath: filePath ?? null })
  } catch (error) {
    writeJson(response, 400, { error: errorMessage(error, '保存位置选择失败') })
  }
}
