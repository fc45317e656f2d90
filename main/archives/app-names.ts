import { LEGACY_APP_DATA_DIR_NAME, PREVIOUS_APP_DATA_DIR_NAME } from '@main/app/user-data'
import { EXPORTING_APP } from '@shared/archives/types'
import { isOneOf } from '@shared/values'

/** Whether the `app` of a file names this program or an earlier version of it. */
export const isOwnAppName = (app: unknown): boolean =>
  isOneOf(app, [EXPORTING_APP, PREVIOUS_APP_DATA_DIR_NAME, LEGACY_APP_DATA_DIR_NAME])
