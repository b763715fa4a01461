/*
 * Checks the sentence that tellExportEnd makes of how an export ended.
 */
import { expect, it } from "vitest";
import { type ExportEnd, tellExportEnd } from "./describe-export-end.ts";

// Problems alone leave a finished export without a message, but follow when something is missing.
// An interrupted one doesn't repeat them, and ENOSPC becomes advice in place of the raw error.
it.each<[ExportEnd, string]>([
  [{ state: "done", problems: ["A heading was too deep"] }, ""],
  [{ state: "done", missingFiles: 3 }, "3 files are missing."],
  [{ state: "done", missingDocuments: 1, problems: ["Too long"] }, "1 document is missing. Too long"],
  [{ state: "done", missingDocuments: 1, missingFiles: 1 }, "1 document and 1 file are missing."],
  [{ state: "interrupted", problems: ["Old"] }, "Kestrune was closed before it was done."],
  [
    { state: "failed", problems: ["Package assembly failed: ENOSPC: no space left on device, copyfile 'a'"] },
    "The drive is full. Make room on it, then try again.",
  ],
])("tells of %j: “%s”", (end, told) => {
  expect(tellExportEnd(end)).toBe(told);
});
