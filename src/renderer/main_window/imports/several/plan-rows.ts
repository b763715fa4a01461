import type { UiDatastore } from "../../../../../shared/data-grid/ui-datastore.ts";
import type { Recognition } from "../../../../../shared/imports/recognition.ts";
import { findImporter, type Importer } from "../importers.ts";
import { findLikelyTarget } from "../likely-target.ts";
import { type FoundExport, nameOfSource, nameWithoutEnding } from "../recognise-export.ts";
import { findUpdatable } from "../service-datasets.ts";
import { nameFiles, suggestName } from "../suggest-name.ts";
import type { SeveralRow } from "./several-draft.ts";

/** What would come of a row if all imports began now. */
export interface RowPlan {
  readonly row: SeveralRow;
  readonly importer: Importer | undefined;
  readonly found: FoundExport | undefined;
  /** How many exports lie there. The latest is imported. */
  readonly exportCount: number;
  readonly obstacle: string | undefined;
  /** The sources that it could bring up to date. */
  readonly updatable: readonly UiDatastore[];
  /** The source to update. None for a new one. */
  readonly target: UiDatastore | undefined;
  /** Whether a person has to say where it goes. To guess would double or remove records. */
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
  return rows.map((row, index) => {
    const importer = findImporter(row.kind);
    const { exports = [], obstacle } = recognitions[index] ?? {};
    // Of several exports of one account, the latest has most.
    const [found] = exports;
    const updatable = importer ? findUpdatable(importer, datastores) : [];
    const targetGuid = row.isPerFile ? null : chooseTarget(row, found, importer, updatable);
    const target = updatable.find(({ guid }) => guid === targetGuid);
    const isOpen = found !== undefined && !target && targetGuid !== null;
    const perFileNames = row.isPerFile ? nameFiles(found?.files, taken) : undefined;
    const free = suggestName(suggest(row, rows, found, importer), taken);
    const name = target?.name ?? row.sourceName ?? free;
    const isNameTaken = !target && !perFileNames && suggestName(name.trim(), taken) !== name.trim();
    if (!target) taken.push(...(perFileNames ?? [name.trim()]).map((given) => ({ name: given })));
    return {
      row,
      importer,
      found,
      obstacle,
      updatable,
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
}

function chooseTarget(
  { target }: SeveralRow,
  found: FoundExport | undefined,
  importer: Importer | undefined,
  updatable: readonly UiDatastore[],
): string | null | undefined {
  if (target !== undefined) return target;
  if (!found || !importer || updatable.length === 0) return null;
  const isAlone = !found.files;
  const ofSamePath = updatable.find(({ sourceUri }) => isAlone && sourceUri === found.path);
  return findLikelyTarget(found, importer, { updatable, ofSamePath });
}

/** As if it was imported by itself, unless others would be called the same. */
function suggest(
  row: SeveralRow,
  rows: readonly SeveralRow[],
  found: FoundExport | undefined,
  importer: Importer | undefined,
): string {
  const others = rows.filter((other) => other !== row);
  // Of an archive with records of several kinds, its name tells less than the kind.
  if (importer && others.some(({ paths }) => paths[0] === row.paths[0])) return importer.name;
  const isAlone = others.every(({ kind }) => kind !== row.kind);
  return isAlone && importer ? nameOfSource(found, importer) : nameWithoutEnding(row.name);
}
