import type { WalkedEntry } from "./walked-entry.ts";

/** What an entry is called. On some systems a name may hold a backslash. */
export function nameOf({
  relativePath,
  absolutePath,
}: Pick<WalkedEntry, "relativePath" | "absolutePath">): string {
  if (relativePath !== "") return relativePath.slice(relativePath.lastIndexOf("/") + 1);
  return absolutePath.split(/[/\\]/).findLast(Boolean) ?? absolutePath;
}

/** In lower case and without its dot; empty for names such as ".profile", "notes" and "end.". */
export function extensionOf(name: string): string {
  const dot = name.lastIndexOf(".");
  return dot > 0 ? name.slice(dot + 1).toLowerCase() : "";
}
