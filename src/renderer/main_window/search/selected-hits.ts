import { type KeyboardEvent, useEffect } from "react";
import type { Selection } from "../primitives/selection.ts";
import { selectableRows, useSelection } from "../primitives/use-selection.ts";
import type { Hit } from "./hits.ts";
import { type ResultRow, subjectOf } from "./result-rows.ts";

/** A row with a find, which can be selected with others. */
interface SelectableHit {
  readonly _id: string;
  readonly hit: Hit;
}

export type SelectedHits = Selection<SelectableHit>;

/** Another search begins with none. */
export function useSelectedHits(search: string, rows: readonly ResultRow[]): SelectedHits {
  const selected = useSelection(
    selectableRows(
      rows.map((row) => (row.kind === "hit" ? { _id: row.id, hit: subjectOf(row) } : undefined)),
    ),
  );
  // biome-ignore lint/correctness/useExhaustiveDependencies: it stands for what was selected in its results
  useEffect(() => selected.clear, [selected, search]);
  return selected;
}

/** The field hears all keys. Those that select text select results once that can't be meant. */
export function isForResults({ key, currentTarget, ...keys }: KeyboardEvent, chosen: number): boolean {
  const isFar = keys.ctrlKey || keys.metaKey;
  if (!(isFar && key.toLowerCase() === "a")) return chosen >= 0 || key === "Escape";
  const { selectionStart, selectionEnd, value } = currentTarget as HTMLInputElement;
  return selectionStart === 0 && selectionEnd === value.length;
}
