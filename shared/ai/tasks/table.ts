// What each kind of task is told and what it answers. Pages and handlers take their types from here.
// A subject keeps its rows in a file beside this one, and joins with one line.

import type { AiTaskKind } from '../task-kinds'
import type { AdaptationTasks } from './adaptation'
import type { BootstrapTasks } from './bootstrap'
import type { CharacterTasks } from './characters'
import type { HostField } from './common'
import type { ExtractionTasks } from './extraction'
import type { FusionTasks } from './fusion'
import type { GlobalAssistantTasks } from './global-assistant'
import type { MarketTasks } from './market'
import type { OpeningTasks } from './opening'
import type { OutlineTasks } from './outline'
import type { ReferenceTasks } from './reference'
import type { ReviewTasks } from './review'
import type { SceneTasks } from './scenes'
import type { ScreenplayTasks } from './screenplay'
import type { StoryTasks } from './story'
import type { StoryboardTasks } from './storyboard'
import type { WritingTasks } from './writing'

// biome-ignore format: one subject a line
type AiTaskTable =
  & AdaptationTasks
  & BootstrapTasks
  & CharacterTasks
  & ExtractionTasks
  & FusionTasks
  & GlobalAssistantTasks
  & MarketTasks
  & OpeningTasks
  & OutlineTasks
  & ReferenceTasks
  & ReviewTasks
  & SceneTasks
  & ScreenplayTasks
  & StoryboardTasks
  & StoryTasks
  & WritingTasks

/** Every kind has a row. */
export type TypedTaskKind = AiTaskKind

/** What a page sends. A builder that stands apart from its request names this type, or its spelling goes unchecked. */
export type AiContextOf<Kind extends AiTaskKind> = AiTaskTable[Kind]['context']

/** Of no kind in particular, it is just some object. */
export type AiResultOf<Kind extends AiTaskKind> = AiTaskKind extends Kind ? object : AiTaskTable[Kind]['result']

/** The fields of all the kinds that are named. */
export type AiContextField<Kind extends AiTaskKind> =
  HostField | (Kind extends AiTaskKind ? keyof AiContextOf<Kind> : never)
