import { useQuery } from "@tanstack/react-query";
import { type RefObject, useEffect, useRef, useState } from "react";
import { findPosition, keepPosition } from "../../bridge/kept-positions.ts";
import { Store } from "../../bridge/store.ts";
import { writeLog } from "../../bridge/write-log.ts";
import { QueryFamily } from "../../queries/query-family.ts";
import { useVault } from "../../queries/vault-context.ts";
import type { RowId } from "./paged-rows.ts";
import type { RowTree } from "./row-tree.ts";
import { LIST_START, type RowPlace } from "./row-window.ts";
import { type KeptRow, NO_ROW } from "./use-active-row.ts";
import { useRowChanges } from "./use-row-changes.ts";

type AnyRow = { readonly _id: RowId };

/** A list as it was left, for whoever comes back to it. */
interface ListState<Row extends AnyRow> {
  /** Names the list: what it shows, in which order. */
  readonly key: string;
  readonly tree: RowTree<Row>;
  /** When the vault's content was read. */
  readonly readAt: number;
  /** By how many rows those in sight have moved down, since the list is shown. */
  readonly moved: number;
  readonly place: Store<RowPlace>;
  /** The row that the keyboard acts on. */
  readonly active: RefObject<KeptRow>;
  /** Of the cell that the keyboard acts on. */
  readonly column: RefObject<number>;
}

/** What stood at the upper edge of a list. None for its beginning. */
type KeptPlace = { readonly path: readonly RowId[]; readonly hidden: number } | null;

export interface ShownList<Row extends AnyRow> extends ListState<Row> {
  /** What was asked for last isn't here yet: the earlier list is still shown. */
  readonly isStale: boolean;
}

/** The looks of an earlier list, if the next one keeps people waiting. */
export const STALE = "opacity-60 transition-opacity delay-200";

const KEPT_LISTS = 12;
const ROWS_AT_ONCE = 40;

const leftLists = new Map<string, ListState<AnyRow>>();

/**
 * The list of this key. It is read again when the vault's content changes: what is in sight stays where it is, and is
 * exchanged at once when all of it has come.
 */
export function useRowTree<Row extends AnyRow>(name: string, open: () => RowTree<Row>): ShownList<Row> {
  const { id: vaultId } = useVault();
  const key = `${vaultId} ${name}`;
  const contentReadAt = useContentTime(vaultId);
  const [shown, setShown] = useState(() => recall<Row>(key) ?? start(key, open(), contentReadAt));
  const wantedKey = useRef(key);
  const isReading = useRef(false);
  wantedKey.current = key;

  // biome-ignore lint/correctness/useExhaustiveDependencies: the key stands for what is opened
  useEffect(() => {
    const isSame = shown.key === key;
    if ((isSame && shown.readAt === contentReadAt) || (isSame && isReading.current)) return;
    const left = isSame ? undefined : recall<Row>(key);
    if (left) return setShown(left);
    isReading.current = true;
    const next = open();
    void readAnew(next, shown, isSame).then((moved) => {
      isReading.current = false;
      if (wantedKey.current !== key) return;
      if (!isSame) return setShown(start(key, next, contentReadAt));
      const isFailed = next.error !== undefined;
      if (isFailed) writeLog("warn", "A list could not be read again", { error: next.error });
      const tree = isFailed ? shown.tree : next;
      setShown({ ...shown, tree, readAt: contentReadAt, moved: shown.moved + moved });
    });
  }, [key, contentReadAt, shown]);

  useEffect(() => {
    const { place } = shown;
    if (place.value !== LIST_START) return;
    void findKeptPlace(shown).then((kept) => {
      if (!kept || place.value !== LIST_START) return;
      setShown((list) => (list.place === place ? { ...list, place: new Store(kept) } : list));
    });
  }, [shown]);

  useEffect(() => remember(shown), [shown]);
  useEffect(() => shown.place.subscribe(() => keepPlace(shown)), [shown]);
  useRowChanges(shown.tree, shapeOf);
  return { ...shown, isStale: shown.key !== key };
}

/** Rows that merely come redraw themselves. */
const shapeOf = <Row extends AnyRow>({ count, total, error }: RowTree<Row>): string =>
  `${count} ${total} ${error === undefined}`;

/** Prepares the list that takes the place of the one that is shown. Answers by how many rows what is in sight moves. */
async function readAnew<Row extends AnyRow>(
  next: RowTree<Row>,
  { tree, place }: ListState<Row>,
  isSame: boolean,
): Promise<number> {
  tree.pause(true);
  try {
    const { index } = place.value;
    const path = isSame ? tree.pathAt(index) : undefined;
    if (path) await next.openAsIn(tree);
    const indexNow = path ? ((await next.reveal(path)) ?? index) : 0;
    await next.want(indexNow, indexNow + ROWS_AT_ONCE);
    // What is shown may have come, and opened, only meanwhile.
    if (isSame) await next.openAsIn(tree);
    return path ? indexNow - index : 0;
  } finally {
    tree.pause(false);
  }
}

function start<Row extends AnyRow>(key: string, tree: RowTree<Row>, readAt: number): ListState<Row> {
  return {
    key,
    tree,
    readAt,
    moved: 0,
    place: new Store(LIST_START),
    active: { current: NO_ROW },
    column: { current: 0 },
  };
}

function remember<Row extends AnyRow>(list: ListState<Row>): void {
  leftLists.delete(list.key);
  leftLists.set(list.key, list as unknown as ListState<AnyRow>);
  const [oldest] = leftLists.keys();
  if (leftLists.size > KEPT_LISTS) leftLists.delete(oldest!);
}

const recall = <Row extends AnyRow>(key: string) => leftLists.get(key) as ListState<Row> | undefined;

function keepPlace<Row extends AnyRow>({ key, tree, place: { value } }: ListState<Row>): void {
  const path = tree.pathAt(value.index);
  if (value === LIST_START) keepPosition(key, null);
  else if (path) keepPosition(key, { path, hidden: value.hidden } satisfies KeptPlace);
}

/** Where the list was left before a restart. */
async function findKeptPlace<Row extends AnyRow>({
  key,
  tree,
}: ListState<Row>): Promise<RowPlace | undefined> {
  const kept = findPosition<KeptPlace>(key);
  const index = kept ? await tree.reveal(kept.path) : undefined;
  return kept && index !== undefined ? { index, hidden: kept.hidden } : undefined;
}

/** Changes whenever the vault's content does. */
function useContentTime(vaultId: string): number {
  return useQuery({
    queryKey: [QueryFamily.CONTENT, vaultId, "changed"],
    queryFn: () => Date.now(),
    initialData: 0,
    staleTime: Number.POSITIVE_INFINITY,
    gcTime: Number.POSITIVE_INFINITY,
  }).data;
}
