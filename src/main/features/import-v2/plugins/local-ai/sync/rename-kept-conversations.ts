import { recordOf } from "../../../../../../../shared/values.ts";
import { renameTempDbBlock } from "../blocks/local-ai-blocks.ts";
import type { LocalAiRun } from "../local-ai-run.ts";
import type { LocalAiSyncSurface } from "./sync-surface.ts";

type Stores = Pick<LocalAiSyncSurface, "datastoreGuid" | "inventory" | "skeleton">;

/**
 * A conversation can get another name without a change of its log, which isn't read again then. Answers those whose logs
 * were gone already: nobody can rename them any more, so that their names were only read late.
 */
export function renameKeptConversations(
  { datastoreGuid, inventory, skeleton }: Stores,
  names: LocalAiRun["names"],
  isPresent: (path: string) => boolean,
): readonly string[] {
  const renamedLate: string[] = [];
  if (names.size === 0) return renamedLate;
  for (const row of inventory.listByDatastore(datastoreGuid)) {
    const { normalized_relative_path: path, uid_roots, status } = row;
    for (const uid of JSON.parse(uid_roots ?? "[]") as string[]) {
      const root = skeleton.find(datastoreGuid, path, uid);
      const name = root && names.get(conversationIdOf(root));
      if (!name || name === root.content) continue;
      skeleton.replace(datastoreGuid, path, renameTempDbBlock(root, name));
      if (status === "tombstoned" && !isPresent(path)) renamedLate.push(uid);
    }
  }
  return renamedLate;
}

const conversationIdOf = ({ metadata }: { readonly metadata: string }): string =>
  String(recordOf(JSON.parse(metadata).original).sourceConversationId);
