import { createHash } from "node:crypto";
import type { BigIntStats } from "node:fs";
import { lstat } from "node:fs/promises";
import { homedir } from "node:os";
import { isAbsolute, join, parse, resolve } from "node:path";
import { getCommonUserPath, getUserDataPath } from "../../core/platform/common-user-path.ts";
import { isInside } from "../../filesystem/guards/is-inside.ts";
import { PathBlacklist } from "../../filesystem/guards/path-blacklist.ts";
import { SymlinkValidator } from "../../filesystem/guards/symlink-validator.ts";
import { toSystemPath } from "../../filesystem/worker/system-path.ts";
import { errorTypeOf } from "../../libs/error-type-of.ts";
import { hasErrorCode } from "../../libs/has-error-code.ts";

/** The data folder of a vault, found to be the application's own. */
export interface DeletionTarget {
  readonly canonicalPath: string;
  readonly uri: string;
  /** Stands for the folder in reports, which must not tell its path. */
  readonly targetRef: string;
  /** Which folder it was; missing when there was none. */
  readonly observed?: { readonly dev: bigint; readonly ino: bigint };
}

export type DeletionPathValidation =
  | { readonly ok: true; readonly target: DeletionTarget }
  | { readonly ok: false; readonly reason: string; readonly targetRef?: string };

export type DeletionRecheck = { readonly ok: true } | { readonly ok: false; readonly reason: string };

/** Accepts only the folder that the application itself has made for this vault. */
export async function validateVaultDataDeletionPath(
  vaultId: string,
  path: string | null,
): Promise<DeletionPathValidation> {
  if (path === null) return { ok: false, reason: "missing-path" };
  const trimmed = path.trim();
  if (trimmed === "") return { ok: false, reason: "empty-path" };
  if (trimmed.includes("\0")) return { ok: false, reason: "invalid-path" };
  if (!isAbsolute(trimmed)) return { ok: false, reason: "relative-path" };

  const canonicalPath = resolve(trimmed);
  const targetRef = `vault-data:${createHash("sha256").update(canonicalPath).digest("hex").slice(0, 12)}`;
  const found = findMisplacement(vaultId, canonicalPath) ?? (await findDanger(canonicalPath));
  if (found !== undefined) return { ok: false, reason: found, targetRef };
  const target = { canonicalPath, uri: toSystemPath(canonicalPath), targetRef };
  try {
    const status = await readStatus(canonicalPath);
    if (!status) return { ok: true, target };
    if (status.isSymbolicLink()) return { ok: false, reason: "symlink-target", targetRef };
    if (!status.isDirectory()) return { ok: false, reason: "not-directory", targetRef };
    return { ok: true, target: { ...target, observed: { dev: status.dev, ino: status.ino } } };
  } catch (error) {
    return { ok: false, reason: `target-stat-failed:${identify(error)}`, targetRef };
  }
}

/** Makes sure, right before the deletion, that the folder is still the one that was accepted. */
export async function recheckDeletionTarget({
  canonicalPath,
  observed,
}: DeletionTarget): Promise<DeletionRecheck> {
  try {
    const status = await readStatus(canonicalPath);
    if (!status) return { ok: true };
    if (status.isSymbolicLink()) return { ok: false, reason: "target-became-symlink" };
    if (!status.isDirectory()) return { ok: false, reason: "target-became-non-directory" };
    const isSame = !observed || (status.dev === observed.dev && status.ino === observed.ino);
    return isSame ? { ok: true } : { ok: false, reason: "target-changed" };
  } catch (error) {
    return { ok: false, reason: `target-stat-failed:${identify(error)}` };
  }
}

function findMisplacement(vaultId: string, path: string): string | undefined {
  const userData = resolve(getUserDataPath());
  const vaultsData = join(userData, "vaults-data");
  if (path !== resolve(vaultsData, vaultId)) return "unowned-or-relocated-path";
  const broad = [parse(path).root, resolve(homedir()), userData, resolve(getCommonUserPath("config"))];
  if (broad.includes(path)) return "broad-path";
  return path === vaultsData || !isInside(vaultsData, path) ? "outside-vaults-data-root" : undefined;
}

async function findDanger(path: string): Promise<string | undefined> {
  try {
    PathBlacklist.validate(path, "delete");
    await SymlinkValidator.validatePathComponents(path, getUserDataPath());
    return undefined;
  } catch (error) {
    return `unsafe-path:${identify(error)}`;
  }
}

/** Of the entry itself, even if it is a link. Nothing when there is none. */
async function readStatus(path: string): Promise<BigIntStats | undefined> {
  try {
    return await lstat(path, { bigint: true });
  } catch (error) {
    if (hasErrorCode(error, "ENOENT")) return undefined;
    throw error;
  }
}

function identify(error: unknown): string {
  return error instanceof Error && "code" in error ? String(error.code) : errorTypeOf(error);
}
