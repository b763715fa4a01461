/*
 * Turns a local file address into a normalized path and answers with that path only if it lies in
 * a served folder. The folders are tried one after another, first by the path as written and then
 * by where its links really lead. A path outside them and one that doesn't exist end in the same
 * error.
 */
import { realpath } from "node:fs/promises";
import { isAbsolute, normalize } from "node:path";
import { DIContainer } from "../../core/container/di-container.ts";
import { ServiceTokens } from "../../core/container/service-tokens.ts";
import { getPlatformShell } from "../../core/platform/platform-shell.ts";
import { isInside } from "../../filesystem/guards/is-inside.ts";
import { parseLocalFileUrl } from "../../filesystem/paths/local-file-url.ts";
import type { UriHandler } from "./uri-handler.ts";

/** Serves the files of the application and of its vaults. Any other file is missing to a page. */
export function createLocalFileHandler(): UriHandler {
  return async ({ url }) => {
    const path = normalize(parseLocalFileUrl(url));
    if (!(await isServed(path))) {
      throw new Error(`registerAppUri > "local" > File does not exist: "${path}"`);
    }
    return { status: 200, body: { path } };
  };
}

async function isServed(path: string): Promise<boolean> {
  if (!isAbsolute(path)) return false;
  // The folders come lazily: a file found in the application's own folders is served without
  // asking for the vaults.
  for await (const root of servedFolders()) {
    if (isInside(root, path) && (await isReallyInside(root, path))) return true;
  }
  return false;
}

/** A link in a vault may lead anywhere. */
async function isReallyInside(root: string, path: string): Promise<boolean> {
  try {
    // Fails for a path that doesn't exist, so a missing file counts as not served.
    return isInside(await realpath(root), await realpath(path));
  } catch {
    return false;
  }
}

async function* servedFolders(): AsyncGenerator<string> {
  const { application } = getPlatformShell();
  yield application.getAppPath();
  yield application.getPath("userData");
  const container = DIContainer.getInstance();
  if (!container.hasBinding(ServiceTokens.FileSystemInfra)) return;
  yield* await container.resolve(ServiceTokens.FileSystemInfra).vaultService.db.getVaultPaths();
}
