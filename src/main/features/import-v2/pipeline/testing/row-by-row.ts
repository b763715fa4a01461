import { isDeepStrictEqual } from "node:util";

/** A block as the temporary database has it. */
export interface PlainBlock {
  readonly id: number;
  readonly source_uid: string;
  readonly content: string;
  readonly mtime: number;
  readonly structure_type: string;
  readonly container: string | null;
  readonly sequence: number;
  readonly is_boundary: number;
  readonly is_entry: number;
  readonly metadata: string;
}

type Differences = Record<string, readonly [type: string, changes: readonly object[]]>;

const COMPARED = [
  "content",
  "mtime",
  "structure_type",
  "container",
  "sequence",
  "is_boundary",
  "is_entry",
  "metadata",
] as const;

export function withoutDuplicates(blocks: readonly PlainBlock[]): PlainBlock[] {
  const kept = new Map<string, PlainBlock>();
  for (const block of blocks) {
    const other = kept.get(block.source_uid);
    if (!other || (other.container !== null && block.container === null)) kept.set(block.source_uid, block);
  }
  return blocks.filter((block) => kept.get(block.source_uid) === block);
}

export function withoutUnknownContainers(blocks: readonly PlainBlock[]): PlainBlock[] {
  const names = new Set<string | null>(blocks.map(({ source_uid }) => source_uid));
  return blocks.map((block) => (names.has(block.container) ? block : { ...block, container: null }));
}

export function differencesOf(stored: readonly PlainBlock[], blocks: readonly PlainBlock[]): Differences {
  const differences: Differences = {};
  for (const { source_uid } of stored) differences[source_uid] = ["deleted", []];
  for (const block of blocks) {
    const old = stored.find(({ source_uid }) => source_uid === block.source_uid);
    const changes = COMPARED.filter((name) => old && !isSame(name, old[name], block[name])).map(
      (property) => ({ property, oldValue: old?.[property], newValue: block[property] }),
    );
    const type = changes.length > 0 ? "modified" : "unchanged";
    differences[block.source_uid] = [old ? type : "added", changes];
  }
  return differences;
}

function isSame(name: keyof PlainBlock, old: unknown, now: unknown): boolean {
  return name === "metadata" ? isDeepStrictEqual(JSON.parse(`${old}`), JSON.parse(`${now}`)) : old === now;
}

/** The id, level and ancestors of each block, in the order in which they find their places. */
export function placesOf(blocks: readonly PlainBlock[]): unknown[][] {
  const paths = new Map<PlainBlock, readonly string[]>();
  let parents = blocks.filter(({ container }) => container === null);
  for (const root of parents) paths.set(root, []);
  while (parents.length > 0) {
    const pathsBelow = new Map(
      parents.map((parent) => [parent.source_uid, [...paths.get(parent)!, parent.source_uid]]),
    );
    parents = blocks.filter(({ container }) => container !== null && pathsBelow.has(container));
    for (const child of parents) paths.set(child, pathsBelow.get(child.container!)!);
  }
  for (const block of blocks) if (!paths.has(block)) paths.set(block, []);
  return [...paths].map(([{ id }, path]) => [id, path.length + 1, path]);
}
