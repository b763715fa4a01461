import { posix } from "node:path";
import { isRecord } from "../../../../libs/parse-record.ts";
import type { PluginContext } from "../../framework/plugin-context.ts";
import type { MessageNames } from "../ai-conversations/message-names.ts";
import { CONVERSATIONS_FILE_PATTERN } from "./conversation-files.ts";
import type { ExportManifest } from "./export-records.ts";

/** The conversation files that belong to an export but aren't there. Its manifest may only tell how many there are. */
export function findMissingFiles(
  { export_files, logical_files }: ExportManifest,
  found: readonly string[],
): string[] {
  const named = (export_files ?? []).map(({ path }) => posix.basename(path));
  const missing = named.filter((name) => CONVERSATIONS_FILE_PATTERN.test(name) && !found.includes(name));
  if (missing.length > 0) return [...new Set(missing)];
  const { sharded, shard_count } = logical_files?.["conversations.json"] ?? {};
  const count = sharded && shard_count ? shard_count - found.length : 0;
  return count > 0 ? [`${count} of ${shard_count} conversation files`] : [];
}

/** Which conversations an incomplete export lacks is unknown, so that an update removes none. */
export function keepMissingConversations(
  missing: readonly string[],
  messageNames: MessageNames,
  { knownBlocks, pushWarning, reportUnread }: PluginContext,
): void {
  if (missing.length === 0) return;
  pushWarning({
    code: "CHATGPT_FILES_MISSING",
    message: `The export is incomplete. It lacks ${missing.join(", ")}`,
    leftOutFiles: missing.length,
  });
  for (const missingPart of missing) reportUnread({ rootsFrom: "", missingPart });
  // Messages that a kept conversation shares with its copies still belong to it.
  for (const { uid, metadata } of knownBlocks?.rootsFrom("") ?? []) {
    const { create_time } = isRecord(metadata.original) ? metadata.original : {};
    if (typeof create_time !== "number") continue;
    const messageIds = knownBlocks!.childrenOf(uid).map((message) => message.uid.replace(`_${uid}`, ""));
    messageNames.note(uid, create_time, messageIds);
  }
}
