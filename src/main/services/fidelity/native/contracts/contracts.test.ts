/*
 * Checks the contracts through the registry, as a caller would use them: each case feeds a made-up
 * analysis to a datasource's evaluator and looks at the counts, the grade or the caveats that come
 * out. All cases go through one helper, which keeps the vault's side constant, so that the outcome
 * depends on the analysis alone. The tables double as examples of which paths win and how counts
 * are combined.
 */
import { expect, it } from "vitest";
import type { PlainRecord } from "../../../../../../shared/values.ts";
import { NORMALIZED_COUNT_KEYS } from "../../counters/normalized-counts.ts";
import { buildNativeEvaluationEvidence } from "../build-native-evaluation-evidence.ts";
import { findNativeEvaluator, NATIVE_EVALUATOR_REGISTRY } from "../native-evaluator-registry.ts";

/** Grades an import that kept all there was. */
function grade(datasourceName: string, pluginSourceAnalysis: PlainRecord | null) {
  // Each vault counter is set to a million, far above any source count used here, so no category
  // shows a loss. The source path makes the evidence carry a receipt of the source.
  const evidence = buildNativeEvaluationEvidence({
    datasourceName,
    datastoreGuid: "store",
    operationCorrelationId: "import",
    sourceFilePath: "/source",
    normalizedCounts: Object.fromEntries(NORMALIZED_COUNT_KEYS.map((key) => [key, 1_000_000])),
  });
  // The analysis has to come after the spread. No report was given, so the built evidence holds
  // null there, which would otherwise win. An unknown datasource name fails right here.
  return findNativeEvaluator(datasourceName)!.evaluate({ ...evidence, pluginSourceAnalysis });
}

// The size of the set reveals a name that is registered twice. A new datasource needs both numbers
// raised.
it("knows 24 datasources, each once", () => {
  const names = NATIVE_EVALUATOR_REGISTRY.map(({ datasourceName }) => datasourceName);
  expect([names.length, new Set(names).size]).toEqual([24, 24]);
  for (const { datasourceName, evaluatorId, contract } of NATIVE_EVALUATOR_REGISTRY) {
    expect(evaluatorId).toBe(`${datasourceName}-native-quality`);
    expect(contract).toMatchObject({ datasourceName, evaluatorId, evaluatorVersion: "1.0.0" });
    // Even without an analysis the evaluator answers and names itself, but gives no grade.
    expect(grade(datasourceName, null)).toMatchObject({ grade: null, evaluatorId });
  }
});

// The numbers follow the order of the contract's categories, where null means that the importer
// told nothing and 0 that it counted none. For mbox, the 8 is 10 less the larger of 2 and 1:
// adding the faults would give 7, and taking the 7 of dataQuality would give 3. Otter derives 17
// from 20 - 3, but takes 15 directly when the timestamped segments are counted. For csv, the rows
// are found one level deeper, below sourceAnalysis.
it.each<[string, PlainRecord, readonly (number | null)[]]>([
  ["chatgpt", { totalMessages: 2, toolUsage: { toolCounts: {} } }, [null, 2, null, null, 0, null]],
  [
    "mbox",
    {
      totalEmails: 10,
      temporal: { missingDateCount: 2, malformedDateCount: 1 },
      dataQuality: { missingDateCount: 7, missingSubjectCount: 3, missingFromCount: 1 },
    },
    [10, null, null, null, 8, 7],
  ],
  ["otter", { totalSegments: 20, timestampQuality: { missingTimestampCount: 3 } }, [null, 20, null, 17]],
  ["otter", { totalSegments: 20, timestampQuality: { timestampedSegmentCount: 15 } }, [null, 20, null, 15]],
  [
    "readwise",
    { tags: { uniqueHighlightTagCount: 5, uniqueDocumentTagCount: 3 } },
    [null, null, null, 8, null, null],
  ],
  ["csv", { sourceAnalysis: { totalRows: 3 } }, [3, null, null]],
  ["obsidian", { notesProcessed: 12 }, [12, null, null, null, null]],
  ["imessage-windows", { chatsProcessed: 2, totalChats: 5 }, [2, null, null]],
  ["outlook-pst", { emailsProcessed: 10 }, [10, null, null, null]],
])("counts what the importer of %s reports: %j", (datasource, analysis, counts) => {
  const { categoryResults } = grade(datasource, analysis);
  // Compares length and order as well, so adding or moving a category in a contract means changing
  // its rows here.
  expect(categoryResults.map(({ sourceCount }) => sourceCount)).toEqual(counts);
});

// An analysis can be there and still tell too little. Counters of errors alone, as for word or
// outlook-pst, are no inventory of the source, and the nested sourceAnalysis that csv accepts
// isn't enough for roam-research.
it.each([
  ["roam-research", { sourceAnalysis: { totalPages: 3 } }],
  ["roam-research", { hierarchy: {} }],
  ["word", { dataQuality: { parseErrorCount: 1 } }],
  ["evernote", { dataQuality: {} }],
  ["outlook-pst", { parseErrors: 1 }],
  ["otter-docx", { errorsEncountered: 1 }],
])("gives no grade without the counts of %s: %j", (datasource, analysis) => {
  expect(grade(datasource, analysis)).toMatchObject({ grade: null, verdict: "not_evaluated" });
});

// An empty code means that no caveat may appear. Such rows guard the edges: ten attachments
// processed without any word of how many were copied, or 8 media entities with 8 files. The
// details keep counters that are 0 or null beside the one that led to the caveat.
it.each<[string, PlainRecord, string, Record<string, number | null> | undefined]>([
  [
    "chatgpt",
    { totalMessages: 9, dataQuality: { incompleteMessageCount: 3 } },
    "CHATGPT_INCOMPLETE_MESSAGES",
    { incompleteMessages: 3 },
  ],
  [
    "chatgpt",
    { totalMessages: 9, searchCitations: { totalCitationEntries: 5, webpageCitationCount: 3 } },
    "CHATGPT_FILE_CITATIONS_NOT_IMPORTED",
    { fileCitations: 2 },
  ],
  ["chatgpt", { totalMessages: 9, searchCitations: { totalCitationEntries: 5 } }, "", undefined],
  [
    "claude",
    { totalMessages: 9, toolUsage: { toolErrorCount: 2 }, dataQuality: { toolErrorCount: 5 } },
    "CLAUDE_TOOL_ERRORS",
    { toolErrorCount: 5 },
  ],
  [
    "evernote",
    { totalNotes: 1, dataQuality: { validationErrors: { total: 2 }, validationWarnings: 5 } },
    "EVERNOTE_VALIDATION_ERRORS",
    { validationErrors: 2 },
  ],
  [
    "evernote",
    { totalNotes: 1, dataQuality: { validationErrors: { total: 0 }, validationWarnings: 5 } },
    "EVERNOTE_VALIDATION_WARNINGS",
    { validationWarnings: 5 },
  ],
  ["filesystem", { preScan: { fileCount: 12, truncated: true } }, "FILESYSTEM_PRE_SCAN_TRUNCATED", undefined],
  [
    "imessage",
    {
      totalChats: 1,
      attachments: { availabilityDistribution: { icloud_offloaded: 3, transfer_failed: 1, available: 40 } },
    },
    "IMESSAGE_ATTACHMENTS_UNAVAILABLE",
    { unavailableAttachments: 4 },
  ],
  [
    "imessage-windows",
    { attachmentsProcessed: 10, attachmentsCopied: 7 },
    "IMESSAGE_WINDOWS_ATTACHMENTS_NOT_COPIED",
    { attachmentsProcessed: 10, attachmentsCopied: 7 },
  ],
  [
    "otter-docx",
    { discoveredRecordings: 5, recordingsProcessed: 3, skippedFiles: ["a", "b"] },
    "OTTER_DOCX_SOURCE_QUALITY_WARNINGS",
    { errorsEncountered: 0, skippedFiles: 2, recordingsSkipped: 2 },
  ],
  [
    "pdf",
    { importedPdfCount: 4, skippedPdfCount: 1 },
    "PDF_SOURCE_FILES_SKIPPED",
    { selectedPdfCount: null, skippedPdfCount: 1, failedPdfCount: 0 },
  ],
  [
    "pdf",
    { importedPdfCount: 1, emptyPages: 4 },
    "PDF_TEXT_MISSING",
    { emptyPages: 4, partlyUnreadablePdfs: 0 },
  ],
  [
    "x-twitter",
    { totalTweets: 9, entities: { totalMediaEntityCount: 10 }, media: { totalMediaFiles: 8 } },
    "X_TWITTER_MEDIA_FILES_UNAVAILABLE",
    { mediaEntities: 10, mediaFiles: 8 },
  ],
  [
    "word",
    { totalDocuments: 1, media: { embeddedObjectCount: 2 } },
    "WORD_OBJECTS_NOT_IMPORTED",
    { embeddedObjects: 2 },
  ],
  ["imessage-windows", { attachmentsProcessed: 10 }, "", undefined],
  ["otter-docx", { discoveredRecordings: 4, skippedFiles: "none" }, "", undefined],
  ["x-twitter", { entities: { totalMediaEntityCount: 8 }, media: { totalMediaFiles: 8 } }, "", undefined],
])("tells what the importer of %s came across: %j", (datasource, analysis, code, details) => {
  // Caveats tied to a category are set aside, as a row here describes just what the contract
  // itself has to tell. What remains must match exactly, so a second caveat fails the case too.
  const caveats = grade(datasource, analysis).caveats.filter(({ categoryId }) => categoryId === undefined);
  expect(caveats.map((caveat) => [caveat.code, caveat.details])).toEqual(code ? [[code, details]] : []);
});

it.each([
  [{ VCF_MISSING_FN_FALLBACK_USED: 2 }, "informational"],
  [{ VCF_MISSING_FN_FALLBACK_USED: 2, VCF_DECODE_FAILED: 1 }, "limits_trust"],
])("doesn't take contacts without a name for a fault of their import: %j", (warningCounts, severity) => {
  const { caveats } = grade("vcf-contacts", { contactsProcessed: 2, warningCounts });
  // The caveat must be there in both cases; only its severity differs.
  expect(caveats.find(({ code }) => code === "VCF_CONTACT_DIAGNOSTICS")).toMatchObject({ severity });
});
