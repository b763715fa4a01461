import { getExtension } from "../../../../filesystem/paths/mime-types.ts";

/** The extension of a file's name or path in lower case and without its dot, if there is one. */
export function extractExtension(path: string): string | undefined {
  const name = path.replace(/^.*[/\\]/s, "");
  return getExtension(name).slice(1).toLowerCase() || undefined;
}
