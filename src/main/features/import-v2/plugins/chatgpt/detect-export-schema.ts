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

/** An export that can't be recognised may still be readable. */
export async function detectDirectorySchema(
  path: string,
  { fsApi }: PluginContext,
): Promise<SourceSchemaDetection> {
  const names = await fsApi.readdir(path).catch((): string[] => []);
  if (names.includes("export_manifest.json")) return detected("2.0.0", 95, "manifest");
  return names.some((name) => CONVERSATIONS_FILE_PATTERN.test(name))
    ? detected("1.0.0", 85, "file-structure")
    : createDefaultDetection("chatgpt");
}

export async function detectFileSchema(
  path: string,
  { fsApi }: PluginContext,
): Promise<SourceSchemaDetection> {
  try {
    const chunks: Uint8Array[] = await fsApi.createReadStream(path, { end: PROBE_BYTES - 1 }).toArray();
    const head = Buffer.concat(chunks).toString();
    if (head.includes('"mapping"') && head.includes('"create_time"'))
      return detected("1.0.0", 85, "field-probe");
  } catch {
    // Reading the conversations will tell what is wrong with the file.
  }
  return createDefaultDetection("chatgpt");
}
