import type { UiDatastore } from "../../../../../shared/data-grid/ui-datastore.ts";
import { findFirst } from "../../queries/find-first.ts";
import { isActive } from "../import-run.ts";
import { listRuns } from "../import-runs.ts";

const LOOK_INTERVAL_MS = 300;

/** The source that an import makes, which bears the id of the import. It is there once the import has its turn. */
export async function findMadeSource(importId: string, vaultId: string): Promise<UiDatastore> {
  for (;;) {
    const isUnderWay = listRuns().some((run) => run.importId === importId && isActive(run));
    const source = await findFirst(vaultId, "datastores", [
      { field: "guid", operator: "eq", value: importId },
    ]);
    if (source) return source;
    if (!isUnderWay) throw new Error("The import that was to make the source has come to nothing.");
    await new Promise((resolve) => setTimeout(resolve, LOOK_INTERVAL_MS));
  }
}
