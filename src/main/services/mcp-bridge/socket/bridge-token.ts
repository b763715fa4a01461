import { createHash, randomBytes, timingSafeEqual } from "node:crypto";
import { chmodSync, mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { dirname } from "node:path";
import { hasErrorCode } from "../../../libs/has-error-code.ts";

const SCHEME = "Bearer ";
const OWNER_ONLY = 0o600;

export function generateBridgeToken(): string {
  return randomBytes(32).toString("hex");
}

/** Whoever can read the file may call the application. Gives the token as it stands there now. */
export function publishBridgeTokenFile(tokenPath: string, token: string): string {
  mkdirSync(dirname(tokenPath), { recursive: true, mode: 0o700 });
  const temporary = `${tokenPath}.${process.pid}.${randomBytes(6).toString("hex")}.tmp`;
  try {
    writeFileSync(temporary, token, { mode: OWNER_ONLY });
    if (process.platform !== "win32") chmodSync(temporary, OWNER_ONLY);
    renameSync(temporary, tokenPath);
  } catch (error) {
    removeQuietly(temporary);
    throw error;
  }
  const published = readBridgeToken(tokenPath);
  if (published) return published;
  throw new Error(`MCP bridge token file is missing or empty after publication: ${tokenPath}`);
}

/** Nothing where there is no file. */
export function readBridgeToken(tokenPath: string): string | undefined {
  try {
    return readFileSync(tokenPath, "utf8").trim();
  } catch (error) {
    if (hasErrorCode(error, "ENOENT")) return undefined;
    throw error;
  }
}

/** An empty token lets nobody in. */
export function isAuthorized(authorization: string, token: string): boolean {
  if (token === "" || !authorization.startsWith(SCHEME)) return false;
  // How long the comparison takes tells nothing of the token.
  return timingSafeEqual(digestOf(authorization.slice(SCHEME.length)), digestOf(token));
}

function digestOf(text: string): Buffer {
  return createHash("sha256").update(text).digest();
}

function removeQuietly(path: string): void {
  try {
    rmSync(path, { force: true });
  } catch {
    // Why it could not be written matters more.
  }
}
