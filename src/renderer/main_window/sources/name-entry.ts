import type { UiBlock } from "../../../../shared/data-grid/ui-block.ts";
import { CALENDARS, OTHERS } from "../../../../shared/datasources/entries-apart.ts";
import { ANY_ENTRY, type DatasourceKind, kindOf } from "./datasource-kinds.ts";

type Named = Pick<UiBlock, "datasourceName" | "isEntry" | "sourceUid" | "container" | "metadata">;

/** "message", "messages" for a mail; a folder, a part of an entry and the like are merely entries. */
export function nameEntry(block: Named): DatasourceKind["entry"] {
  const { datasourceName, isEntry } = block;
  const isOther = [CALENDARS, ...OTHERS].some(
    ({ kinds, has }) => kinds.includes(datasourceName) && has(block),
  );
  return isEntry && !isOther ? kindOf(datasourceName).entry : ANY_ENTRY;
}
