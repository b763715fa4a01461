/*
 * Counts how tags spread over notes: uses per tag, notes without any, the highest number on one
 * note and the average.
 */
import type { EnexNote } from "../enex/enex-note.ts";
import { roundedAverage, Tally } from "./counts.ts";
import type { EnexSourceAnalysis } from "./source-analysis.ts";

export function collectTags() {
  const tally = new Tally();
  let notes = 0;
  let assignments = 0;
  let untaggedNoteCount = 0;
  let maxTagsPerNote = 0;
  return {
    add({ data: { tags } }: EnexNote): void {
      notes += 1;
      assignments += tags.length;
      if (tags.length === 0) untaggedNoteCount += 1;
      maxTagsPerNote = Math.max(maxTagsPerNote, tags.length);
      // Each assignment adds exactly 1 to the tally, so the sum of `notesByTag` equals
      // `assignments`. `mergeTags` relies on this to work out the average anew.
      for (const tag of tags) tally.add(tag);
    },
    finish(): EnexSourceAnalysis["tags"] {
      return {
        uniqueTagCount: tally.size,
        notesByTag: tally.toRecord(),
        untaggedNoteCount,
        maxTagsPerNote,
        avgTagsPerNote: roundedAverage(assignments, notes, 2),
      };
    },
  };
}
