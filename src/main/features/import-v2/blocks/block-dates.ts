import { parseRecord } from "../../../../../shared/values.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import type { TypeIdResolver } from "./type-id-resolver.ts";

/** Stores the dates of a block that have a number. */
export function insertBlockDates(
  vault: QueryConnection,
  typeIds: TypeIdResolver,
  rowId: number,
  additionalDates: string | undefined,
): void {
  if (!additionalDates || additionalDates === "{}") return;
  for (const [name, date] of Object.entries(parseRecord(additionalDates) ?? {})) {
    if (typeof date !== "number") continue;
    const typeId = typeIds.getOrCreateTypeIdSync(vault, "block_date_types", name);
    vault.run(
      "INSERT OR REPLACE INTO block_dates (block, type, date_value) VALUES (?, ?, ?)",
      rowId,
      typeId,
      date,
    );
  }
}

export function deleteBlockDates(vault: QueryConnection, rowId: number): void {
  vault.run("DELETE FROM block_dates WHERE block = ?", rowId);
}
