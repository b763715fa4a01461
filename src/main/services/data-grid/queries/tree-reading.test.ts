/*
 * Compares the tree and document queries with plain walks over the same blocks in memory. One
 * random forest is grown when the module loads, and each test writes it to a vault of its own.
 * Every round then draws a request, works out the expected ids by walking, and checks rows, counts
 * and offsets against them. The request goes along as the message, so that a failure shows which
 * one it was.
 */
import { expect, it } from "vitest";
import type { UiSort } from "../../../../../shared/data-grid/ui-records.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { addRow, tempVault } from "../../../database/vault/testing/temp-vault.ts";
import { randomFrom, upTo } from "../../../libs/testing/random-from.ts";
import { findBlockOffsetInDocument, getBoundedSlice, queryDocumentDescendants } from "./document-queries.ts";
import { executeBlocksTreeChildrenUiQuery } from "./tree-children.ts";
import { findBlocksTreeScopePosition } from "./tree-position.ts";

interface Block {
  readonly _id: number;
  readonly container: number | null;
  readonly root_id: number | null;
  readonly datastore: number;
  readonly sequence: number;
  readonly mtime: number;
  readonly content: string;
  readonly is_boundary: number;
  readonly is_entry: number;
}

type Column = "_id" | "datastore" | "sequence" | "mtime";

const BLOCK_COUNT = 200;
const ROUNDS = 200;

const random = randomFrom(7);
/**
 * Runs at load, so `random` and `BLOCK_COUNT` must be set above it.
 */
const blocks = growTrees();
/**
 * The roots stand under null. A block without children has no key, hence the `?? []` wherever this
 * is read.
 */
const childrenOf = Map.groupBy(blocks, ({ container }) => container);

const isListed = (block: Block) => block.is_boundary === 1 && (block.is_entry === 1 || !block.container);
/** Each with what it asks of a block. A text may also stand somewhere below. */
const FILTERS: readonly (readonly [string, string, unknown, (block: Block) => boolean])[] = [
  ["navTreeOnly", "eq", true, isListed],
  ["isEntry", "eq", true, ({ is_entry: isEntry }) => isEntry === 1],
  ["datastoreId", "in", [1], ({ datastore }) => datastore === 1],
  ["content", "contains", "EE", ({ content }) => content.includes("ee")],
  ["content", "startsWith", "木", ({ content }) => content.startsWith("木")],
];

function growTrees(): Block[] {
  const grown: Block[] = [];
  for (const index of upTo(BLOCK_COUNT)) {
    // `undefined` starts a new tree. The first three blocks stay candidates throughout and so
    // gather large families, while random ones add depth. A parent is always an earlier block, so
    // no cycle can arise.
    const parent = random([undefined, ...grown.slice(0, 3), random(grown), random(grown)]);
    // Block n is `blocks[n - 1]`, which the first test relies on. Below root 4, children and
    // grandchildren alike get 4 as their `root_id`, and the datastore is handed down too.
    grown.push({
      _id: index + 1,
      container: parent?._id ?? null,
      root_id: parent ? (parent.root_id ?? parent._id) : null,
      datastore: parent?.datastore ?? random([1, 2]),
      sequence: random([0, 1, 2]),
      mtime: random(upTo(9)),
      is_boundary: random([0, 1, 1]),
      is_entry: random([0, 1]),
      content: random(["tree", "木の葉", "100%"]),
    });
  }
  return grown;
}

function vaultOfTrees(): QueryConnection {
  const vault = tempVault();
  const datasource = addRow(vault, "datasource", {});
  for (const _ of upTo(2)) addRow(vault, "datastore", { datasource });
  const json = { id_path: "[]", annotations_blocks: "", annotations_marks: "" };
  // Parents precede their children in `blocks`, so a container's row is there before any row that
  // names it.
  for (const block of blocks) addRow(vault, "block", { ...block, ...json });
  return vault;
}

function randomSorts(): (UiSort & { readonly field: Column })[] {
  // The empty list stands twice, to give the default order more rounds.
  const fields = random([[], [], ["mtime"], ["sequence", "mtime"], ["_id"]] as const);
  return fields.map((field) => ({ field, direction: random(["asc", "desc"] as const) }));
}

function inOrder(
  some: readonly Block[],
  sorts: ReturnType<typeof randomSorts>,
  ...others: Column[]
): Block[] {
  const own = others.map((field) => ({ field, direction: "asc" }));
  return some.toSorted((one, other) => {
    // The first field in which the two differ decides. Callers end `others` with `_id`, which
    // differs between any two blocks, so one is always found.
    const { field, direction } = [...sorts, ...own].find((sort) => one[sort.field] !== other[sort.field])!;
    // An mtime of 0 goes last in either direction. The two differ here, so at most one is 0: 5
    // against 0 gives -1, 0 against 5 gives 1.
    if (field === "mtime" && !(one.mtime && other.mtime)) return one.mtime ? -1 : 1;
    return direction === "desc" ? other[field] - one[field] : one[field] - other[field];
  });
}

function idsOf(some: readonly { readonly _id: number }[]): number[] {
  return some.map(({ _id }) => _id);
}

it("lists and places the children of blocks as a plain walk does", () => {
  const vault = vaultOfTrees();
  for (const _ of upTo(ROUNDS)) {
    // The same filter may be drawn twice.
    const chosen = upTo(random([0, 1, 2])).map(() => random(FILTERS));
    const texts = chosen.filter(([field]) => field === "content");
    const others = chosen.filter(([field]) => field !== "content");
    const isNavigation = others.some(([field]) => field === "navTreeOnly");
    // Without text filters `every` holds at once. With two, one and the same block must pass both,
    // and the blocks on the way down to it needn't pass the other filters.
    const leadsToText = (block: Block): boolean =>
      texts.every(([, , , passes]) => passes(block)) || (childrenOf.get(block._id) ?? []).some(leadsToText);
    const isInSight = (block: Block) => others.every(([, , , passes]) => passes(block)) && leadsToText(block);
    const sorts = randomSorts();
    const below = (parent: number | null) => {
      // In navigation a parent that isn't listed itself shows no children; the top level is always
      // open.
      const isOpen = !isNavigation || parent === null || isListed(blocks[parent - 1]!);
      const children = isOpen ? (childrenOf.get(parent) ?? []).filter(isInSight) : [];
      return inOrder(children, sorts, "datastore", "sequence", "_id");
    };
    // The set drops a parent drawn twice. Null can only come first, just as the query puts the top
    // level first.
    const parentIds = [...new Set([random([null, 1]), random([2, 3]), random(blocks)._id])];
    const expected = parentIds.flatMap(below);

    const filters = chosen.map(([field, operator, value]) => ({ field, operator, value }));
    const scope = { parentIds, scopeKind: "children" } as const;
    const offset = random([0, 0, 3]);
    const page = executeBlocksTreeChildrenUiQuery(vault, filters, sorts, { limit: 9, offset }, scope);
    const expectedPage = expected.slice(offset, offset + 9);
    const request = JSON.stringify({ filters, sorts, parentIds, offset });
    expect(idsOf(page.rows), request).toEqual(idsOf(expectedPage));
    const openable = page.rows.filter(({ treeHasChildren }) => treeHasChildren);
    // A row counts as a parent only if at least one child is in sight, not merely stored.
    const parents = expectedPage.filter(({ _id }) => (childrenOf.get(_id) ?? []).some(isInSight));
    expect(idsOf(openable), request).toEqual(idsOf(parents));
    // Block 1 keeps the list from being empty and is at times not among the expected ones:
    // `indexOf` then gives -1, as the position does.
    const targetId = random([...idsOf(expected), 1]);
    const position = findBlocksTreeScopePosition(vault, filters, sorts, { ...scope, targetId });
    expect(position.offset, request).toBe(idsOf(expected).indexOf(targetId));
  }
});

it("reads documents as a plain walk does, and finds their blocks there", () => {
  const vault = vaultOfTrees();
  for (const _ of upTo(ROUNDS)) {
    const bounded = random([true, false]);
    // Only bounded reads draw sorts and flattening; the others keep to the order of the tree.
    const [sorts, flatten] = bounded ? [randomSorts(), random([true, false])] : [[], false];
    const maxDepth = random([1, 2, 100]);
    const walk = (block: Block, depth = 0): Block[] => {
      // In a bounded read, a boundary block below the root is listed but not entered. The root is
      // entered even if it is a boundary itself.
      const isOpen = depth < maxDepth && !(bounded && depth > 0 && block.is_boundary);
      const children = isOpen ? (childrenOf.get(block._id) ?? []) : [];
      return [
        block,
        ...inOrder(children, sorts, "sequence", "_id").flatMap((child) => walk(child, depth + 1)),
      ];
    };
    const root = random([...blocks.slice(0, 5), random(blocks)]);
    // Flattened, the root is sorted along with all the others and depth no longer matters.
    const expected = idsOf(flatten ? inOrder(walk(root), sorts, "_id") : walk(root));

    const options = { sorts, flatten, maxDepth, bounded };
    // The larger limit exceeds the number of blocks, so nothing is cut off at the end.
    const range = { offset: random([0, 0, 5]), limit: random([7, 30_000]) };
    const read = bounded ? getBoundedSlice : queryDocumentDescendants;
    const page = read(vault, `${root._id}`, { ...options, ...range });
    const request = JSON.stringify({ root, ...options, ...range });
    const expectedPage = expected.slice(range.offset, range.offset + range.limit);
    // The total counts the whole walk, whatever range was asked for.
    expect([page.totalCount, ...idsOf(page.blocks)], request).toEqual([expected.length, ...expectedPage]);
    const target = random([...expected, 1]);
    const { offset } = findBlockOffsetInDocument(vault, `${root._id}`, `${target}`, options);
    expect(offset, request).toBe(expected.indexOf(target));
  }
});
