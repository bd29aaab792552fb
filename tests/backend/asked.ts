// What the pages' code asks the backend: every request that it builds, read out of the code with the compiler's help.
import { join, relative } from 'node:path'
import {
  isArrayLiteralExpression,
  isArrowFunction,
  isAsExpression,
  isAwaitExpression,
  isBlock,
  isCallExpression,
  isConditionalExpression,
  isIdentifier,
  isNonNullExpression,
  isObjectLiteralExpression,
  isParenthesizedExpression,
  isPropertyAccessExpression,
  isPropertyAssignment,
  isReturnStatement,
  isSatisfiesExpression,
  isShorthandPropertyAssignment,
  isTemplateExpression,
  isVariableDeclaration,
  SyntaxKind,
  type ArrowFunction,
  type CallExpression,
  type Expression,
  type Identifier,
  type Node,
  type PropertyAccessExpression,
  type SourceFile,
} from 'typescript/ast'
import { isFunctionLike } from 'typescript/ast/is'
import { API, SymbolFlags, type Checker, type Type, type TypeReference } from 'typescript/sync'

/** Stands where the code only says what kind of value there will be. */
export const anything = '\u0000'

export interface Step {
  method: string
  args: unknown[]
}
export interface Asked {
  /** The file and line of the request's last step. */
  at: string
  steps: Step[]
}

const root = join(import.meta.dirname, '../..')
type MethodCall = CallExpression & { expression: PropertyAccessExpression }
const isMethodCall = (node: Node): node is MethodCall =>
  isCallExpression(node) && isPropertyAccessExpression(node.expression)

/** These methods write rows whose type comes from the tables, so only the columns matter. */
const writes = ['insert', 'update', 'upsert']

/** All ways to take one entry from each of the lists. */
const combined = <T>(lists: T[][]): T[][] =>
  lists.reduce<T[][]>((made, list) => made.flatMap(begun => list.map(one => [...begun, one])), [[]])

const bare = (node: Expression): Expression =>
  isParenthesizedExpression(node) ||
  isNonNullExpression(node) ||
  isAsExpression(node) ||
  isAwaitExpression(node) ||
  isSatisfiesExpression(node)
    ? bare(node.expression)
    : node

function reader(checker: Checker) {
  const types = new Map<Node, Type>()
  const typeOf = (node: Node) => types.get(node) ?? checker.getTypeAtLocation(node)
  const eachOf = (type: Type): readonly Type[] =>
    type.isUnionType() || type.isIntersectionType() ? type.getTypes() : [type]
  const builder = (type: Type) => eachOf(type).find(one => /^Postgrest\w*Builder$/.test(one.getSymbol()?.name ?? ''))
  const isClient = (type: Type) => type.getSymbol()?.name === 'SupabaseClient'

  const literals = (node: Expression): unknown[] =>
    // A value of the type `Json` could also be true or false, and no page sends these.
    checker.typeToString(typeOf(node)) === 'Json'
      ? [anything]
      : [...new Set(eachOf(typeOf(node)).map(type => (type.isLiteralType() ? type.value : anything)))]

  /** The values that an argument can have. */
  function values(given: Expression): unknown[] {
    const node = bare(given)
    if (node.kind === SyntaxKind.NullKeyword) return [null]
    if (isObjectLiteralExpression(node)) {
      const members = node.properties.map(member =>
        isPropertyAssignment(member)
          ? values(member.initializer).map(value => [member.name.getText(), value])
          : isShorthandPropertyAssignment(member)
            ? values(member.name as Identifier).map(value => [member.name.getText(), value])
            : [[]],
      )
      // Properties that are spread into the object are left out.
      return combined(members).map(pairs => Object.fromEntries(pairs.filter(({ length }) => length)))
    }
    if (isArrayLiteralExpression(node)) return combined(node.elements.map(values))
    if (isTemplateExpression(node)) {
      const parts = node.templateSpans.map(span =>
        values(span.expression).map(value => String(value) + span.literal.text),
      )
      return combined(parts).map(tails => node.head.text + tails.join(''))
    }
    const told = literals(node)
    // Code that handles several tables alike casts the table's name to one of them (`as`). That one stands for all.
    return told.includes(anything) && isAsExpression(given) ? literals(given) : told
  }

  /** The columns of the row, or of the rows, that are written. */
  function columnsOf(row: Expression): string[] {
    const type = typeOf(row)
    const one = checker.isArrayLikeType(type) ? checker.getTypeArguments(type as TypeReference)[0]! : type
    return checker.getPropertiesOfType(one).map(({ name }) => name)
  }

  /** The value that a name was declared with; undefined if it has none. */
  function meaning(name: Expression): Expression | undefined {
    if (!isIdentifier(name)) return undefined
    const named = checker.getSymbolAtLocation(name)
    const symbol = named && named.flags & SymbolFlags.Alias ? checker.getAliasedSymbol(named) : named
    const declared = symbol?.valueDeclaration?.resolve()
    return declared && isVariableDeclaration(declared) ? declared.initializer : undefined
  }

  /** The requests that an expression stands for: several, where it chooses between them. */
  function requests(given: Expression): Step[][] {
    const node = bare(given)
    if (isConditionalExpression(node)) return [node.whenTrue, node.whenFalse].flatMap(requests)
    if (isMethodCall(node)) {
      const { expression: from, name } = node.expression
      const type = typeOf(from)
      if (isClient(type) || builder(type)) {
        const before = isClient(type) ? [[]] : requests(from)
        const args = combined(
          node.arguments.map((one, i) => (i === 0 && writes.includes(name.text) ? [columnsOf(one)] : values(one))),
        )
        return before.flatMap(steps => args.map(args => [...steps, { method: name.text, args }]))
      }
    }
    const told = isCallExpression(node) ? meaning(node.expression) : meaning(node)
    if (told && isCallExpression(node) && isArrowFunction(told)) return answered(told)
    if (told && isIdentifier(node) && builder(typeOf(told))) return requests(told)
    const type = builder(typeOf(node))
    const names = type
      ? checker.getTypeArguments(type as TypeReference).map(one => (one.isLiteralType() ? one.value : null))
      : []
    return [[{ method: 'from', args: [names.find(name => name !== null)] }]]
  }

  /** The requests that a function can answer with. */
  function answered({ body }: ArrowFunction): Step[][] {
    if (!isBlock(body)) return requests(body)
    const found: Step[][] = []
    const look = (node: Node) => {
      if (isReturnStatement(node) && node.expression) found.push(...requests(node.expression))
      else if (!isFunctionLike(node)) node.forEachChild(look)
    }
    look(body)
    return found
  }

  /** The requests of `rnFetchAll`, which reads page by page. Besides their own order they are ordered by `keys`. */
  function inPages({ arguments: [make, keys] }: CallExpression): Step[][] {
    const told = isIdentifier(make!) ? meaning(make) : make
    const read = told && isArrowFunction(told) ? answered(told) : [[{ method: 'from', args: [anything] }]]
    const orders = keys ? values(keys) : ['id']
    return read.flatMap(steps =>
      orders.map(order => [...steps, ...[order].flat().map(key => ({ method: 'order', args: [key] }))]),
    )
  }

  function read(node: Node): Step[][] {
    if (isCallExpression(node) && isIdentifier(node.expression) && node.expression.text === 'rnFetchAll')
      return inPages(node)
    if (!isMethodCall(node) || node.expression.name.text === 'then') return []
    const type = typeOf(node.expression.expression)
    return builder(type) || (isClient(type) && ['from', 'rpc'].includes(node.expression.name.text))
      ? requests(node)
      : []
  }

  return (file: SourceFile): { node: Node; steps: Step[] }[] => {
    const receivers: Node[] = []
    const gather = (node: Node) => {
      if (isMethodCall(node)) receivers.push(node.expression.expression)
      node.forEachChild(gather)
    }
    gather(file)
    // Asks for the types of all nodes at once, because each question to the compiler takes time.
    checker.getTypeAtLocation(receivers).forEach((type, i) => types.set(receivers[i]!, type))

    const found: { node: Node; steps: Step[] }[] = []
    const visit = (node: Node) => {
      const requests = read(node)
      found.push(...requests.map(steps => ({ node, steps })))
      // The steps of a request are no requests by themselves, so only their arguments are searched.
      for (; requests.length && isMethodCall(node); node = node.expression.expression) node.arguments.forEach(visit)
      node.forEachChild(visit)
    }
    visit(file)
    return found
  }
}

export function asked(): Asked[] {
  const api = new API({ cwd: root })
  try {
    const { program, checker } = api.createSnapshot({ openProjects: [join(root, 'tsconfig.json')] }).getProjects()[0]!
    const read = reader(checker)
    return program.getSourceFileNames().flatMap(name => {
      const path = relative(root, name)
      if (!path.startsWith('public/')) return []
      const file = program.getSourceFile(name)!
      return read(file).map(({ node, steps }) => ({
        at: `${path}:${file.getLineAndCharacterOfPosition(node.end).line + 1}`,
        steps,
      }))
    })
  } finally {
    api.close()
  }
}
