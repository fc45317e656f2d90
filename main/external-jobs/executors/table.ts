import { join } from 'node:path'
import type { VqCanvasPaths } from '@main/canvas/component/layout'
import type { PlanACollectorTable, PlanAExecutorTable } from '../types'
import { createComfyUiExecutor } from './comfyui'
import { createFfmpegExecutor, type FfmpegExecutorOptions } from './ffmpeg'
import { createJimengExecutor, type JimengExecutorOptions } from './jimeng'
import { createLibTvExecutor } from './libtv'

interface ExecutorTableOptions
  extends Pick<JimengExecutorOptions, 'getSidecarManager'>,
    Pick<FfmpegExecutorOptions, 'versionTimeoutMs'> {
  canvas: VqCanvasPaths
  env: NodeJS.ProcessEnv
  /** For the files that executors make or fetch. */
  outputsFolder: string
}

/** Looks once for what this machine can run. Only a studio that shows the web edition needs it. */
export async function findPlanAExecutors(
  options: ExecutorTableOptions,
): Promise<{ executors: PlanAExecutorTable; collectors: PlanACollectorTable }> {
  const jimeng = createJimengExecutor({ ...options, canvasOutputRoot: join(options.canvas.data, 'outputs') })
  const ffmpeg = createFfmpegExecutor(options)
  const libtv = createLibTvExecutor(options)
  const comfyUi = createComfyUiExecutor(options)
  const [hasFfmpeg, hasLibTv, hasComfyUi] = await Promise.all([
    ffmpeg.hasBundledPlanAFFmpeg(),
    libtv.hasInstalledPlanALibTv(),
    comfyUi.probePlanAComfyUi(),
  ])
  const executors = {
    jimeng_local: jimeng.runPlanAJimengLocal,
    ...(hasFfmpeg && { ffmpeg_local: ffmpeg.runPlanAFFmpeg }),
    ...(hasLibTv && { libtv_cli: libtv.runPlanALibTv }),
    ...(hasComfyUi && { comfyui_local: comfyUi.runPlanAComfyUi }),
  }
  const collectors = {
    jimeng_local: jimeng.collectPlanAJimengLocal,
    ...(hasLibTv && { libtv_cli: libtv.collectPlanALibTv }),
  }
  return { executors, collectors }
}
