import { basename, join, posix, relative } from "node:path";
import { isInside } from "../../filesystem/guards/is-inside.ts";
import { globToRegex } from "../../libs/glob-to-regex.ts";
import { loadRe2 } from "../../libs/load-re2.ts";
import type { ZipSource } from "./create-zip-schema.ts";

/** The name of a source's file inside the archive. None leads out of the folder into which it is unpacked. */
export function entryNameOf(file: string, source: ZipSource, baseDir?: string): string {
  const name = nameWithin(file, source, baseDir).replaceAll("\\", "/");
  return posix.normalize(`/${name}`).slice(1);
}

function nameWithin(file: string, source: ZipSource, baseDir?: string): string {
  if (source.type === "directory" && source.destPath) {
    return join(source.destPath, relative(source.path, file));
  }
  if (baseDir && isInside(baseDir, file)) return relative(baseDir, file);
  return source.type === "directory" ? relative(source.path, file) : basename(file);
}

/** A pattern without a slash concerns files in every folder. */
export function matchEntryNames(patterns: readonly string[]): (name: string) => boolean {
  if (patterns.length === 0) return () => false;
  const RE2 = loadRe2();
  const rules = patterns.map((pattern) => ({
    expression: RE2.compile(globToRegex(pattern).source, RE2.DOTALL),
    isForWholeName: pattern.includes("/"),
  }));
  return (name) =>
    rules.some(({ expression, isForWholeName }) =>
      expression.test(isForWholeName ? name : posix.basename(name)),
    );
}

/** Keeps entries apart, also where upper and lower case are the same: unpacking would replace one by the other. */
export class DistinctNames {
  readonly #taken = new Set<string>();

  claim(name: string): string {
    const { dir, name: stem, ext } = posix.parse(name);
    let distinct = name;
    for (let count = 2; this.#taken.has(keyOf(distinct)); count++) {
      distinct = posix.join(dir, `${stem} (${count})${ext}`);
    }
    this.#taken.add(keyOf(distinct));
    // The archive writer would take what stands before a colon for a drive and drop it.
    return distinct.replace(/^(?=\w+:)/, "./");
  }
}

function keyOf(name: string): string {
  return name.normalize().toLowerCase();
}
