// A rule of our own for the linter: how pages write. An exemption stands above its write, with the reason, and the linter refuses unused ones.
const words =
  'A form writes and takes off through `saveRows` (data/save-rows.ts; of a row with a status `amendRow`): it sends only what was changed, writes again ' +
  'what had no answer, and tells the second of two people. If this write is an act, and no form, say which above it: ' +
  '// oxlint-disable-next-line fieldhand/one-way -- REASON'

/**
 * Whether nobody has typed these values: they are only the row's status, and when something happened.
 * @param {any} values
 */
const isStamp = values =>
  values?.type === 'ObjectExpression' &&
  values.properties.every((/** @type {any} */ { key }) => /^status$|_at$/.test(key?.name))

/**
 * Whether an upsert, with these options, writes only rows that are not there yet.
 * @param {any} how
 */
const isMissingOnly = how =>
  how?.type === 'ObjectExpression' &&
  how.properties.some((/** @type {any} */ { key, value }) => key?.name === 'ignoreDuplicates' && value.value === true)

/**
 * Whether a call writes onto rows that somebody else may have changed: `from('rn_visits').update(…)`, `table().delete()`.
 * @param {{ callee: any, arguments: unknown[] }} call
 */
function isWrite({ callee: { object, property }, arguments: [values, how] }) {
  // `rnOutbox` is on the device.
  if (!['CallExpression', 'Identifier'].includes(object?.type) || object.name === 'rnOutbox') return false
  if (property.name === 'delete') return !values
  return property.name === 'update' ? !isStamp(values) : property.name === 'upsert' && !isMissingOnly(how)
}

export default {
  meta: { name: 'fieldhand' },
  rules: {
    'one-way': {
      /** @param {{ report: (found: object) => void }} context */
      create: context => ({
        /** @param {any} node */
        CallExpression(node) {
          if (isWrite(node)) context.report({ node, message: words })
        },
      }),
    },
  },
}
