import type { UiDatastore } from "../../../../../shared/data-grid/ui-datastore.ts";
import type { Recognition } from "../../../../../shared/imports/recognition.ts";
import type { Refusal } from "../../../../../shared/imports/refusal.ts";
import { type FoundExport, nameOfSource, nameWithoutEnding } from "../recognise-export.ts";
import { nameFiles, suggestName } from "../suggest-name.ts";
import { type PlacedRow, placeRows } from "./place-rows.ts";
import type { SeveralRow } from "./several-draft.ts";

/** What would come of a row if all imports began now. */
export interface RowPlan extends Omit<PlacedRow, "targetGuid"> {
  /** How many exports lie there. The latest is imported. */
  readonly exportCount: number;
  readonly obstacle: Refusal | undefined;
  /** The source to update. None for a new one. */
  readonly target: UiDatastore | undefined;
  /** Whether a person has to say where it goes. To guess would double records, or mix them. */
  readonly isOpen: boolean;
  readonly name: string;
  readonly isNameTaken: boolean;
  /** Those of the new sources when each file makes one. */
  readonly perFileNames: readonly string[] | undefined;
  readonly isReady: boolean;
}

export function planRows(
  rows: readonly SeveralRow[],
  recognitions: readonly (Recognition<FoundExport> | undefined)[],
  datastores: readonly UiDatastore[],
): readonly RowPlan[] {
  const taken = datastores.map(({ name }) => ({ name }));
  // Of several exports of one account, the latest has most.
  const latest = recognitions.map((recognition) => recognition?.exports[0]);
  const placed = placeRows(rows, latest, datastores);
  const plans = placed.map(({ targetGuid, ...place }, index): RowPlan => {
    const { row, found, updatable, isJoining } = place;
    const { exports = [], obstacle } = recognitions[index] ?? {};
    const target = updatable.find(({ guid }) => guid === targetGuid);
    const isOpen = found !== undefined && !target && targetGuid !== null;
    const perFileNames = row.isPerFile ? nameFiles(found?.files, taken) : undefined;
    const name = target?.name ?? row.sourceName ?? suggestName(suggest(place, placed), taken);
    const isNamed = !target && !isJoining;
    const isNameTaken = isNamed && !perFileNames && suggestName(name.trim(), taken) !== name.trim();
    if (isNamed) taken.push(...(perFileNames ?? [name.trim()]).map((given) => ({ name: given })));
    return {
      ...place,
      obstacle,
      target,
      isOpen,
      name,
      isNameTaken,
      perFileNames,
      exportCount: exports.length,
      isReady:
        found !== undefined &&
        !isOpen &&
        (perFileNames !== undefined || (name.trim() !== "" && !isNameTaken)),
    };
  });
  return plans.map((plan) => {
    const companion = plan.isJoining && plans.find(({ row }) => row === plan.companion);
    // Whichever succeeds first makes the source.
    return companion ? { ...plan, name: companion.name, isReady: companion.isReady } : plan;
  });
}

/** As if it was imported by itself, unless others would be called the same. */
function suggest(
  { row, importer, found }: Omit<PlacedRow, "targetGuid">,
  placed: readonly PlacedRow[],
): string {
  const others = placed.filter((other) => other.row !== row && !other.isJoining).map((other) => other.row);
  // Of an archive with records of several kinds, its name tells less than the kind.
  const isOfSame = others.some(({ paths }) => paths[0] === row.paths[0]);
  if (importer && isOfSame && !found?.folderContents) return importer.name;
  const isAlone = others.every(({ kind }) => kind !== row.kind);
  return isAlone && importer ? nameOfSource(found, importer) : nameWithoutEnding(row.name);
}
