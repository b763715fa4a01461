import { existsSync, mkdirSync, rmSync, statSync } from "node:fs";
import { enableCompileCache } from "node:module";
import { join } from "node:path";

/**
 * Has the engine keep in this folder what it has compiled for the next start. It runs that unseen, so no other account may
 * write there.
 */
export function keepCompiledCode(folder: string): void {
  // Worker threads use it only when this names it.
  process.env.NODE_COMPILE_CACHE ||= prepareFolder(folder);
  enableCompileCache();
}

/** One for each build: the engine itself never deletes what it has kept of an earlier one. */
function prepareFolder(folder: string): string {
  const ofThisBuild = join(
    folder,
    String(statSync(process.argv[1] ?? "", { throwIfNoEntry: false })?.mtimeMs),
  );
  if (existsSync(ofThisBuild)) return ofThisBuild;
  try {
    rmSync(folder, { recursive: true, force: true });
    mkdirSync(ofThisBuild, { recursive: true, mode: 0o700 });
  } catch {
    // Whoever takes possession of the application's folder says what is wrong with it.
  }
  return ofThisBuild;
}
