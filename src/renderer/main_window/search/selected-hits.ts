import { type KeyboardEvent, useEffect } from "react";
import { latinKey } from "../primitives/latin-key.ts";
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
export function isForResults(event: KeyboardEvent, chosen: number): boolean {
  const isFar = event.ctrlKey || event.metaKey;
  if (!(isFar && latinKey(event).toLowerCase() === "a")) return chosen >= 0 || event.key === "Escape";
  const { selectionStart, selectionEnd, value } = event.currentTarget as HTMLInputElement;
  return selectionStart === 0 && selectionEnd === value.length;
}
