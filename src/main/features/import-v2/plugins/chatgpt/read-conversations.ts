import { posix } from "node:path";
import type { PluginContext } from "../../framework/plugin-context.ts";
import type { SourcePart } from "../../framework/source-part.ts";
import { CONVERSATIONS_FILE_PATTERN, type ConversationFiles } from "./conversation-files.ts";
import type { ExportManifest } from "./export-records.ts";

/** Called like a piece of the list, even if the computer has numbered the copy: "conversations-001 (1).json". */
const PIECE = /^conversations-\d/;

/**
 * The conversations of which an export can tell whether they are gone. Which ones an incomplete export lacks is unknown, and
 * which ones are of other accounts: then, these are only those that it has. One without any may well be a failure.
 */
export function findReadConversations(
  manifest: ExportManifest | null,
  { conversationIds, fileNames, messageNames }: ConversationFiles,
  hasOtherAccounts: boolean,
  { knownBlocks, pushWarning }: PluginContext,
): SourcePart[] {
  const missing = manifest ? findMissingFiles(manifest, fileNames) : [];
  if (missing.length > 0) {
    pushWarning({
      code: "CHATGPT_FILES_MISSING",
      message: `The export is incomplete. It lacks ${missing.join(", ")}`,
      leftOut: { files: missing.length },
    });
  }
  // Without the manifest, nobody knows whether there are more of the numbered files.
  const isUnsure = !manifest && fileNames.some((name) => PIECE.test(name));
  const isWhole = missing.length === 0 && !isUnsure && !hasOtherAccounts && conversationIds.size > 0;
  return (knownBlocks?.rootsFrom("") ?? []).flatMap(({ uid, metadata }) => {
    if (metadata.processed_data?.blockType !== "conversation") return [];
    if (isWhole || conversationIds.has(uid)) return [{ uid }];
    // Messages that a kept conversation shares with its copies still belong to it.
    const messageIds = knownBlocks!.childrenOf(uid).map((message) => message.uid.replace(`_${uid}`, ""));
    messageNames.note(uid, Number(metadata.original?.create_time) || 0, messageIds);
    return [];
  });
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
