import { recordOf } from "../../../../../../../shared/values.ts";
import { renameTempDbBlock } from "../blocks/local-ai-blocks.ts";
import type { LocalAiRun } from "../local-ai-run.ts";
import type { LocalAiSyncSurface } from "./sync-surface.ts";

/** A conversation can get another name without a change of its log, which isn't read again then. */
export function renameKeptConversations(
  {
    datastoreGuid,
    inventory,
    skeleton,
  }: Pick<LocalAiSyncSurface, "datastoreGuid" | "inventory" | "skeleton">,
  names: LocalAiRun["names"],
): void {
  if (names.size === 0) return;
  for (const { normalized_relative_path: path, uid_roots } of inventory.listByDatastore(datastoreGuid)) {
    for (const uid of JSON.parse(uid_roots ?? "[]") as string[]) {
      const root = skeleton.find(datastoreGuid, path, uid);
      if (!root) continue;
      const { sourceConversationId } = recordOf(JSON.parse(root.metadata).original);
      const name = names.get(String(sourceConversationId));
      if (name && name !== root.content) {
        skeleton.replace(datastoreGuid, path, renameTempDbBlock(root, name));
      }
    }
  }
}
