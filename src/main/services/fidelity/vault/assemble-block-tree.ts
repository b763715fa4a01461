import { isRecord, parseRecord } from "../../../../../shared/values.ts";
import type { BlockAnnotation, BlockTree, BlockTreeNode, BlockTreeRow } from "./block-tree.ts";
import type { BlockRow } from "./fidelity-vault-queries.ts";
import { isRootRow } from "./is-root-row.ts";

const NOTHING: readonly never[] = [];

/** Parses only what is asked for, and puts together only what somebody reads. */
class LazyNode implements BlockTreeNode {
  readonly block: BlockTreeRow;
  children: readonly LazyNode[] = NOTHING;
  #metadata: BlockTreeNode["metadata"] | undefined;

  constructor(block: BlockTreeRow) {
    this.block = block;
  }

  get metadata(): BlockTreeNode["metadata"] {
    this.#metadata ??= parseRecord(this.block.metadata) ?? {};
    return this.#metadata;
  }

  get allContent(): string {
    return Array.from(withDescendants(this), ({ block }) => block.content).join("\n");
  }

  get annotationBlocks(): readonly BlockAnnotation[] {
    return parseAnnotations(this.block.annotations_blocks);
  }

  get annotationMarks(): readonly BlockAnnotation[] {
    return parseAnnotations(this.block.annotations_marks);
  }

  get allAnnotationBlocks(): readonly BlockAnnotation[] {
    return Array.from(withDescendants(this)).flatMap((node) => node.annotationBlocks);
  }

  get allAnnotationMarks(): readonly BlockAnnotation[] {
    return Array.from(withDescendants(this)).flatMap((node) => node.annotationMarks);
  }
}

export const toBlockTreeRow = (row: BlockRow): BlockTreeRow => ({
  ...row,
  content: row.content ?? "",
  metadata: row.metadata ?? "",
  annotations_blocks: row.annotations_blocks ?? "",
  annotations_marks: row.annotations_marks ?? "",
});

/** The rows come by sequence, then by id. What lies below a block of another datastore is no root. */
export function assembleBlockTree(rows: Iterable<BlockTreeRow>): BlockTree {
  const all = Array.from(rows, (row) => new LazyNode(row));
  const byId = new Map(all.map((node) => [node.block._id, node]));
  refuseCycles(all, byId);
  const withContainer = all.filter(({ block }) => !isRootRow(block));
  for (const [id, children] of Map.groupBy(withContainer, ({ block }) => block.container!)) {
    const container = byId.get(id);
    if (container) container.children = children.toSorted(bySequence);
  }
  return {
    roots: all.filter(({ block }) => isRootRow(block)),
    all,
    byId,
    bySourceUid: new Map(
      all.filter(({ block }) => block.source_uid).map((node) => [node.block.source_uid!, node]),
    ),
  };
}

/** In reading order. Trees can be deeper than the stack. */
function* withDescendants(top: LazyNode): Generator<LazyNode, void, undefined> {
  const waiting = [top];
  for (let node = waiting.pop(); node; node = waiting.pop()) {
    yield node;
    for (let index = node.children.length - 1; index >= 0; index -= 1) waiting.push(node.children[index]!);
  }
}

function refuseCycles(all: readonly LazyNode[], byId: ReadonlyMap<number, LazyNode>): void {
  const settled = new Set<LazyNode>();
  for (const start of all) {
    const path = new Set<LazyNode>();
    for (let node: LazyNode | undefined = start; node && !settled.has(node); node = containerOf(node, byId)) {
      if (path.has(node)) throw new Error(`Block tree cycle detected at block ${nameCycle(node, path)}`);
      path.add(node);
    }
    for (const node of path) settled.add(node);
  }
}

/** Blocks with a text are easier to find. */
function nameCycle(first: LazyNode, path: ReadonlySet<LazyNode>): number {
  const nodes = [...path];
  const cycle = nodes.slice(nodes.indexOf(first));
  return (cycle.find(({ block }) => block.content !== "") ?? first).block._id;
}

const containerOf = ({ block }: LazyNode, byId: ReadonlyMap<number, LazyNode>): LazyNode | undefined =>
  isRootRow(block) ? undefined : byId.get(block.container!);

const bySequence = ({ block: one }: LazyNode, { block: other }: LazyNode): number =>
  (one.sequence ?? 0) - (other.sequence ?? 0) || one._id - other._id;

function parseAnnotations(json: string): readonly BlockAnnotation[] {
  if (json === "" || json === "[]") return NOTHING;
  try {
    const annotations: unknown = JSON.parse(json);
    return Array.isArray(annotations) ? annotations.filter(isRecord) : NOTHING;
  } catch {
    return NOTHING;
  }
}
