import type { UiDatastore } from "../../../../../shared/data-grid/ui-datastore.ts";
import type { Recognition } from "../../../../../shared/imports/recognition.ts";
import { nameFiles } from "../files-mode.tsx";
import { findImporter, type Importer } from "../importers.ts";
import { suggestName } from "../new-source-fields.tsx";
import { type FoundExport, nameOfSource, nameWithoutEnding } from "../recognise-export.ts";
import { findUpdatable } from "../service-datasets.ts";
import type { SeveralRow } from "./several-draft.ts";

/** What would come of a row if all imports began now. */
export interface RowPlan {
  readonly row: SeveralRow;
  readonly importer: Importer | undefined;
  readonly found: FoundExport | undefined;
  readonly obstacle: string | undefined;
  /** The sources that it could bring up to date. */
  readonly updatable: readonly UiDatastore[];
  /** The source to update. None for a new one. */
  readonly target: UiDatastore | undefined;
  readonly name: string;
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
  const takeName = (wanted: string): string => {
    const name = suggestName(wanted, taken);
    taken.push({ name });
    return name;
  };
  return rows.map((row, index) => {
    const importer = findImporter(row.kind);
    const { exports = [], obstacle } = recognitions[index] ?? {};
    // Of several exports of one account, the latest has most.
    const [found] = exports;
    const updatable = importer ? findUpdatable(importer, datastores) : [];
    const ofSamePath = updatable.find(({ sourceUri }) => sourceUri !== null && sourceUri === found?.path);
    const suggested = found?.isProven && !found.files ? ofSamePath?.guid : undefined;
    const targetGuid = row.isPerFile ? null : row.target === undefined ? suggested : row.target;
    const target = updatable.find(({ guid }) => guid === targetGuid);
    const perFileNames = row.isPerFile ? nameFiles(found?.files, taken) : undefined;
    taken.push(...(perFileNames ?? []).map((fileName) => ({ name: fileName })));
    const isAlone = rows.every((other) => other === row || other.kind !== row.kind);
    const wanted = isAlone && importer ? nameOfSource(found, importer) : nameWithoutEnding(row.name);
    const name = target?.name ?? row.sourceName ?? (perFileNames ? "" : takeName(wanted));
    return {
      ...{ row, importer, found, obstacle, updatable, target, name, perFileNames },
      isReady: found !== undefined && (perFileNames !== undefined || name.trim() !== ""),
    };
  });
}
