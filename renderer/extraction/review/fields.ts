/** Gives what `v-model:value` would for one field of a row, which is replaced rather than changed. */
export function rowFields<Row>(row: () => Row, edit: (fields: Partial<Row>) => void) {
  return <Field extends keyof Row>(field: Field) => ({
    value: row()[field],
    'onUpdate:value': (value: Row[Field]) => {
      const fields: Partial<Row> = {}
      fields[field] = value
      edit(fields)
    },
  })
}

export const confidenceText = ({ confidence }: { confidence: number }) => `置信度 ${Math.round(confidence * 100)}%`
