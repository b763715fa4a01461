import { posix } from "node:path";
import type { PluginContext } from "../../framework/plugin-context.ts";
import { CONVERSATIONS_FILE_PATTERN } from "./conversation-files.ts";
import type { ExportManifest } from "./export-records.ts";

/** What an export lacks that names its files. Nobody knows which conversations these have. */
export function tellOfMissingFiles(
  manifest: ExportManifest,
  found: readonly string[],
  { pushWarning, reportUnread }: Pick<PluginContext, "pushWarning" | "reportUnread">,
): void {
  const missing = findMissingFiles(manifest, found);
  if (missing.length === 0) return;
  pushWarning({
    code: "CHATGPT_FILES_MISSING",
    message: `The export is incomplete. It lacks ${missing.join(", ")}`,
    leftOut: { files: missing.length },
  });
  reportUnread({ rootsFrom: "" });
}

/** The conversation files that belong to an export but aren't there. Its manifest may only tell how many there are. */
function findMissingFiles(
  { export_files, logical_files }: ExportManifest,
  found: readonly string[],
): readonly string[] {
  const named = (export_files ?? []).map(({ path }) => posix.basename(path));
  const missing = named.filter((name) => CONVERSATIONS_FILE_PATTERN.test(name) && !found.includes(name));
  if (missing.length > 0) return [...new Set(missing)];
  const { sharded, shard_count } = logical_files?.["conversations.json"] ?? {};
  const count = sharded && shard_count ? shard_count - found.length : 0;
  return count > 0 ? [`${count} of ${shard_count} conversation files`] : [];
}
