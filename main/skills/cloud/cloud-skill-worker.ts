import { serveWorker } from '@main/support/workers'
import { createGate } from '@shared/async/gate'
import { type CloudSkillOperations, cloudSkillOperations } from './operations'

// One at a time: a load must not meet a folder in the middle of its swap.
const gate = createGate(1)

serveWorker<CloudSkillOperations>({
  install: (request) => gate.run(() => cloudSkillOperations.install(request)),
  load: (request) => gate.run(() => cloudSkillOperations.load(request)),
})
