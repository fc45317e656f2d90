import type { AiTaskHandler } from '@shared/ai/handler'
import { cardInspirationHandler } from './actions/card-inspiration'
import { creativeProposalHandler } from './actions/creative-proposal'
import { diagnosticConversionHandler } from './actions/diagnostic-conversion'
import { filmabilityChannelHandler } from './episode/filmability'
import { languageChannelHandler } from './episode/language'
import { storyChannelHandler } from './episode/story'
import { episodeReviewHandler } from './episode/whole-episode'
import { rangeReviewHandlers } from './range/handlers'
import { shortDramaAuditHandler } from './short-drama-audit'
import { shortDramaRepairHandler } from './short-drama-repair'

export const reviewHandlers: AiTaskHandler[] = [
  shortDramaAuditHandler,
  shortDramaRepairHandler,
  episodeReviewHandler,
  storyChannelHandler,
  languageChannelHandler,
  filmabilityChannelHandler,
  ...rangeReviewHandlers,
  cardInspirationHandler,
  diagnosticConversionHandler,
  creativeProposalHandler,
]
