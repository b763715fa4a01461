import { describe, expect, it } from "vitest";
import type { EnexNote } from "../enex/enex-note.ts";
import { processEnexNote } from "../notes/process-enex-note.ts";
import { createAttachment, createNote } from "../testing/parsed-note.ts";
import { analyzeEnexNotes } from "./analyze-enex-notes.ts";
import { mergeEnexAnalyses } from "./merge-enex-analyses.ts";

function analyze(notes: readonly EnexNote[], fileName = "Work.enex") {
  for (const note of notes) processEnexNote(note);
  const messages = {
    errors: [{ severity: "fatal" as const }, { severity: "error" as const }],
    warnings: [1],
  };
  return analyzeEnexNotes(
    notes,
    { exportDate: "20240101T000000Z" },
    { fileName, fileSizeBytes: 10 },
    messages,
  );
}

describe("the analysis of an export", () => {
  it("counts what its notes consist of, once for each note", () => {
    const body = `<ul><li><en-todo checked="true"/></li></ul><ol/><div style="--en-task-group: true;--en-id:a1"/>
      <div style="-en-codeblock: true"/><en-media hash="ab" type="image/png"/>`;
    const tasks = [{ taskStatus: "open", taskGroupNoteLevelID: "a1", taskFlag: true }];
    const attachment = createAttachment("ab", "image/png");
    const analysis = analyze([createNote(body, { tasks }, [attachment, attachment]), createNote("")]);
    expect(analysis.contentStructure).toMatchObject({
      notesWithLists: 1,
      notesWithLegacyCheckboxes: 1,
      notesWithTaskGroups: 1,
      notesWithCodeBlocks: 0,
      notesWithInlineImages: 1,
      notesWithEmptyContent: 1,
      rawContentSize: { minBytes: 0 },
    });
    expect(analysis.tasks).toMatchObject({ totalTasks: 1, openTasks: 1, flaggedTasks: 1, withDueDate: 0 });
    expect(analysis.resources).toMatchObject({
      totalCount: 2,
      totalBytes: 6,
      notesWithResources: 1,
      notesWithoutResources: 1,
      uniqueMimeTypes: ["image/png"],
      byCategory: { image: { count: 2, bytes: 6 } },
    });
  });

  it("tells times, tags and doubts", () => {
    const analysis = analyze([
      createNote("", { created: "20200101T000000Z", tags: ["a", "a"] }),
      createNote("", { created: "20200102T130000Z", tags: ["__proto__"] }),
      createNote("", { created: "soon", updated: "20250101T000000Z", title: "" }),
    ]);
    expect(analysis.temporal).toMatchObject({
      earliestCreated: "2020-01-01T00:00:00.000Z",
      dateSpanDays: 2,
      notesByYear: { 2020: 2 },
      missingCreatedCount: 1,
      missingUpdatedCount: 2,
    });
    expect(Object.entries(analysis.tags.notesByTag)).toEqual([
      ["a", 2],
      ["__proto__", 1],
    ]);
    expect(analysis.tags).toMatchObject({ uniqueTagCount: 2, untaggedNoteCount: 1, avgTagsPerNote: 1 });
    expect(analysis.dataQuality).toEqual({
      validationErrors: { fatal: 1, error: 1, total: 2 },
      validationWarnings: 1,
      timestampsBeforeEpoch: 0,
      timestampsAfterExport: 1,
      duplicateTitleNoteCount: 2,
      notesWithEmptyTitle: 1,
    });
  });

  it("of an empty file has no times", () => {
    const { temporal, contentStructure } = analyze([]);
    expect(temporal).toEqual({ notesByYear: {}, missingCreatedCount: 0, missingUpdatedCount: 0 });
    expect(contentStructure.rawContentSize).toEqual({ totalBytes: 0, minBytes: 0, maxBytes: 0, avgBytes: 0 });
  });
});

describe("the analysis of several exports", () => {
  it("is that of all their notes", () => {
    const early = createNote("ab", { created: "20190101T000000Z", tags: ["a", "b"] }, [
      createAttachment("ab", "image/png"),
    ]);
    const late = createNote("abcd", { created: "20210101T000000Z", tags: ["b"] }, [
      createAttachment("cd", "application/pdf"),
    ]);
    const merged = mergeEnexAnalyses([analyze([early]), analyze([late], "Home.enex"), analyze([late])]);
    expect(merged).toMatchObject({
      totalNotes: 3,
      export: { fileCount: 3, totalFileSizeBytes: 30 },
      temporal: {
        earliestCreated: "2019-01-01T00:00:00.000Z",
        dateSpanDays: 731,
        notesByYear: { 2019: 1, 2021: 2 },
      },
      notebooks: { count: 2, notesByNotebook: { Work: 2, Home: 1 } },
      tags: { uniqueTagCount: 2, notesByTag: { a: 1, b: 3 }, maxTagsPerNote: 2, avgTagsPerNote: 1.33 },
      resources: { totalCount: 3, uniqueMimeTypes: ["application/pdf", "image/png"] },
      dataQuality: { validationErrors: { fatal: 3, error: 3, total: 6 } },
    });
    const { totalBytes, avgBytes } = merged.contentStructure.rawContentSize;
    expect(avgBytes).toBe(Math.round(totalBytes / 3));
  });

  it("needs one at least", () => {
    expect(() => mergeEnexAnalyses([])).toThrow("mergeEnexAnalyses: at least one analysis is required");
  });
});
