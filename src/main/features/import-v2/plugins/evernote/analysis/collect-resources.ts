/*
 * Counts attachments by number, size and kind. Each `add` first counts per note, then goes through
 * its attachments, whose MIME type leads through `inferMediaType` and `CATEGORIES` to one of the
 * groups.
 */
import { inferMediaType, type MediaEntityType } from "../../../shared/vocabulary/infer-media-type.ts";
import type { EnexNote } from "../enex/enex-note.ts";
import { zeros } from "./counts.ts";
import type { EnexSourceAnalysis, ResourceCategory } from "./source-analysis.ts";

/**
 * Typed over all of `MediaEntityType`, so a new kind fails to compile until it has a category
 * here.
 */
const CATEGORIES: Readonly<Record<MediaEntityType, ResourceCategory>> = {
  Image: "image",
  Pdf: "pdf",
  Audio: "audio",
  Video: "video",
  File: "other",
};

export function collectResources() {
  const counters = {
    ...zeros("totalCount", "totalBytes", "notesWithResources", "notesWithoutResources"),
    ...zeros("distinctCount", "withRecognitionData", "withCameraMetadata"),
  };
  const mimeTypes = new Set<string>();
  const category = () => zeros("count", "bytes");
  const byCategory = {
    image: category(),
    pdf: category(),
    audio: category(),
    video: category(),
    other: category(),
  };
  return {
    add({ children: [, ...resources] }: EnexNote): void {
      counters[resources.length > 0 ? "notesWithResources" : "notesWithoutResources"] += 1;
      // Distinct within one note only: hashes a, a, b add 2 here and 3 to `totalCount`, and the
      // same file in another note counts again. That is why files can later be merged by adding.
      counters.distinctCount += new Set(resources.map(({ data }) => data.hash)).size;
      for (const { data } of resources) {
        // An attachment without a size still counts, with 0 bytes.
        const { mime, size = 0, recognition, attributes } = data;
        counters.totalCount += 1;
        counters.totalBytes += size;
        if (recognition) counters.withRecognitionData += 1;
        if (attributes?.cameraMake !== undefined || attributes?.cameraModel !== undefined) {
          counters.withCameraMetadata += 1;
        }
        mimeTypes.add(mime);
        const ofKind = byCategory[CATEGORIES[inferMediaType(mime)]];
        ofKind.count += 1;
        ofKind.bytes += size;
      }
    },
    finish: (): EnexSourceAnalysis["resources"] => ({
      ...counters,
      uniqueMimeTypes: [...mimeTypes],
      byCategory,
    }),
  };
}
