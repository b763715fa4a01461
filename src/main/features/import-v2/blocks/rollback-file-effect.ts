import { rename, unlink } from "node:fs/promises";
import { AtomicOperations } from "../../../filesystem/atomic/atomic-operations.ts";
import { hasErrorCode } from "../../../libs/has-error-code.ts";
import type { ImportEffect } from "../framework/import-effect.ts";
import { stateOf } from "./state-of.ts";

type Report = (message: string, level?: "debug" | "warn") => void;

const ROLLBACKS = new Map<string, typeof rollbackFileEffect>([
  ["file_create", rollbackFileCreate],
  ["file_delete", rollbackFileDelete],
  ["file_move", rollbackFileMove],
  ["file_replace", rollbackFileReplace],
]);

/** Undoes what an import did to a file. */
export async function rollbackFileEffect(effect: ImportEffect, report: Report): Promise<void> {
  const rollback = ROLLBACKS.get(effect.effectType);
  if (!rollback) throw new Error(`Unknown file effect type: ${effect.effectType}`);
  await rollback(effect, report);
}

// The file is gone for good.
async function rollbackFileDelete({ filePath, targetId }: ImportEffect, report: Report): Promise<void> {
  report(`Cannot restore deleted file: ${filePath || targetId}`, "warn");
}

async function rollbackFileCreate({ filePath, targetId }: ImportEffect, report: Report): Promise<void> {
  const path = filePath || targetId;
  if (!path) throw new Error(`Cannot rollback file_create without file path: ${targetId}`);
  if (await deleteFile(path)) report(`Deleted file ${path} (create rollback)`);
}

async function rollbackFileMove(effect: ImportEffect, report: Report): Promise<void> {
  const { targetId } = effect;
  const { src } = stateOf(effect, "previousState");
  if (typeof src !== "string" || !src) {
    throw new Error(`Cannot rollback file_move without src in previousState: ${targetId}`);
  }
  await rename(targetId, src);
  report(`Reversed move ${targetId} -> ${src}`);
}

async function rollbackFileReplace(effect: ImportEffect, report: Report): Promise<void> {
  const { targetId } = effect;
  const { oldBytesBase64 } = stateOf(effect, "previousState");
  if (typeof oldBytesBase64 !== "string") {
    throw new Error(`Cannot rollback file_replace without oldBytesBase64: ${targetId}`);
  }
  if (oldBytesBase64 === "") {
    await deleteFile(targetId);
    report(`Deleted file ${targetId} (file_replace rollback, no prior bytes)`);
    return;
  }
  const bytes = Buffer.from(oldBytesBase64, "base64");
  await AtomicOperations.atomicWriteBuffer(targetId, bytes);
  report(`Restored ${bytes.length} bytes to ${targetId} (file_replace rollback)`);
}

/** Tells whether the file was there. */
async function deleteFile(path: string): Promise<boolean> {
  try {
    await unlink(path);
    return true;
  } catch (error) {
    if (hasErrorCode(error, "ENOENT")) return false;
    throw error;
  }
}
