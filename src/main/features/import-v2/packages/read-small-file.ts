import { readFileSync, statSync } from "node:fs";

const SMALL_FILE_BYTES = 256 * 1024;

/** For worker threads: they have read a small file before another thread could begin to. Nothing for a large one. */
export function readSmallFile(path: string): { content: Buffer; mode: number } | undefined {
  const { size, mode } = statSync(path);
  return size <= SMALL_FILE_BYTES ? { content: readFileSync(path), mode } : undefined;
}
