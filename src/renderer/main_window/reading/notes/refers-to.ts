import { ROAM_TAG } from "../../../../../shared/markdown/roam-tag.ts";

/** A search takes small letters for capitals, and a tag for the beginning of a longer one. */
export function refersTo(content: string, name: string): boolean {
  if (content.includes(`[[${name}]]`) || content.startsWith(`${name}::`)) return true;
  return Array.from(content.matchAll(ROAM_TAG), ([, tag]) => tag).includes(name);
}
