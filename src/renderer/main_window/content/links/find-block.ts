import type { UiBlock } from "../../../../../shared/data-grid/ui-block.ts";
import type { UiFilter } from "../../../../../shared/data-grid/ui-records.ts";
import { findFirst } from "../../queries/find-first.ts";
import type { ContentScope } from "../content-scope.ts";
import type { InternalAddress } from "./internal-address.ts";

/** The block that a link leads to. Pages go by the text that they are called in the link. */
export async function findBlock(
  { vaultId, datastoreId }: ContentScope,
  { kind, id }: InternalAddress,
  pageName = id,
): Promise<UiBlock | null> {
  const target: UiFilter[] =
    kind === "block"
      ? [{ field: "sourceUid", operator: "eq", value: id }]
      : [
          { field: "isEntry", operator: "eq", value: true },
          { field: "content", operator: "eq", value: pageName },
        ];
  const filters = [{ field: "datastoreId", operator: "eq", value: datastoreId }, ...target];
  return (await findFirst(vaultId, "blocks", filters)) ?? null;
}
