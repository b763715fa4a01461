/*
 * Tells from the first bytes whether a file is an Evernote export and of which version. A version
 * in the root tag gives the highest confidence, a mere mark of the format less, and anything else
 * the default detection.
 */
import { open } from "node:fs/promises";
import {
  createDefaultDetection,
  type SourceSchemaDetection,
} from "../../framework/source-schema-detection.ts";

const HEADER_BYTES = 512;
/**
 * Each kind of quote has its own group, so at most one of them is set. `[^>]*?` keeps the search
 * within the tag.
 */
const VERSION = /<en-export\b[^>]*?\sversion\s*=\s*(?:"([^"]*)"|'([^']*)')/;
const MARKS = ["<en-export", "<!DOCTYPE en-export"];

/** Reads only the beginning: an export can be larger than the memory. */
export async function detectEnexSchema(path: string): Promise<SourceSchemaDetection> {
  // A file that cannot be read counts as empty and ends in the default detection.
  const header = await readHeader(path).catch(() => "");
  const [, ...quoted] = VERSION.exec(header) ?? [];
  const version = quoted.find((value) => value !== undefined);
  const found = { family: "evernote", method: "header-inspection", compatible: null };
  if (version !== undefined) return { ...found, version, confidence: 90 };
  if (MARKS.some((mark) => header.includes(mark))) return { ...found, version: "unknown", confidence: 70 };
  return createDefaultDetection("evernote");
}

async function readHeader(path: string): Promise<string> {
  await using file = await open(path);
  const { buffer, bytesRead } = await file.read(Buffer.alloc(HEADER_BYTES), 0, HEADER_BYTES, 0);
  // Decodes only what was read; in a shorter file the rest of the buffer is zeros.
  return buffer.toString("utf8", 0, bytesRead);
}
