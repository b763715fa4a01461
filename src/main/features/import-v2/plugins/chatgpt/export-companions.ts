/*
 * Loads the optional files that stand beside the conversations: the manifest, the user record and
 * the names of attachments. Each loader gets its value from readJson, which gives undefined for a
 * file that is absent or can't be parsed. The loaders then check the shape and, where it doesn't
 * fit, log a warning and return null or an empty record.
 */
import { isRecord, type PlainRecord } from "../../../../../../shared/values.ts";
import { messageOf } from "../../../../libs/message-of.ts";
import type { PluginContext } from "../../framework/plugin-context.ts";
import {
  type ExportManifest,
  ExportManifestSchema,
  type UserRecord,
  UserRecordSchema,
} from "./export-records.ts";

/** Tells which files belong to an export. Older exports have none, and the import never needs it. */
export async function loadManifest(
  directory: string,
  context: PluginContext,
): Promise<ExportManifest | null> {
  const { logger } = context;
  const value = await readJson(directory, "export_manifest.json", context);
  // JSON has no undefined, so this can only mean that there was nothing to read. A file that holds
  // just null goes on to the schema and gets the warning.
  if (value === undefined) return null;
  const { data: manifest } = ExportManifestSchema.safeParse(value);
  if (!manifest) {
    // The schema wants a number as version; the log tells whether the field was there at all.
    const hasVersion = isRecord(value) && "version" in value;
    logger.warn("[ChatGPT] export_manifest.json has unexpected structure", { hasVersion });
    return null;
  }
  const { version, export_files, logical_files } = manifest;
  logger.info("[ChatGPT] Export manifest loaded", {
    version,
    exportFileCount: export_files?.length ?? 0,
    logicalFileCount: Object.keys(logical_files ?? {}).length,
    conversationShardCount: logical_files?.["conversations.json"]?.shard_count ?? "N/A",
  });
  return manifest;
}

export async function loadUserData(directory: string, context: PluginContext): Promise<UserRecord | null> {
  const value = await readJson(directory, "user.json", context);
  if (value === undefined) return null;
  const { data: user } = UserRecordSchema.safeParse(value);
  if (!user) context.logger.warn("[ChatGPT] user.json has unexpected structure");
  return user ?? null;
}

/** Tells how attached files were called. Older exports have none. */
export async function loadAttachmentNames(directory: string, context: PluginContext): Promise<PlainRecord> {
  const value = await readJson(directory, "conversation_asset_file_names.json", context);
  // Only the outer shape is tested. The values may be of any type.
  if (isRecord(value)) return value;
  if (value !== undefined) {
    context.logger.warn("[ChatGPT] conversation_asset_file_names.json has unexpected structure");
  }
  return {};
}

async function readJson(directory: string, name: string, { fsApi, logger }: PluginContext): Promise<unknown> {
  const path = fsApi.join(directory, name);
  if (!(await fsApi.exists(path))) return undefined;
  // Covers the reading as well as the parsing: a file that can't be opened is also logged and then
  // treated like an absent one.
  try {
    return JSON.parse(await fsApi.readFile(path));
  } catch (error) {
    logger.warn(`[ChatGPT] Failed to parse ${name}`, { error: messageOf(error) });
    return undefined;
  }
}
