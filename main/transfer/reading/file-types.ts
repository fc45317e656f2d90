export const TEXT_FILE_TYPES = ['txt', 'md', 'docx', 'epub'] as const
export type TextFileType = (typeof TEXT_FILE_TYPES)[number]
