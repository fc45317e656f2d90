import { trimmedText, type UnknownRecord } from '../values'

/** What the text of a job is called. The title of the job itself says what is done with it. */
export const bookTitleOf = ({ sourceTitle, projectTitle }: UnknownRecord): string =>
  trimmedText(sourceTitle) || trimmedText(projectTitle)
