/*
 * Turns the parameters of the route into an arrangement and applies it to a list of sources. Any
 * parameters are accepted, with defaults for what is absent or unknown. Filtering comes before
 * sorting, and the given list stays as it was.
 */
import type { UiDatastore } from "../../../../shared/data-grid/ui-datastore.ts";
import { compareNames } from "../formats/compare-names.ts";
import { kindOf } from "./datasource-kinds.ts";

/**
 * The type follows from this list, so a name added here doesn't compile until it has a comparison.
 */
export const SOURCE_ORDERS = ["name", "kind", "size", "changed"] as const;
export type SourceOrder = (typeof SOURCE_ORDERS)[number];

/** What the table of sources shows, as its address says it. */
export interface Arrangement {
  readonly text: string;
  /** The name of a datasource, or empty for all. */
  readonly kind: string;
  readonly order: SourceOrder;
  readonly isReversed: boolean;
}

const byName = (one: UiDatastore, other: UiDatastore) => compareNames(one.name, other.name);

/** Each begins with what people look for first: large and recently changed sources. */
const COMPARISONS: Readonly<Record<SourceOrder, (one: UiDatastore, other: UiDatastore) => number>> = {
  name: byName,
  // Equal kinds compare as 0, and the name then decides.
  kind: (one, other) =>
    compareNames(kindOf(one.datasourceName).name, kindOf(other.datasourceName).name) || byName(one, other),
  // Larger first: 900 against 5 blocks gives 5 - 900 = -895, which puts the 900 in front.
  size: (one, other) => other.blockCount - one.blockCount || byName(one, other),
  changed: (one, other) => Number(other.editedTime) - Number(one.editedTime) || byName(one, other),
};

export function readArrangement(params: Readonly<Record<string, string>>): Arrangement {
  const { q = "", kind = "", sort = "" } = params;
  // "-size" is looked up as "size", and the minus is read separately below. An unknown name gives
  // "name".
  const order = SOURCE_ORDERS.find((name) => name === sort.replace(/^-/, "")) ?? "name";
  return { text: q, kind, order, isReversed: sort.startsWith("-") };
}

export function arrangeSources(
  datastores: readonly UiDatastore[],
  { text, kind, order, isReversed }: Arrangement,
): readonly UiDatastore[] {
  // Empty text leaves no words, and then every source matches.
  const words = text.toLowerCase().split(/\s+/).filter(Boolean);
  const arranged = datastores
    .filter(({ datasourceName }) => !kind || datasourceName === kind)
    .filter(({ name, description, datasourceName }) => {
      const searched = `${name} ${description} ${kindOf(datasourceName).name}`.toLowerCase();
      return words.every((word) => searched.includes(word));
    })
    .toSorted(COMPARISONS[order]);
  // The sorted list is already a new one, so it can be reversed in place. Ties turn around as
  // well: sources of equal size then run backwards by name.
  return isReversed ? arranged.reverse() : arranged;
}
