/*
 * Judges whether a folder or a single file looks like an export, by signs that are cheap to check.
 * A folder is judged by the names in it, a file by its first bytes. Neither way parses JSON, so
 * the result has a confidence with it.
 */
import type { PluginContext } from "../../framework/plugin-context.ts";
import {
  createDefaultDetection,
  type SourceSchemaDetection,
} from "../../framework/source-schema-detection.ts";
import { CONVERSATIONS_FILE_PATTERN } from "./conversation-files.ts";

const PROBE_BYTES = 4096;

const detected = (version: string, confidence: number, method: string): SourceSchemaDetection => ({
  family: "chatgpt",
  version,
  confidence,
  method,
  compatible: null,
});

export async function detectDirectorySchema(
  path: string,
  { fsApi }: PluginContext,
): Promise<SourceSchemaDetection> {
  const names = await fsApi.readdir(path);
  // Comes first: a folder with both a manifest and conversation files counts as 2.0.0.
  if (names.includes("export_manifest.json")) return detected("2.0.0", 95, "manifest");
  return names.some((name) => CONVERSATIONS_FILE_PATTERN.test(name))
    ? detected("1.0.0", 85, "file-structure")
    : createDefaultDetection("chatgpt");
}

/** Reads only the beginning: the file may have gigabytes. */
export async function detectFileSchema(
  path: string,
  { fsApi }: PluginContext,
): Promise<SourceSchemaDetection> {
  // The end is inclusive, hence the minus one: bytes 0 to 4095 make 4096.
  const chunks: Uint8Array[] = await fsApi.createReadStream(path, { end: PROBE_BYTES - 1 }).toArray();
  const head = Buffer.concat(chunks).toString();
  return head.includes('"mapping"') && head.includes('"create_time"')
    ? detected("1.0.0", 85, "field-probe")
    : createDefaultDetection("chatgpt");
}
