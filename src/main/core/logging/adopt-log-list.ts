import { createHash } from "node:crypto";
import { readFileSync, rmSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { isRecord, parseRecord, textOf } from "../../../../shared/values.ts";
import { hasErrorCode } from "../../libs/has-error-code.ts";

/**
 * The list by which old log files are deleted has whole paths, its own among them. After a move, and in a copy, it means
 * those beside it: otherwise the files of the original would be deleted, and its folder made anew where it was.
 */
export function adoptLogList(path: string): void {
  const text = readIfThere(path);
  if (text === undefined) return;
  const list = parseRecord(text);
  // A full disk leaves it empty. As long as it can't be read, no old file would be deleted.
  if (!Array.isArray(list?.files)) {
    rmSync(path);
    return;
  }
  const folder = dirname(path);
  const files = list.files.filter(isRecord);
  const isAtHome = files.every(({ name }) => dirname(textOf(name)) === folder);
  if (list.auditLog === path && isAtHome) return;
  const hashType = textOf(list.hashType) || "sha256";
  const adopted = files.map(({ date, name }) => {
    const present = join(folder, textOf(name).split(/[\\/]/).at(-1)!);
    // Files without the right one would stay for good.
    const hash = createHash(hashType).update(`${present}LOG_FILE${date}`).digest("hex");
    return { date, name: present, hash };
  });
  writeFileSync(path, JSON.stringify({ ...list, hashType, auditLog: path, files: adopted }));
}

function readIfThere(path: string): string | undefined {
  try {
    return readFileSync(path, "utf8");
  } catch (error) {
    if (hasErrorCode(error, "ENOENT")) return undefined;
    throw error;
  }
}
