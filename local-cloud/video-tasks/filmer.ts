import type { UpstreamOptions } from '../writing/upstream-options'
import { createModelFilmer } from './model-filmer'
import { createSampleFilmer } from './sample-video'
import type { Filmer, ReadReference } from './task'

export const createFilmer = (upstream: UpstreamOptions | undefined, readReference: ReadReference): Filmer =>
  upstream ? createModelFilmer(upstream, readReference) : createSampleFilmer(readReference)
