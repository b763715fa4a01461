import { onTestFinished } from "vitest";
import type { PluginBlockOutput } from "../plugin-block-output.ts";
import { TempDatabase } from "../temp-database.ts";
import type { TempDbBlock } from "../temp-db-block.ts";
import { toTempDbBlock } from "../to-temp-db-block.ts";

/** The temporary database of an import, in memory and gone after the test. */
export async function openTempDatabase(): Promise<TempDatabase> {
  const database = new TempDatabase({ importId: "import-1", dbPath: ":memory:" });
  await database.initialize();
  onTestFinished(() => database.close());
  return database;
}

export function tempDbBlock(sourceUid: string, block: Partial<PluginBlockOutput> = {}): TempDbBlock {
  return toTempDbBlock({
    source_uid: sourceUid,
    content: `Text of ${sourceUid}`,
    ctime: new Date(1),
    mtime: new Date(2),
    structure_type: "sequence",
    is_boundary: false,
    is_entry: false,
    container: null,
    sequence: 0,
    ...block,
  });
}
