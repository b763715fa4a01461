import { readFileSync } from "node:fs";
import { createRequire } from "node:module";
import { dirname, join } from "node:path";

export interface VectorDbBinding {
  readonly version?: string;
  readonly prebuild?: string;
  readonly bindingPath?: string;
}

const PREBUILDS: Readonly<Record<string, string>> = {
  "darwin-arm64": "@lancedb/lancedb-darwin-arm64",
  "win32-arm64": "@lancedb/lancedb-win32-arm64-msvc",
  "win32-x64": "@lancedb/lancedb-win32-x64-msvc",
  "linux-arm64": "@lancedb/lancedb-linux-arm64-gnu",
  "linux-x64": "@lancedb/lancedb-linux-x64-gnu",
};

/** The package with the vector database's native part for this platform, if there is one. */
export function resolveVectorDbPrebuild(): string | undefined {
  return PREBUILDS[`${process.platform}-${process.arch}`];
}

/** Which native part of the vector database is installed. */
export function readVectorDbBindingMeta(): VectorDbBinding {
  const prebuild = resolveVectorDbPrebuild();
  if (!prebuild) return {};
  try {
    const bindingPath = createRequire(import.meta.url).resolve(prebuild);
    const { version } = JSON.parse(readFileSync(join(dirname(bindingPath), "package.json"), "utf8"));
    return { version, prebuild, bindingPath };
  } catch {
    return {};
  }
}
