/*
 * Chooses between a model's filmer, where an upstream is set, and the sample one, and checks what
 * a task already has on order before handing it over.
 */
import { REMEDY } from '@shared/ai/remedy'
import type { UpstreamOptions } from '../writing/upstream-options'
import { createModelFilmer, originOf } from './model-filmer'
import { createSampleFilmer } from './sample-video'
import { AwaitsSettings, type Filmer, type ReadReference } from './task'

export function createFilmer(upstream: UpstreamOptions | undefined, readReference: ReadReference): Filmer {
  const filmer = upstream ? createModelFilmer(upstream, readReference) : createSampleFilmer(readReference)
  const origin = upstream && originOf(upstream)

  return {
    ...filmer,
    /** The settings may have changed since the order was placed, and it is paid for where it was. */
    async film(task, keepJob, signal) {
      const { modelJobId, modelOrigin = origin } = task
      // An empty id fails the task outright, since ordering again could pay twice.
      if (modelJobId === '')
        throw new Error(`提交时本地云已停止，不确定是否已接单${REMEDY}请先到视频服务核对，再重新生成`)
      // A job without a recorded origin counts as the present service's. With no upstream, any
      // kept job waits.
      if (modelJobId && (!origin || modelOrigin !== origin)) {
        const place = modelOrigin ? ` ${modelOrigin} ` : '另一个视频服务'
        const advice = '请在 .env 中改回那个服务，再重新启动软件，会继续接收，不会重新生成'
        throw new AwaitsSettings(`这个视频是在${place}下单的，现在的设置取不到它${REMEDY}${advice}`)
      }
      return filmer.film(task, keepJob, signal)
    },
  }
}
