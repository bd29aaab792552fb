// A rule of our own for the linter, see `.oxlintrc.json`: how pages write. The files that may do otherwise are named there.
const words =
  'A form writes and takes off through `saveRows` (data/known.ts; of a row with a status `amendRow`): it sends only what was changed, writes again ' +
  'what had no answer, and tells the second of two people. What stamps, creates or hands on is an act: name its file in .oxlintrc.json.'

/**
 * `from('rn_visits').update(…)`, `table().delete()`: a list that lives on the page is asked to delete something.
 * @param {{ callee: any, arguments: unknown[] }} call
 */
function isWrite({ callee, arguments: given }) {
  if (callee.type !== 'MemberExpression') return false
  const { name } = callee.property
  return name === 'delete'
    ? !given.length
    : ['update', 'upsert'].includes(name) && callee.object.type === 'CallExpression'
}

export default {
  meta: { name: 'fieldhand' },
  rules: {
    'one-way': {
      /** @param {{ report: (found: object) => void }} context */
      create: context => ({
        /** @param {any} node */
        CallExpression(node) {
          if (isWrite(node)) context.report({ node: node.callee.property, message: words })
        },
      }),
    },
  },
}
