/*
 * Checks before the start goes on that the application's folders exist and can be used, and that
 * the desktop can name its own. Each check returns a text for a problem or undefined, and the
 * texts are gathered into a single BootstrapError. Nothing is created or repaired here.
 */
import { access, constants, stat } from "node:fs/promises";
import { join } from "node:path";
import type { PlatformEnvironment } from "../../core/platform/platform-environment.ts";
import { hasErrorCode } from "../../libs/has-error-code.ts";
import { messageOf } from "../../libs/message-of.ts";
import { BootstrapError } from "./bootstrap-error.ts";
import { bootstrapLogger } from "./bootstrap-logger.ts";

interface RequiredFolder {
  readonly name: string;
  readonly path: string;
  readonly description: string;
}

/** Fails with all that is wrong with the application's folders at once. */
export async function validateBootstrapPaths(
  appDataPath: string,
  shellEnv: PlatformEnvironment,
): Promise<void> {
  bootstrapLogger.info("[Bootstrap] Validating paths");
  const folders: RequiredFolder[] = [
    { name: "appDataPath", path: appDataPath, description: "Application data root directory" },
    { name: "config directory", path: join(appDataPath, "config"), description: "Configuration directory" },
    {
      name: "database directory",
      path: join(appDataPath, "config", "database"),
      description: "System database storage directory",
    },
  ];
  // The folder checks run side by side and don't reject for a bad folder, so one problem cannot
  // hide another. If the root is missing, for example, all three folders are listed.
  const found = [...(await Promise.all(folders.map(findProblem))), findShellProblem(shellEnv)];
  const problems = found.filter((problem) => problem !== undefined);
  if (problems.length > 0) {
    bootstrapLogger.error("[Bootstrap] Path validation failed", { errors: problems });
    const list = problems.map((problem) => `  • ${problem}`);
    throw new BootstrapError(
      ["Bootstrap path validation failed:", ...list].join("\n\n"),
      "PATH_VALIDATION_FAILED",
    );
  }
  bootstrapLogger.info("[Bootstrap] All paths validated successfully");
}

async function findProblem({ name, path, description }: RequiredFolder): Promise<string | undefined> {
  const problem = (kind: string, ...details: string[]) =>
    [`${name} ${kind}: ${path}`, `  Description: ${description}`, ...details].join("\n");
  try {
    // stat follows symbolic links, so a link to a folder passes.
    if (!(await stat(path)).isDirectory()) return problem("exists but is not a directory");
    // Reading alone is not enough: a folder without write permission is reported as not accessible
    // by the catch below.
    await access(path, constants.R_OK | constants.W_OK);
  } catch (error) {
    // Only ENOENT means that the folder is absent. Other errors, such as a denied permission, keep
    // their own message.
    if (hasErrorCode(error, "ENOENT")) return problem("does not exist", "  Required: Yes");
    return problem("is not accessible", `  Error: ${messageOf(error)}`);
  }
  bootstrapLogger.info(`[Bootstrap] ✓ ${name}: ${path}`);
  return undefined;
}

/**
 * Gives at most one problem: the first folder that the desktop cannot name ends the loop.
 */
function findShellProblem(shellEnv: PlatformEnvironment): string | undefined {
  try {
    for (const name of ["userData", "documents"] as const) {
      bootstrapLogger.info(`[Bootstrap] ✓ ${name}: ${shellEnv.getPath(name)}`);
    }
    return undefined;
  } catch (error) {
    return `The desktop's folders are not available\n  Error: ${messageOf(error)}`;
  }
}
