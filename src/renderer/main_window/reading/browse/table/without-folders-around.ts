import type { UiBlock } from "../../../../../../shared/data-grid/ui-block.ts";

/** What was found in a folder has rows of its own: whoever selects these with the folder doesn't mean all that it holds. */
export function withoutFoldersAround(rows: readonly UiBlock[]): readonly UiBlock[] {
  const around = new Set<string>();
  for (const { datastoreId, idPath } of rows) for (const uid of idPath) around.add(keyOf(datastoreId, uid));
  return rows.filter((row) => !isFolder(row) || !around.has(keyOf(row.datastoreId, row.sourceUid)));
}

const keyOf = (datastoreId: number, sourceUid: string) => `${datastoreId} ${sourceUid}`;

function isFolder({ isEntry, container, metadata }: UiBlock): boolean {
  const { shape } = metadata as { shape?: unknown };
  return !isEntry && (container === null || (Array.isArray(shape) && shape[2] === "folder"));
}
