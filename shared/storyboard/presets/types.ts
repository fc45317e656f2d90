import type { StoryboardGenreId, StoryboardModuleId, StoryboardOptions } from '../types'

type Chosen<Field extends keyof StoryboardOptions> = Required<Pick<StoryboardOptions, Field>>

/** A named set of choices: built in, the author's own, or what the dialog shows just now. */
export interface DirectorPreset
  extends Chosen<'style' | 'wildCameraLevel' | 'emotionImpactLevel' | 'aspectRatio' | 'audioPolicy'> {
  id: string
  label: string
  genre: StoryboardGenreId
  /** Absent: "auto". */
  productionMedium?: StoryboardOptions['productionMedium']
  /** Absent: that of the genre's recipe. */
  shotPacing?: StoryboardOptions['shotPacing']
  modules: readonly StoryboardModuleId[]
  legacyModuleAliases?: readonly string[]
}

/** What suits a genre whatever the style, the medium and the framing are. */
export interface GenreDefaultRecipe extends Chosen<'wildCameraLevel' | 'emotionImpactLevel' | 'shotPacing'> {
  genre: StoryboardGenreId
  modules: StoryboardModuleId[]
  /** Absent: the author's choice stays. */
  audioPolicy?: StoryboardOptions['audioPolicy']
  summary: string
}
