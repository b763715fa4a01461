import { useQuery } from "@tanstack/react-query";
import type { UiBlock } from "../../../../../shared/data-grid/ui-block.ts";
import { findFirst } from "../../queries/find-first.ts";
import { QueryFamily } from "../../queries/query-family.ts";
import { useVault } from "../../queries/vault-context.ts";

/** Guards against blocks that hold each other. */
const DEEPEST = 200;

/** The block with all that it lies in, from the top down. Empty for one that is gone. */
export function useBlockPath(id: number | undefined): readonly UiBlock[] | undefined {
  const { id: database } = useVault();
  return useQuery({
    queryKey: [QueryFamily.CONTENT, database, "block-path", id],
    queryFn: () => readPath(database, id!),
    enabled: id !== undefined,
  }).data;
}

async function readPath(database: string, id: number): Promise<UiBlock[]> {
  const path: UiBlock[] = [];
  for (let next: number | null = id; next !== null && path.length < DEEPEST; next = path[0]!.container) {
    const block = await findFirst(database, "blocks", [{ field: "_id", operator: "eq", value: next }]);
    if (!block) break;
    path.unshift(block);
  }
  return path;
}
