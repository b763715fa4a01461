import type { RefusedFiles, SortedExport, SortedExports } from "../../../../../shared/imports/recognition.ts";
import type { NextStep } from "../../../../../shared/imports/refusal.ts";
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
  /** Why its import could not be started. It may be so no more once the row is another. */
  readonly failure?: string | undefined;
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
export const openSeveralOf = (kind: string, exports: readonly (readonly string[])[]): void =>
  openSeveral({
    exports: exports.map((paths) => ({
      paths,
      name: nameOfPath(paths[0]!),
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
    rows: draft.rows.map((each) => (isSame(each, row) ? { ...each, failure: undefined, ...change } : each)),
  }));

/** For what is not wanted, or on its way. */
export const removeRow = (row: SeveralRow): void =>
  severalStore.set((draft) => {
    const rows = draft.rows.filter((each) => !isSame(each, row));
    return rows.length > 0 ? { rows, refused: listRefused(draft) } : NOTHING;
  });

/** Does in the list what helps after a refusal. False for what has to be done elsewhere. */
export function takeStepInRow(row: SeveralRow, step: NextStep): boolean {
  if (step.type === "take-folder") {
    const { rows } = severalStore.value;
    const isThere = rows.some((each) => each.kind === row.kind && keyOf(each) === step.path);
    if (isThere) removeRow(row);
    else changeRow(row, { paths: [step.path], name: nameOfPath(step.path) });
    return true;
  }
  if (step.type !== "take-kind" || step.paths.length === 0) return false;
  const { kind } = step;
  changeRow(row, { kind, kinds: [kind], possibleKinds: [{ kind, leftOutCount: 0 }], target: undefined });
  return true;
}

/** The same for what no row brings. */
export function takeStepOfRefused({ nextStep }: RefusedFiles): boolean {
  if (nextStep.type !== "take-kind") return false;
  const row = severalStore.value.rows.find((each) => keyOf(each) === nextStep.paths.join("\n"));
  if (!row) return false;
  changeRow(row, { kind: nextStep.kind, target: undefined });
  return true;
}

/** What no row brings. One of another kind may bring it after all. */
export const listRefused = ({ rows, refused }: SeveralDraft): readonly RefusedFiles[] =>
  refused.filter(
    ({ nextStep }) =>
      nextStep.type !== "take-kind" ||
      !rows.some((row) => row.kind === nextStep.kind && keyOf(row) === nextStep.paths.join("\n")),
  );

/** What none of the rows of a folder or an archive brings. The last of them that is imported tells it. */
export function listLeftBehind(row: SeveralRow): readonly RefusedFiles[] {
  const { rows } = severalStore.value;
  return listRefused(severalStore.value).filter(({ place }) => {
    const liesThere = ({ paths: [path = ""] }: SeveralRow) =>
      place !== undefined && path.startsWith(place) && /^(?:$|[\\/])/.test(path.slice(place.length));
    return liesThere(row) && rows.filter(liesThere).length === 1;
  });
}

/** The same archive can hold several kinds of records. */
const isSame = (one: SeveralRow, other: SeveralRow): boolean =>
  keyOf(one) === keyOf(other) && one.kinds.join() === other.kinds.join();
