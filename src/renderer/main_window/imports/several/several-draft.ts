import type { SortedExport, SortedExports } from "../../../../../shared/imports/recognition.ts";
import { Store } from "../../bridge/store.ts";
import { goTo } from "../../routing/route.ts";
import { nameOfPath } from "../recognise-export.ts";

/** One of several exports that were chosen together, and what is to become of it. */
export interface SeveralRow extends SortedExport {
  /** None while nobody has said which of several it is. */
  readonly kind: string | undefined;
  /** None while the suggested name will do. */
  readonly sourceName?: string;
  /** The GUID of the source to update, or null for a new one. None while the suggestion will do, or nobody has decided. */
  readonly target?: string | null | undefined;
  /** Whether each of its files becomes a source. */
  readonly isPerFile: boolean;
}

export interface SeveralDraft {
  readonly rows: readonly SeveralRow[];
  readonly refused: SortedExports["refused"];
}

const NOTHING: SeveralDraft = { rows: [], refused: [] };

/** It stays until the imports have started, wherever one looks meanwhile. */
export const severalStore = new Store<SeveralDraft>(NOTHING);

export function openSeveral({ exports, refused }: Pick<SortedExports, "exports" | "refused">): void {
  const rows = exports.map((each) => ({
    ...each,
    kind: each.kinds.length === 1 && !each.isGuess ? each.kinds[0] : undefined,
    isPerFile: false,
  }));
  severalStore.set({ rows, refused });
  goTo("/imports/new", { several: "yes" });
}

/** For what was chosen as exports of one kind. */
export const openSeveralOf = (kind: string, paths: readonly string[]): void =>
  openSeveral({
    exports: paths.map((path) => ({
      paths: [path],
      name: nameOfPath(path),
      isGuess: false,
      kinds: [kind],
      possibleKinds: [{ kind, leftOutCount: 0 }],
    })),
    refused: [],
  });

export const keyOf = ({ paths }: Pick<SeveralRow, "paths">): string => paths.join("\n");

export const changeRow = (row: SeveralRow, change: Partial<SeveralRow>): void =>
  severalStore.set((draft) => ({
    ...draft,
    rows: draft.rows.map((each) => (isSame(each, row) ? { ...each, ...change } : each)),
  }));

/** For what is not wanted, or on its way. */
export const removeRow = (row: SeveralRow): void =>
  severalStore.set((draft) => ({ ...draft, rows: draft.rows.filter((each) => !isSame(each, row)) }));

/** The same archive can hold several kinds of records. */
const isSame = (one: SeveralRow, other: SeveralRow): boolean =>
  keyOf(one) === keyOf(other) && one.kinds.join() === other.kinds.join();
