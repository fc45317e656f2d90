/** Far more than any record has. What goes much deeper ends every program that walks through it. */
const MOST_LEVELS = 200

export const isTooDeep = (value: unknown, levels = MOST_LEVELS): boolean =>
  typeof value === 'object' &&
  value !== null &&
  (levels === 0 || Object.values(value).some((member) => isTooDeep(member, levels - 1)))
