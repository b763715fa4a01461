import type { FileSystemItem } from "../paths/file-system-item.ts";

export interface ItemFilter {
  readonly extensions?: readonly string[];
  readonly includeHidden?: boolean;
}

/** Folders pass whatever their extension, or the files in them could not be found. */
export function matchesFilter(
  { name, type, extension }: FileSystemItem,
  { extensions, includeHidden = false }: ItemFilter,
): boolean {
  if (name.startsWith(".") && !includeHidden) return false;
  if (!extensions || type === "directory") return true;
  return extensions.some((wanted) => wanted.toLowerCase() === extension.toLowerCase());
}
