import type { UiBlock } from "../../../../../../shared/data-grid/ui-block.ts";
import type { UiFilter } from "../../../../../../shared/data-grid/ui-records.ts";

const TIMES = ["createdTime", "editedTime"];

/**
 * What was found in a folder has rows of its own: whoever selects these with the folder doesn't mean all that it holds. The
 * time of a folder says nothing about what lies in it, so it only counts where nothing else is selected.
 */
export function withoutFoldersAround(
  rows: readonly UiBlock[],
  filters: readonly Pick<UiFilter, "field">[],
  /** Also what was taken out of the selection, which doesn't come back with its folder. */
  found = rows,
): readonly UiBlock[] {
  const hasOthers = rows.some((row) => !isFolder(row));
  if (hasOthers && filters.some(({ field }) => TIMES.includes(field))) {
    return rows.filter((row) => !isFolder(row));
  }
  const around = new Set<string>();
  for (const { datastoreId, idPath } of found) for (const uid of idPath) around.add(keyOf(datastoreId, uid));
  return rows.filter((row) => !isFolder(row) || !around.has(keyOf(row.datastoreId, row.sourceUid)));
}

const keyOf = (datastoreId: number, sourceUid: string) => `${datastoreId} ${sourceUid}`;

function isFolder({ isEntry, container, metadata }: UiBlock): boolean {
  const { shape } = metadata as { shape?: unknown };
  return !isEntry && (container === null || (Array.isArray(shape) && shape[2] === "folder"));
}
