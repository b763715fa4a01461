import { open, realpath, stat } from "node:fs/promises";
import { extname } from "node:path";

export type GgufPathCheck =
  { readonly ok: true; readonly realpath: string } | { readonly ok: false; readonly error: string };

/** How every GGUF file begins. */
export const GGUF_MAGIC = Buffer.from("GGUF");

const MIN_MODEL_BYTES = 1024;

/** Whether a path leads to what looks like a model file. Store and load the path that it answers. */
export async function validateGgufPath(path: unknown): Promise<GgufPathCheck> {
  if (typeof path !== "string" || path === "") return refuse("empty path");
  const real = await realpath(path).catch(() => undefined);
  if (real === undefined) return refuse("path does not resolve");
  const status = await stat(real).catch(() => undefined);
  if (!status) return refuse("stat failed");
  if (!status.isFile()) return refuse("not a regular file");
  if (extname(real).toLowerCase() !== ".gguf") return refuse("extension must be .gguf");
  if (status.size < MIN_MODEL_BYTES) return refuse("file too small to be a GGUF model");
  try {
    if (!(await readStart(real)).equals(GGUF_MAGIC)) return refuse("magic header is not GGUF");
  } catch {
    return refuse("failed to read header");
  }
  return { ok: true, realpath: real };
}

function refuse(error: string): GgufPathCheck {
  return { ok: false, error };
}

async function readStart(path: string): Promise<Buffer> {
  await using file = await open(path);
  const start = Buffer.alloc(GGUF_MAGIC.length);
  await file.read({ buffer: start, position: 0 });
  return start;
}
