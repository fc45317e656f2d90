import type { Host } from '@main/app/host'
import type { LifecycleSteps } from '@main/app/lifecycle'
import type { VqDesktopCapabilities } from '@shared/external-jobs/desktop-bridge'
import { refusePlanAPages } from './channels'
import type { ExternalJobsOptions, RunningExternalJobs } from './running'

/** Lends this machine to the web edition. Without a web origin nothing is looked for, and nothing loaded. */
export function startExternalJobs(options: Omit<ExternalJobsOptions, 'webOrigin'> & Pick<Host, 'webOrigin'>) {
  const { webOrigin, channels } = options
  let running: RunningExternalJobs | undefined

  async function prepare(): Promise<void> {
    if (!webOrigin) return
    const { runExternalJobs } = await import('./running')
    running = await runExternalJobs({ ...options, webOrigin })
  }

  if (!webOrigin) refusePlanAPages(channels)
  const steps: LifecycleSteps = {
    // The window on the web origin is told at its start what this machine can do.
    prepare,
    start: () => running?.resume(),
    abort: () => void running?.dispose(),
    save: () => running?.dispose(),
  }
  return { steps, getCapabilities: (): VqDesktopCapabilities | undefined => running?.capabilities }
}
