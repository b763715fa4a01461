/*
 * Words a shortfall as one sentence for people, or gives undefined when both counts are zero or
 * left out.
 */
import { countOf } from "../count-of.ts";
import type { ExportShortfall } from "./export-shortfall.ts";

/** "1 document and 3 files are missing." Nothing when all has arrived. */
export function describeMissing({
  missingDocuments = 0,
  missingFiles = 0,
}: Partial<ExportShortfall>): string | undefined {
  const count = missingDocuments + missingFiles;
  if (count === 0) return undefined;
  // A count of zero leaves false here, which the filter drops, so "and" only joins two parts. The
  // verb goes by the sum: 1 file "is", 1 document and 1 file "are".
  const what = [
    missingDocuments > 0 && countOf(missingDocuments, "document"),
    missingFiles > 0 && countOf(missingFiles, "file"),
  ];
  return `${what.filter(Boolean).join(" and ")} ${count === 1 ? "is" : "are"} missing.`;
}
