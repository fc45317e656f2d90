import { errorMessage } from '@shared/values'
import { planAutomaticAssets } from './plan'
import type { AssetAutoPlanReply, AssetAutoPlanRequest } from './plan-request'

function answer(request: AssetAutoPlanRequest): AssetAutoPlanReply {
  try {
    return { plan: planAutomaticAssets(request) }
  } catch (error) {
    return { error: errorMessage(error) }
  }
}

self.onmessage = ({ data }: MessageEvent<AssetAutoPlanRequest>) => self.postMessage(answer(data))
